import { dequal } from "dequal";
import { copiedNoteId, copiedTagId, copiedZibId } from "#client/editor/clipboard/copied_note.ts";
import { originOf } from "#client/editor/clipboard/foreign_lines.ts";
import { cellsOfHtml, markCopiedTable } from "#client/editor/clipboard/html/html_tables.ts";
import { settleText } from "#client/editor/clipboard/line_writing.ts";
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { readPaste, richTextToClipboardHtml } from "#client/editor/line/input/clipboard.ts";
import { isRichText } from "#client/editor/line/input/foreign_text.ts";
import { deleteRange } from "#client/editor/line/items/transforms.ts";
import type { LinePaste } from "#client/editor/line/line_inputs.ts";
import { lineTextOf } from "#client/editor/line/line_text.ts";
import { copiedImages } from "#client/editor/line/needs.ts";
import { isImagePaste } from "#client/editor/outline/pasting/image_paste.ts";
import { COPIED_LINES, COPIED_TABLE } from "#client/editor/outline/pasting/line_clipboard.ts";
import { wordsOfCopiedLines } from "#client/editor/outline/pasting/paste_into_cell.ts";
import { cutMoves, cutStays } from "#client/editor/outline/pasting/stored_cut.ts";
import { type Cut, waitingCut } from "#client/editor/outline/pasting/waiting_cut.ts";
import { cardUpkeep } from "#client/model/card_settings/needs.ts";
import { withStrokes } from "#client/model/payloads/copied_drawings.ts";
import {
  isNoteProperty,
  type ReadOptions,
  readingOptionsOnce,
  selectTagIdOf,
} from "#client/model/properties/property_writing.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem, isRichTextZibReferenceItem, textOfItem } from "#client/model/rich_text/elements.ts";
import { textForOthers } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { wordsOfLine } from "#client/model/tables/list_cells.ts";
import { type CellText, writeCells } from "#client/model/tables/row_writing.ts";
import { noteOfCell } from "#client/model/tables/table_data.ts";
import { addTableColumn, addTableRows, joinNames, valueFromText } from "#client/model/tables/table_edits.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { withoutLooks } from "#client/search/portals/portal_rows.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { holdingKeys, pressInTurn } from "#client/ui/focus/held_keys.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type CellPlace, fillSelection, isSamePlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { isComputed, isTyped } from "../view/cell_drawing.ts";
import { areCells, parseTabSeparatedRows, textOfCells } from "./cell_text.ts";
import { cellsOfTable } from "./chosen_cells.ts";
import { movePage, movesOfPages } from "./moved_pages.ts";

const { GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;

/** The whole cells, for other tables of this application. */
const CELLS_TYPE = "application/x-kessaro-cells";
/**
 * A page that reads the clipboard by itself gets no other types than text and HTML, and finds them here, by the id in that. The HTML
 * goes to other programs: the cells may hold more than one sees of them, such as what was cut off from a picture.
 */
let lastCopied: { id: string; cells: string } | undefined;

interface CopiedCell extends CellPlace {
  text: RichText;
  /** As it is seen, for columns of another kind. */
  plain: string;
  /** There are lines below the text. */
  isList?: boolean;
}

/** Of a cell that was copied elsewhere there is `written`, where more than its words is known. */
type PastedCell = Partial<CopiedCell> & { plain: string; written?: RichText };

interface Arrival {
  from: CopiedCell;
  to: CellPlace;
}

interface CopiedCells {
  owner: string;
  tableId: string;
  cells: CopiedCell[][];
  /** Cells that were cut stay where they are until they are pasted. */
  cutId?: string;
}

/** Cells go to other programs as those of a spreadsheet do, and come back so. */
export class TableClipboard {
  constructor(private readonly block: TableBlock) {}

  listen(signal: AbortSignal): void {
    // Without a selection of text the browser sends these to the page.
    const isHere = () => this.block.view.holdsKeys(document.activeElement) && this.block.focus !== undefined;
    const copy = (event: ClipboardEvent) => {
      if (!isHere() || !event.clipboardData) return;
      event.preventDefault();
      this.copy(event.clipboardData, event.type === "cut" && !this.block.readOnly);
    };
    document.addEventListener("copy", copy, { signal });
    document.addEventListener("cut", copy, { signal });
    document.addEventListener(
      "paste",
      (event) => {
        if (!isHere() || !event.clipboardData || this.block.readOnly) return;
        event.preventDefault();
        const paste = readPaste(event.clipboardData);
        if (this.block.focus?.goesOnBelow) {
          this.block.keys.goOnBelow(dataOf(paste));
          return;
        }
        const copied = copiedCellsIn(paste);
        const ofPage = copied ? undefined : cellsOfPage(paste);
        const isForAll = this.block.selectedCells.flat().length > 1 && isPieceOfPage(paste);
        if (!copied && !isForAll && isMoreThanWords(paste, ofPage) && this.pasteIntoText(paste)) return;
        const words = wordsOfCopiedLines(paste, this.block.outline.notes.knowledgeBaseId);
        const foreign = words === undefined && ofPage ? ofPage : cellsOfText(words ?? paste.text);
        const cells = copied?.cells ?? foreign;
        // Without a text there is nothing that could take the place of what stands there.
        if (cells.length > 0) void this.paste(cells, waitingCut.find(paste.entries), copied?.tableId);
        else if (paste.files.length > 0) void this.pasteFiles(paste);
      },
      { signal },
    );
  }

  /** The names of columns take none, unless they stand in cells. */
  takesPictures(place: CellPlace): boolean {
    const { notes } = this.block;
    const type = notes.typeOf(place);
    const isInCell = notes.grid.rows.includes(place.rowId);
    return isInCell && (notes.fieldOf(place) === "key" || type === FieldType.IMAGE || isText(type));
  }

  async pasteFiles(paste: LinePaste): Promise<void> {
    const { focus, notes } = this.block;
    if (!focus || !this.takesPictures(focus.place)) return;
    if (notes.fieldOf(focus.place) === "key") {
      this.pasteIntoText(paste);
      return;
    }
    const { addImageFiles } = await import("./cell_pickers.tsx");
    await addImageFiles(cellsOfTable(this.block), focus.place, paste.files);
  }

  /** As if somebody had written in the selected cell. Answers whether it has a text. */
  private pasteIntoText(paste: LinePaste): boolean {
    const { block } = this;
    const place = block.focus?.place;
    if (!place || !isTyped(block.notes.typeOf(place))) return false;
    // A tag goes to the row, a picture stands beside the words, and a list goes on.
    const replaces = !copiedTagId(paste) && !isImagePaste(paste) && !block.notes.listAt(place);
    block.type(place, { isReplacing: replaces });
    const core = block.outline.focus.editor?.core;
    // On selected words, a copied note would become a link.
    if (core && replaces && copiedZibId(paste)) deleteRange(core, core.selectionAt(0, core.length));
    pressInTurn([dataOf(paste)]);
    return true;
  }

  /** Answers whether there are cells in it: everything else is a text to go on with. */
  pasteWhileTyping(paste: LinePaste, place: CellPlace): boolean {
    const copied = copiedCellsIn(paste);
    const ofPage = copied ? undefined : cellsOfPage(paste);
    const isBlock = copied ? copied.cells.flat().length > 1 : holdsCells(paste, ofPage);
    // Among words it would be a copy. An empty cell has room for the one that was cut, but not above lines: it would replace them.
    const isEmpty = this.block.outline.focus.editor?.core.length === 0 && !this.block.notes.listAt(place);
    const hasRoomForCut = copied?.cutId !== undefined && isEmpty;
    if (!isBlock && !hasRoomForCut) return false;
    this.block.select(place);
    const cells = copied?.cells ?? ofPage ?? cellsOfText(paste.text);
    const cut = waitingCut.find(paste.entries);
    void holdingKeys(async () => {
      await this.pasteCells(cells, cut, copied?.tableId);
      // The next letter goes on behind it, and doesn't take its place.
      if (!isBlock) this.block.type(place);
    });
    return true;
  }

  /** One below the other, as cells of a spreadsheet come. Answers whether there is room: who writes in one name means no others. */
  async pasteNames(names: readonly RichText[], place: CellPlace): Promise<boolean> {
    const { notes } = this.block;
    const at = notes.grid.rows.indexOf(place.rowId);
    const below = notes.grid.rows.slice(at + 1, at + names.length).map((rowId) => ({ ...place, rowId }));
    await this.block.readRows(below.map(({ rowId }) => rowId));
    if (!below.every((cell) => notes.isFree(cell))) return false;
    this.block.select(place);
    const cells = names.map((written) => [{ plain: RichTextStore.toStringWithoutMedia(written), written }]);
    await this.paste(cells, undefined, undefined);
    return true;
  }

  private copy(data: DataTransfer, isCut: boolean): void {
    const { notes, place, selectedCells: places } = this.block;
    if (places.length === 0 || !this.areRead(places.map((row) => row[0]!.rowId))) return;
    const owner = currentKnowledgeBaseId();
    const cells = places.map((row) =>
      row.map((each) => ({
        ...each,
        // What is cut stays until it is pasted, and is known by its text then.
        text: isCut ? notes.textOf(each) : withStrokes(notes.textOf(each), owner),
        plain: this.plainOf(each),
        isList: this.isList(each),
      })),
    );
    const copied: CopiedCells = { owner, tableId: place.node.zibId, cells };
    const texts = places.map((row) => row.map((each) => this.sheetTextOf(each)));
    const text = textOfCells(texts);
    if (isCut) {
      copied.cutId = crypto.randomUUID();
      const { tableId } = copied;
      waitingCut.mark({ id: copied.cutId, knowledgeBaseId: owner, tableId, cells: places.flat(), text });
    }
    data.setData("text/plain", text);
    // Among words, a day is that day, in the form that its reader has chosen.
    const isOneDay = text !== "" && places.flat().length === 1 && this.isDay(places[0]![0]!);
    const html = isOneDay
      ? richTextToClipboardHtml(notes.textOf(places[0]![0]!), undefined, [text])
      : htmlOfCells(texts);
    lastCopied = { id: copied.cutId ?? crypto.randomUUID(), cells: JSON.stringify(copied) };
    data.setData("text/html", html.replace(/^<\w+/, `$& data-kessaro-cells="${lastCopied.id}"`));
    data.setData(CELLS_TYPE, lastCopied.cells);
    // Among lines they become a table, with all that other programs get as words.
    const table = places.map((row) => ({
      isHeader: row[0]!.rowId === notes.data!.tag._id,
      cells: row.map((each) => withStrokes(this.textAt(each), owner)),
    }));
    const lines = [{ key: [], kind: { table }, children: [] }];
    data.setData(COPIED_TABLE, JSON.stringify({ lines: [lines], origin: originOf(lines, owner) }));
  }

  /** All of it, with the names of the columns. */
  copyTable(data: DataTransfer): void {
    const { notes, place } = this.block;
    if (!notes.data || !this.areRead(notes.rows)) return;
    const { columns } = notes.grid;
    const { tag, visible } = notes.data;
    const names = visible.map((column) =>
      notes.isSimple ? this.plainOf({ rowId: tag._id, columnId: column._id }) : notes.nameOf(column),
    );
    const places = notes.rows.map((rowId) => columns.map((columnId) => ({ rowId, columnId })));
    const texts = places.map((row) => row.map((each) => this.sheetTextOf(each)));
    const rows = places.map((row) =>
      row.map((each) => (this.isDay(each) ? this.sheetTextOf(each) : RichTextStore.toHTML(this.textAt(each)))),
    );
    const copied = data.getData(COPIED_LINES);
    data.clearData();
    data.setData(COPIED_TABLE, copied);
    data.setData("text/plain", textOfCells([names, ...texts]));
    data.setData("text/html", htmlOfCells(rows, { names, tableId: place.node.zibId, isSimple: notes.isSimple }));
    copiedImages().copyAlong(data);
  }

  private areRead(rowIds: readonly string[]): boolean {
    if (this.block.notes.hasCellsOf(rowIds)) return true;
    void this.block.readRows(rowIds);
    toast.warning(translate("These rows are still being read. Please copy them again in a moment."));
    return false;
  }

  private isList(place: CellPlace): boolean {
    return !!this.block.notes.lookOf(place).lines?.length;
  }

  private isDay(place: CellPlace): boolean {
    return columnKindOf(this.block.notes.typeOf(place)).content === "day";
  }

  private plainOf(place: CellPlace, mapDateReferenceToISOString = false): string {
    const { knowledgeBaseId } = this.block.outline.notes;
    const options = { knowledgeBaseId, pinsAsSeen: true, mapDateReferenceToISOString };
    return textForOthers(this.textAt(place), options);
  }

  /** For other programs. To a spreadsheet, "June 15th, 2026" is a text like any other. */
  private sheetTextOf(place: CellPlace): string {
    return this.plainOf(place, this.isDay(place));
  }

  /** With its lines. */
  private textAt(place: CellPlace): RichText {
    const { notes } = this.block;
    const { type, text, lines = [], time } = notes.lookOf(place);
    if (isComputed(type)) return time ? [new Date(time).toISOString()] : [];
    if (columnKindOf(type).content === "options") {
      const options = RichTextStore.getZibIdsFromRichText(text).flatMap((id) => notes.find(id) ?? []);
      return [joinNames(options.map((option) => option.getKeyAsString()))];
    }
    const rows = lines.map((line) => wordsOfLine(lineTextOf(line.text)));
    return RichTextStore.join(["\n"], text.length > 0 ? [text, ...rows] : rows);
  }

  /** The next keys are meant for what has come. */
  private paste(...pasted: Parameters<TableClipboard["pasteCells"]>): Promise<void> {
    return holdingKeys(() => this.pasteCells(...pasted));
  }

  /** `tableId`: where they were copied, if that was here. */
  private async pasteCells(
    source: readonly (readonly PastedCell[])[],
    cut: Cut | undefined,
    tableId: string | undefined,
  ): Promise<void> {
    const { block } = this;
    const { notes, range } = block;
    if (!range || source.length === 0 || source[0]!.length === 0) return;
    const isCut = tableId !== undefined && cut !== undefined;
    const [height, width] = isCut ? [1, 1] : [range.bottom - range.top + 1, range.right - range.left + 1];
    const cells = fillSelection(source, height, width);
    if (this.goesBeyondShown(range.top, cells.length)) {
      const limit = notes.table!.getMaxSearchPortalResults();
      toast.warning(
        translate(
          "Nothing was pasted: a table shows up to {{limit, number}} rows, and this would go on below the last one. Filter the table, and paste what belongs to the rows that you see.",
          { limit },
        ),
      );
      return;
    }
    if (isCut) waitingCut.end(cut);
    else if (cut) cutStays(cut);
    else waitingCut.clear();
    const names = namesIn([{ key: cells.flat().flatMap(({ written }) => written ?? []), children: [] }]);
    if (names.length > 0) await block.outline.notes.findNamed(names);
    const target = await block.edits.write("pasteCells", async (table) => {
      const rows = [...notes.grid.rows.slice(range.top)];
      const columns = [...notes.grid.columns.slice(range.left)];
      const missing = cells.length - rows.length;
      const added = missing > 0 ? await withoutLooks(table, () => addTableRows(table, notes.rows.length, missing)) : [];
      const newRows = added.map(({ _id }) => _id);
      rows.push(...newRows);
      while (columns.length < cells[0]!.length) {
        columns.push((await addTableColumn(table, Number.POSITIVE_INFINITY))._id);
      }
      // It may be gone, with its cells.
      const sourceTable = isCut ? await getZibCollection(table.owner).findOneAsync(tableId) : undefined;
      const sourceTag = await sourceTable?.getTagForSearchPortalAsync();
      const isMove = sourceTag !== undefined;
      const written: CellText[] = [];
      const arrived: Arrival[] = [];
      const readOptions = readingOptionsOnce();
      for (const [row, line] of cells.entries()) {
        for (const [column, cell] of line.entries()) {
          const place = { rowId: rows[row]!, columnId: columns[column]! };
          if (isComputed(notes.typeOf(place))) continue;
          const content = await this.contentFor(place, cell, isMove, readOptions);
          written.push({ ...place, ...content, replacesLines: true });
          const hasCome = content.text === cell.text || !!content.lines || (cell.text ?? []).every(isInWords);
          if (isMove && hasCome && (content.text.length > 0 || content.lines))
            arrived.push({ from: cell as CopiedCell, to: place });
        }
      }
      const sources = arrived.map(({ from }) => from);
      const { tag } = notes.data!;
      const left = sourceTag ? await leftBehind(sourceTag, sources, written) : [];
      const names = arrived.filter(
        ({ from, to }) =>
          from.columnId === sourceTag!._id &&
          // The first name of a simple table belongs to its tag, which is no row.
          from.rowId !== sourceTag!._id &&
          to.columnId === tag._id &&
          left.some((cell) => isSamePlace(cell, from)),
      );
      const pages = sourceTag ? await movesOfPages(names, sourceTag) : [];
      const keepsName = ({ rowId, columnId }: CellPlace) =>
        columnId === sourceTag!._id && pages.some(({ from, isPossible }) => from._id === rowId && !isPossible);
      const emptied = left.filter((cell) => !keepsName(cell));
      await withoutLooks(table, () => writeCells(table, written, new Set(newRows)));
      if (emptied.length > 0) await withoutLooks(sourceTable!, () => writeCells(sourceTable!, emptied));
      const hasNameCome = ({ rowId }: CellPlace, to: CellPlace) =>
        arrived.some(
          ({ from, to: place }) =>
            isSamePlace(from, { rowId, columnId: sourceTag!._id }) && isSamePlace(place, { ...to, columnId: tag._id }),
        );
      // What was learnt of their clozes goes along, and that of a value with the name by which its card asks.
      for (const { from, to } of arrived) {
        const clozeIds = clozeIdentifiersInText(from.text);
        // There the card of what stood in that place is still to go on.
        const wasCutToo = sources.some((place) => isSamePlace(place, to));
        const withBack = from.columnId !== sourceTag!._id && !wasCutToo && hasNameCome(from, to);
        if (clozeIds.length === 0 && !withBack) continue;
        const [source, target] = [await holderOf(sourceTag!, from), await holderOf(tag, to)];
        if (!source || !target) continue;
        await cardUpkeep().moveCards(source, target, withBack, clozeIds);
        // The column of another table may ask in another direction. A card that somebody has switched off stays so.
        const [before, now] = [from, to].map(({ columnId }) => notes.find(columnId)?.[GENERATE_CARDS_FOR_COLUMN]);
        const isOff = before && !target.isFlashcardEnabled();
        if (withBack && now && now !== before && !isOff) await target.setCardDirectionFromGenerateCards(now);
      }
      for (const page of pages) if (page.isPossible) await movePage(page, sourceTable!, tag);
      if (isMove) cutMoves(cut!);
      const last = { rowId: rows[cells.length - 1]!, columnId: columns[cells[0]!.length - 1]! };
      const pictures = written.filter(({ text }) => text.some(isRichTextImageItem));
      return { first: { rowId: rows[0]!, columnId: columns[0]! }, last, pictures };
    });
    if (!target) return;
    block.select(target.last, target.first);
    for (const { text, ...place } of target.pictures) cellsOfTable(block).keepImages(place, text);
  }

  /** Where a table is full, other rows may follow that are out of sight. Below a blank one, somebody adds new ones. */
  private goesBeyondShown(top: number, height: number): boolean {
    const { grid, rows, table } = this.block.notes;
    const isFull = rows.length >= table!.getMaxSearchPortalResults();
    const first = this.block.notes.find(grid.rows[top]);
    const isAdded = top === grid.rows.length - 1 && !first?.key?.length && !first?.hasChildren();
    return isFull && top + height > grid.rows.length && !isAdded;
  }

  private async contentFor(
    place: CellPlace,
    cell: PastedCell,
    areMoved: boolean,
    readOptions: ReadOptions,
  ): Promise<Pick<CellText, "text" | "lines">> {
    const { notes } = this.block;
    const column = notes.find(place.columnId)!;
    const type = notes.typeOf(place);
    const isKept = cell.columnId !== undefined && this.meansTheSame(cell as CellPlace, place);
    // What is chosen in a column of another kind means nothing here but its name.
    if (cell.text && isKept) {
      if (!cell.isList) return { text: cell.text };
      const row = await getZibCollection(notes.table!.owner).findOneAsync(cell.rowId);
      const from = await row?.getSlotChildAsync(cell.columnId!);
      if (type === FieldType.TEXT && from?.isCellInListMode()) {
        // Pasted into the cell that they come from, the lines stay the same notes.
        return { text: cell.text, lines: { from, areMoved: areMoved || isSamePlace(place, cell as CellPlace) } };
      }
      // The lines have been removed since: their words are left.
    }
    if (cell.written && isText(type))
      return { text: await settleText(cell.written, { knowledgeBaseId: column.owner }) };
    if (type === FieldType.TITLE) return { text: cell.plain ? [cell.plain] : [] };
    // The name of an option is one line.
    const isOption = columnKindOf(type).content === "options";
    const plain = isOption ? cell.plain.replaceAll("\n", " ") : cell.plain;
    return { text: await valueFromText(plain, column, readOptions) };
  }

  /** Options belong to their column, but notes are the same in all. */
  private meansTheSame(from: CellPlace, to: CellPlace): boolean {
    const { notes } = this.block;
    const [former, type] = [notes.typeOf(from), notes.typeOf(to)];
    const columns = [from, to].flatMap(({ columnId }) => notes.find(columnId) ?? []);
    const areNotes = columns.every(isNoteProperty) && new Set(columns.map(selectTagIdOf)).size === 1;
    const isSameKind = former === type && (areNotes || columnKindOf(type).content !== "options");
    return from.columnId === to.columnId || isSameKind || (holdsPictures(former) && holdsPictures(type));
  }
}

/** What is on the clipboard, as a paste by the browser would bring it. */
export async function readClipboard(): Promise<DataTransfer> {
  const data = new DataTransfer();
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const content = await item.getType(type);
      if (type.startsWith("text/")) data.setData(type, await content.text());
      else if (type.startsWith("image/")) data.items.add(new File([content], "image.png", { type }));
    }
  }
  if (lastCopied && data.getData("text/html").includes(lastCopied.id)) data.setData(CELLS_TYPE, lastCopied.cells);
  return data;
}

/** To paste it again, a moment later. */
function dataOf({ entries, files }: LinePaste): DataTransfer {
  const data = new DataTransfer();
  for (const [type, text] of Object.entries(entries)) data.setData(type, text);
  for (const file of files) data.items.add(file);
  return data;
}

/** Pictures, sounds and clozes are more: a column that takes nothing but words leaves them where they are. */
const isInWords = (item: RichTextItem): boolean =>
  clozeIdentifiersInText([item]).length === 0 && (isRichTextZibReferenceItem(item) || textOfItem(item) !== undefined);

const isText = (type: FieldType): boolean =>
  type === FieldType.TITLE || type === FieldType.TEXT || type === FieldType.DEFINITION;

/** And sounds, of which words would only say that there was one. */
const holdsPictures = (type: FieldType): boolean =>
  isText(type) || type === FieldType.IMAGE || type === FieldType.AUDIO;

/**
 * Sources of a cut that hold the same text still, and are not written over anyway. What had no place where it was pasted stays,
 * and so do lines that can't go along.
 */
async function leftBehind(
  tag: ZibObject,
  arrived: readonly CopiedCell[],
  written: readonly CellText[],
): Promise<CellText[]> {
  const moved = new Set(written.flatMap(({ lines }) => lines?.from._id ?? []));
  const emptied: CellText[] = [];
  for (const cell of arrived) {
    const { rowId, columnId } = cell;
    if (written.some((place) => isSamePlace(place, cell))) continue;
    const holder = await holderOf(tag, cell);
    const isName = rowId === tag._id || columnId === tag._id;
    const isLeft = !isName && holder?._id !== rowId && holder?.isCellInListMode() && !moved.has(holder._id);
    const text = (isName ? holder?.key : holder?.value) ?? [];
    if (!isLeft && dequal(text, cell.text)) emptied.push({ rowId, columnId, text: [] });
  }
  return emptied;
}

/** The note that has the text of the cell. */
async function holderOf(tag: ZibObject, { rowId, columnId }: CellPlace): Promise<ZibObject | undefined> {
  const collection = getZibCollection(tag.owner);
  const row = await collection.findOneAsync(rowId === tag._id ? columnId : rowId);
  if (rowId === tag._id || columnId === tag._id) return row;
  const column = await collection.findOneAsync(columnId);
  return row && column && noteOfCell(row, column);
}

/** Cells that come from elsewhere. Words may have tabs, and a table beside them. */
function holdsCells({ html, text }: LinePaste, ofPage: PastedCell[][] | undefined): boolean {
  return html.trim() ? ofPage !== undefined && /[\t\n]/.test(text.trim()) : areCells(text);
}

/** As another program shows them. Those of another knowledge base have their rows in the plain text alone. */
function cellsOfPage({ entries, html, text }: LinePaste): PastedCell[][] | undefined {
  const cells = cellsOfHtml(html);
  if (cells && entries[CELLS_TYPE]) return cellsOfText(text);
  return cells?.map((row) => row.map((written) => ({ plain: RichTextStore.toStringWithoutMedia(written), written })));
}

const cellsOfText = (text: string): PastedCell[][] =>
  text ? parseTabSeparatedRows(text).map((row) => row.map((plain) => ({ plain }))) : [];

/** Notes, lines and what is written in another form than words. */
function isMoreThanWords(paste: LinePaste, ofPage: PastedCell[][] | undefined): boolean {
  const isAddress = /^https?:\/\/\S+$/i.test(paste.text.trim());
  return isAddress || copiedNoteId(paste) !== undefined || (paste.html.trim() !== "" && !ofPage);
}

/** A few words that were copied with their looks. All selected cells can have them. */
function isPieceOfPage(paste: LinePaste): boolean {
  const { entries, html, text } = paste;
  const isOwn = entries[COPIED_LINES] !== undefined || copiedNoteId(paste) !== undefined;
  return !isOwn && html.trim() !== "" && !/<(img|table)[\s>]/i.test(html) && /^[^\n\t]+$/.test(text.trim());
}

function copiedCellsIn({ entries }: LinePaste): CopiedCells | undefined {
  try {
    const copied = JSON.parse(entries[CELLS_TYPE] ?? "null");
    return areCopiedCells(copied) ? copied : undefined;
  } catch {
    return undefined;
  }
}

/** Any page can write to the clipboard. References are found in their own knowledge base only. */
function areCopiedCells(copied: unknown): copied is CopiedCells {
  if (!isObjectLike(copied) || copied.owner !== currentKnowledgeBaseId() || !Array.isArray(copied.cells)) return false;
  const isCell = (cell: unknown) =>
    isObjectLike(cell) &&
    [cell.rowId, cell.columnId, cell.plain].every((text) => typeof text === "string") &&
    isRichText(cell.text);
  const width: unknown = copied.cells[0]?.length;
  return copied.cells.every((row) => Array.isArray(row) && row.length === width && row.every(isCell));
}

/** Of a whole table the rows are HTML. */
function htmlOfCells(
  rows: readonly (readonly string[])[],
  whole?: { names: readonly string[]; tableId: string; isSimple: boolean },
): string {
  // In a document without a window, nothing that the cells name is fetched.
  const table = document.implementation.createHTMLDocument().createElement("table");
  if (whole) {
    markCopiedTable(table, whole.tableId, whole.isSimple);
    const header = table.createTHead().insertRow();
    for (const name of whole.names) header.append(Object.assign(document.createElement("th"), { textContent: name }));
  }
  const body = table.createTBody();
  for (const cells of rows) {
    const row = body.insertRow();
    for (const text of cells) row.insertCell()[whole ? "innerHTML" : "innerText"] = text;
  }
  // Spreadsheets take a line break for the end of the cell, unless it says otherwise.
  return table.outerHTML.replaceAll("<br>", "<br style=mso-data-placement:same-cell>");
}

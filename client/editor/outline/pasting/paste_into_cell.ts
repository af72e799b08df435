import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { isOnlyWords, wordsOfLine } from "#client/model/tables/list_cells.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type CopiedLine, rowsAsLines } from "../../clipboard/copied_lines.ts";
import { bringFiles, isOrigin, type LineOrigin, linesFromElsewhere } from "../../clipboard/foreign_lines.ts";
import { countLines } from "../../clipboard/line_nesting.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { lineTextOf } from "../../line/line_text.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { listsInCells } from "../needs.ts";
import { isBelowAny, isWithinAny } from "../tree/editor_tree_node.ts";
import { COPIED_LINES, isPlainWords, loadPastedLines, readCopied, writeWhenInserted } from "./line_clipboard.ts";
import { movingCut } from "./paste_cut_lines.ts";
import { cutStays } from "./stored_cut.ts";
import { type Cut, waitingCut } from "./waiting_cut.ts";

/**
 * What is pasted into the text of a cell, and is no cell itself. Lines that are more than words become the list of the cell. Where there
 * can be none, their words come as one text. Answers false for what the editor of the text inserts by itself.
 */
export function pasteIntoCell(paste: LinePaste, outline: HierarchyEditorTreeController, line: LineEditor): boolean {
  const { notes } = outline;
  outline.texts.endTyping();
  const own = copiedLinesIn(paste, notes.knowledgeBaseId);
  const cut = waitingCut.find(paste.entries);
  const { holds } = line.inputs.place!;
  const isText = holds.has("reference");
  if (!own) {
    if (cut) cutStays(cut);
    // Something else has been copied since, in another program.
    else waitingCut.clear();
  }
  if (!own && (!isText || paste.richText || isPlainWords(paste))) {
    writeWhenInserted(paste, outline, () => line.inputs.place!.text!.noteId());
    return false;
  }
  const place = new KeptPlace(line);
  const read = async () => {
    const { asksBeforePaste, pastePiece } = await loadPastedLines();
    if (own?.origin) await bringFiles(own.lines, own.origin, notes.knowledgeBaseId);
    const lines = own ? own.lines : await pastePiece(paste, outline, place);
    const [first] = lines;
    if (!first) return undefined;
    const isOne = countLines(lines) === 1;
    // Other programs make a heading or code of what is a few words here.
    const isLine = own && !paste.elsewhere && holds.has("lines") && ((cut && !own.origin) || !isOnlyWords(first));
    const add = async () => {
      const added = { ...own, lines, cut: own && cut };
      await (isOne && !isLine ? insertWords(added, outline, place) : addLinesToCell(added, outline, place));
      outline.texts.endTyping();
    };
    // The question needs the keys.
    if (asksBeforePaste(lines)) return add;
    await add();
    return undefined;
  };
  void holdingKeys(read).then((rest) => rest?.());
  return true;
}

async function insertWords(
  { lines, cut }: PastedIntoCell,
  { notes, texts, writes }: HierarchyEditorTreeController,
  place: KeptPlace,
): Promise<void> {
  if (cut) cutStays(cut);
  const words = await notes.settle({ key: wordsOfLines(lines) });
  // Numbers and addresses are nothing but words.
  const isText = place.line.inputs.place?.holds.has("reference");
  await place.insert(isText ? words.key : [richTextToString(words.key, { pinsAsSeen: true })]);
  texts.endTyping();
  // Drawings get strokes of their own once the text is written.
  if (isText) void writes.whenIdle().then(() => notes.keepImages(place.zibId, words));
}

/** Each line in a row of its own, without the signs of a list. */
const wordsOfLines = (lines: readonly CopiedLine[]): RichText =>
  lines.flatMap(rowsOfLine).flatMap((row, at) => (at > 0 ? ["\n", ...row] : row));

const rowsOfLine = (line: CopiedLine): RichText[] => [
  ...rowsAsLines(line).map((row) => [...wordsOfLine(row), ...(row.kind?.sidePicture ?? [])]),
  ...line.children.flatMap(rowsOfLine),
];

/** Of lines that were copied here, for what knows nothing but plain texts. */
export function wordsOfCopiedLines(paste: LinePaste, knowledgeBaseId: string): string | undefined {
  const own = copiedLinesIn(paste, knowledgeBaseId);
  return own && richTextToString(wordsOfLines(own.lines), { knowledgeBaseId, pinsAsSeen: true });
}

/** Where there can be no list they become one text, but not within a name. In place of a whole name come several, one below the other. */
export async function addLinesToCell(
  added: PastedIntoCell,
  outline: HierarchyEditorTreeController,
  place: KeptPlace,
): Promise<void> {
  const { isPasteWanted } = await loadPastedLines();
  const { cut, lines, origin, selected = [] } = added;
  const { cell, fillDown, holds, text: textOfPlace } = place.line.inputs.place!;
  if (!holds.has("lines") && textOfPlace?.half !== "key") {
    await insertWords(added, outline, place);
    return;
  }
  if (!holds.has("lines")) {
    if (fillDown && place.isWholeText && (await fillDown(lines.flatMap(rowsOfLine).filter(isFilled)))) {
      if (cut) cutStays(cut);
      return;
    }
    const text = translate("Cannot paste multiple Zibs into table header cells.");
    if (countLines(lines) > 1) toast.error(text, { id: "lines-in-header" });
    return;
  }
  const moved = cut && "zibIds" in cut && !origin ? cut : undefined;
  const { focus, notes, writes } = outline;
  const movedIds = new Set(moved?.zibIds);
  if (isWithinAny(focus.node!, movedIds, notes) || isBelowAny(cell!.rowId, movedIds, notes)) {
    toast.warning(translate("Lines cannot be moved below themselves."));
    return;
  }
  if (!(await isPasteWanted(lines))) return;
  if (moved) waitingCut.end(moved);
  else if (cut) cutStays(cut);
  await holdingKeys(async () => {
    await writes.whenIdle();
    const move = moved && (await movingCut(moved, selected, notes));
    place.removeSelectedText();
    await listsInCells().add({ lines, move }, outline, place);
  });
}

const isFilled = (text: RichText) => text.some((item) => typeof item !== "string" || item.trim() !== "");

interface PastedIntoCell {
  lines: readonly CopiedLine[];
  /** Of each line that was selected. */
  selected?: readonly CopiedLine[][];
  cut?: Cut;
  /** They were copied in another knowledge base, and come as copies. */
  origin?: LineOrigin;
}

/** Lines of an outline, and rows of tables, which no cell holds. */
function copiedLinesIn({ elsewhere, entries }: LinePaste, knowledgeBaseId: string): PastedIntoCell | undefined {
  const words = elsewhere && [[{ ...lineTextOf(elsewhere.richText), children: [] }]];
  const { lines = words, origin = elsewhere?.origin } = readCopied(entries[COPIED_LINES]) ?? {};
  if (!lines || !isOrigin(origin)) return undefined;
  const selected = lines.map((each) => each.flatMap(rowsAsLines));
  const isFromElsewhere = origin.knowledgeBaseId !== knowledgeBaseId;
  if (isFromElsewhere) return { lines: linesFromElsewhere(selected.flat(), origin), origin };
  return { lines: selected.flat(), selected };
}

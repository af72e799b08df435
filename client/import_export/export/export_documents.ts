import { FOOTNOTE } from "#client/editor/clipboard/line_kind.ts";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { describeTaskDates } from "#client/editor/outline/badges/task_dates.ts";
import { isWrittenBesideTable, tableOnPageOf } from "#client/editor/outline/notes/tag_page.ts";
import { cardDirectionOf, formatOfZib, kindOfLook } from "#client/editor/outline/notes/zib_look.ts";
import { calendarEventInfoOf } from "#client/model/daily/calendar_events.ts";
import { isFileWithinReach, LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { isUnseenValue } from "#client/model/properties/property_places.ts";
import { isNoteProperty, isSelectProperty } from "#client/model/properties/property_writing.ts";
import {
  isRichTextDrawingItem,
  isRichTextImageItem,
  isRichTextZibReferenceItem,
  textOfItem,
  withText,
} from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  cellsOfRow,
  getTableData,
  loadTableData,
  loadTableTexts,
  nameOfTable,
  rowsOfTable,
  textsOfTable,
  withCommas,
} from "#client/model/tables/table_data.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { HighlightColorByName, type HighlightColorName } from "#client/records/highlight_colors.ts";
import {
  type DrawingElement,
  type ImageElement,
  type OcclusionBlock,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { SearchPortalQueryType, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { loadMathMarkup } from "#client/ui/formulas/typesetting.ts";
import { ArchiveFile } from "./archive_file.ts";
import { withSources } from "./cited_passages.ts";
import { getExportFileBaseName, nameOfKnowledgeBase } from "./export_names.ts";
import { planExportFilePaths, resolveExportLink } from "./file_paths.ts";
import { HeadingPlaces } from "./heading_places.ts";
import { imagesAsSeen } from "./seen_pictures.ts";
import { linksToFiles, sourceLinksOf, sourceTitlesOf } from "./source_links.ts";
import {
  type DocumentNames,
  type ExportedLine,
  type FormatOptions,
  htmlFormatter,
  type TreeFormatter,
} from "./tree_formatters.ts";
import { nothingUnseen, type UnseenNotes, unseenInAll, unseenInRows } from "./unseen_notes.ts";

const { Columns, SingleColumn } = BuiltInPowerupCode;

/** Pages take over addresses that lead to others only. */
const IN_ARCHIVE = "https://archive.invalid/";

interface ExportOptions {
  knowledgeBaseId: string;
  /** Only this one, with the documents inside it. */
  document?: ZibObject;
  setProgress?(done: number): void;
}

/** Saves documents as an archive of files, one for each, with the pictures that they show. Answers the folder, or nothing when nobody wants it. */
export async function exportDocuments(
  formatter: TreeFormatter,
  { knowledgeBaseId, document, setProgress }: ExportOptions,
): Promise<string | undefined> {
  const name = document
    ? RichTextStore.toString(document.key, { knowledgeBaseId })
    : nameOfKnowledgeBase(knowledgeBaseId);
  const archive = await ArchiveFile.ask(`${getExportFileBaseName(formatter.fileFormat, name)}.zip`, knowledgeBaseId);
  if (!archive) return undefined;
  try {
    const found = new Map<string, FoundDocument>();
    // Whoever exports all notes keeps them, and so does who wants to read them back.
    const sent = formatter.hasCards ? undefined : document;
    const unseen = sent && (await unseenOn(sent));
    for (const root of document ? [document] : await topLevelDocuments(knowledgeBaseId))
      await collect(root, { found, unseen });
    let numKnown: number;
    do {
      numKnown = found.size;
      await collectRows(knowledgeBaseId, found, sent);
      // What others get of a row may be a page with a table, which shows further rows.
    } while (sent && found.size > numKnown);
    const documents = [...found].map(([id, { title, folderId }]) => ({ id, title, folderId }));
    const paths = planExportFilePaths(documents, formatter.fileFormat);
    const mathMarkup = formatter.typesetsFormulas ? await loadMathMarkup() : undefined;
    const places = formatter.namesHeadings ? new HeadingPlaces(knowledgeBaseId, (id) => paths.has(id)) : undefined;
    const slices = new TimeSlices();
    const asSeen = imagesAsSeen(archive, knowledgeBaseId);
    /** Files that are sources, by their addresses. */
    const members = new Map<string, string>();
    let done = 0;
    for (const { zib, unseen } of found.values()) {
      const path = paths.get(zib._id)!;
      const addressOfZib = (id: string) => {
        const { documentId = id, name } = places?.placeOf(id) ?? {};
        if (!paths.has(documentId)) return undefined;
        const file = name && documentId === zib._id ? "" : resolveExportLink(path, paths.get(documentId)!);
        return IN_ARCHIVE + file + (name ? `#${name}` : "");
      };
      const drawings = new Map<string, string>();
      const keepDrawing = formatter.showsPictures
        ? (name: string, svg: string) => {
            if (formatter.pack) drawings.set(name, svg);
            else archive.addText(`files/${name}`, svg);
            return LOCAL_FILE_PLACEHOLDER + name;
          }
        : undefined;
      const keepFile = async (address: string, name: string) => {
        const member = members.get(address) ?? freeName(`files/${name}`, archive);
        if (!members.has(address)) {
          if (!(await isFileWithinReach(address, knowledgeBaseId).catch(() => false))) return undefined;
          archive.addFile(member, address);
          members.set(address, member);
        }
        return IN_ARCHIVE + resolveExportLink(path, member);
      };
      const fileName = path.slice(path.lastIndexOf("/") + 1, -formatter.fileFormat.length - 1);
      const options = { knowledgeBaseId, fileName, addressOfZib, asSeen, keepDrawing, keepFile, mathMarkup, places };
      const text = await formatZibTree(zib, formatter, { ...options, unseen });
      const linked = text.replaceAll(IN_ARCHIVE, "");
      if (formatter.pack) await archive.addBytes(path, await formatter.pack(linked, knowledgeBaseId, drawings));
      else archive.addText(path, await withFiles(linked, path, archive, knowledgeBaseId), zib.u);
      setProgress?.((0.9 * ++done) / found.size);
      await slices.pause();
    }
    await archive.save();
    setProgress?.(1);
    return archive.folder;
  } finally {
    await archive.dispose();
  }
}

function freeName(name: string, archive: ArchiveFile): string {
  let free = name;
  for (let number = 2; archive.has(free); number++) free = name.replace(/(?=\.\w+$)/, ` ${number}`);
  return free;
}

interface FoundDocument {
  zib: ZibObject;
  title: string;
  folderId?: string;
  unseen?: UnseenNotes;
}

interface Finding {
  found: Map<string, FoundDocument>;
  folderId?: string;
  /** Of all documents that are found here. */
  unseen?: UnseenNotes;
}

/** Documents within others are files of their own, in folders. */
async function collect(zib: ZibObject, { found, folderId, unseen }: Finding): Promise<void> {
  if (found.has(zib._id)) return;
  const title = await RichTextStore.toStringAsync(zib.key, { knowledgeBaseId: zib.owner, excludeImages: true });
  found.set(zib._id, { zib, title, folderId, unseen });
  for (const child of await zib.childrenZibAsync())
    if (isExportableDocument(child) && !(await isUnseen(child, unseen)))
      await collect(child, { found, folderId: zib._id, unseen });
}

/** The page of a tag shows the table in which it stands, and not all notes that have the tag. */
async function unseenOn(document: ZibObject): Promise<UnseenNotes> {
  const table = await tableOnPage(document);
  if (!table) return nothingUnseen;
  await findRows(table, true);
  await loadTableData(table);
  return unseenInRows(table, document, true);
}

async function tableOnPage(document: ZibObject): Promise<ZibObject | undefined> {
  await document.parentZibAsync();
  return tableOnPageOf(document);
}

async function isUnseen(zib: ZibObject, unseen: UnseenNotes | undefined): Promise<boolean> {
  await zib.getSlotThisRepresentsAsync();
  return unseen?.has(zib) ?? false;
}

/**
 * Rows stand below the tag within their table, where no line shows them. Those that are documents, or in which somebody has written
 * more than the table shows, have files in the folder of their document. A table can also be shown as a list. `sent`: the document that
 * others get. What its tables leave out has no file then, and neither has what stands within that.
 */
async function collectRows(
  knowledgeBaseId: string,
  found: Map<string, FoundDocument>,
  sent?: ZibObject,
): Promise<void> {
  const { VIEW_QUERY_TYPE, VIEW_TYPE } = ZibFieldKeys;
  const tables = new Set([
    ...(await storedZibs(knowledgeBaseId, VIEW_TYPE, SearchPortalViewType.TABLE)),
    ...(await storedZibs(knowledgeBaseId, VIEW_QUERY_TYPE, SearchPortalQueryType.QUERY)),
  ]);
  const tableAroundSent = sent && (await tableOnPage(sent));
  const unseenInTables: UnseenNotes[] = [];
  const paths = await Promise.all([...tables].map((table) => table.getAncestorsAsync()));
  // A document may have hundreds of tables.
  const tagged = await Promise.all(
    (sent ? paths : []).map(async (path) => ({ path, tag: await path.at(-1)!.getTagForSearchPortalAsync() })),
  );
  const taggedByTag = groupedBy(tagged, ({ tag }) => tag?._id);
  const tableIds = new Set([...tables].map(({ _id }) => _id));
  // There may be tables in rows.
  for (const path of paths.sort((a, b) => a.length - b.length)) {
    const table = path.at(-1)!;
    const document = table._id === tableAroundSent?._id ? sent : path.findLast(({ _id }) => found.has(_id));
    const tag = document && (await table.getTagForSearchPortalAsync());
    if (tag?.[ZibFieldKeys.PARENT] !== table._id || (await areAnyUnseen(path, unseenInTables))) continue;
    const pathsOfTag = taggedByTag.get(tag._id)?.map(({ path }) => path) ?? [];
    const seenTables = [...new Set([table, ...(await tablesInFiles(pathsOfTag, tableIds, found))])];
    for (const each of seenTables) {
      await findRows(each, sent !== undefined);
      await loadTableData(each);
    }
    const unseen = sent && unseenInAll(seenTables, tag);
    if (unseen) unseenInTables.push(unseen);
    const columns = (table.isTableView() && getTableData(table)?.visible) || [tag];
    const columnIds = new Set(columns.map(({ _id }) => _id));
    const rowIds = new Set(rowsOfTable(table));
    const isSeen = (row: ZibObject, columnId = tag._id) => rowIds.has(row._id) && columnIds.has(columnId);
    for (const row of await tag.childrenZibAsync()) {
      if (row.getIsSlot() || row.isPortal() || unseen?.has(row)) continue;
      // Others are to get no more of its values than the table shows.
      const saysMore = row.isTaggedAsDocument() || (await holdsMore(row, (id) => !!unseen || isSeen(row, id)));
      if (saysMore) await collect(row, { found, folderId: document!._id, unseen });
    }
  }
}

/**
 * Of these tables of one tag, those among the lines of the documents: a row that one of them leaves out may stand in the next. Not those
 * in rows, which may be filtered out themselves, or in values, which may be out of sight. Lists say all that they show of a row in
 * their own lines.
 */
async function tablesInFiles(
  paths: readonly ZibObject[][],
  tableIds: ReadonlySet<string>,
  found: ReadonlyMap<string, FoundDocument>,
): Promise<ZibObject[]> {
  const tables: ZibObject[] = [];
  for (const path of paths) {
    const table = path.at(-1)!;
    const at = path.findLastIndex(({ _id }) => found.has(_id));
    const isInRow = path.slice(at, -1).some(({ _id }) => tableIds.has(_id));
    if (at < 0 || isInRow || !table.isTableView()) continue;
    const { unseen = nothingUnseen } = found.get(path[at]!._id)!;
    if ((await areAnyUnseen(path.slice(at + 1), [unseen])) || (await isInValue(path.slice(at + 1, -1)))) continue;
    tables.push(table);
  }
  return tables;
}

async function isInValue(path: readonly ZibObject[]): Promise<boolean> {
  const slots = await Promise.all(path.map((zib) => zib.getIsSlot() || zib.getSlotThisRepresentsAsync()));
  return slots.some(Boolean);
}

async function areAnyUnseen(path: readonly ZibObject[], unseenInTables: readonly UnseenNotes[]): Promise<boolean> {
  if (unseenInTables.length === 0) return false;
  await Promise.all(path.map((zib) => zib.getSlotThisRepresentsAsync()));
  return path.some((zib) => unseenInTables.some((unseen) => unseen.has(zib)));
}

/**
 * That of an imported deck gets its rows only when it is shown. Where its query can't be read, it has none. `anew`: its filter may leave
 * out others by now, while nobody looks at it.
 */
async function findRows(table: ZibObject, anew = false): Promise<void> {
  if (anew || table.directlyIncludedZibIds().length === 0)
    await table.runSearchPortalQuery({ forceRun: true }).catch((error) => console.warn("A table without rows", error));
  await table.directlyIncludedZibAsync();
}

/** A filter leaves rows out, and columns can be hidden. `isSeen` is asked for the name of the row, too. */
async function holdsMore(row: ZibObject, isSeen: (columnId?: string) => boolean): Promise<boolean> {
  if (!row.isTextEmpty() && !isSeen()) return true;
  for (const line of await row.childrenZibAsync()) {
    if (line[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]) continue;
    const column = await line.getSlotThisRepresentsAsync();
    if (!column || (!isSeen(column._id) && (line.value?.length || line.hasChildren()))) return true;
  }
  return false;
}

/** `isAtTop`: there, other notes are pages too. */
function isExportableDocument(zib: ZibObject, isAtTop = false): boolean {
  if (zib.isPortal()) return false;
  if (zib.isPowerup() && !zib.hasChildren()) return false;
  return isAtTop || (zib.isTaggedAsDocument() && !zib.isPowerupHiddenInEditor());
}

/** Such a note says nothing that doesn't stand where it is named. */
async function isOnlyName(zib: ZibObject): Promise<boolean> {
  // The program's own lines there are slots, and portals to what has the powerup. Events of the calendar stand there too.
  if (zib.isPowerupHiddenInEditor())
    return (await zib.childrenZibAsync()).every((line) => line.isPowerup() || line.getIsSlot() || line.isPortal());
  if (zib.isTaggedAsDocument() || zib.hasChildren() || zib.value?.length) return false;
  if (zib.getAliases().length > 0) return false;
  if (zib.isTextEmpty()) return true;
  const users = await Promise.all([zib.referencedZibIdsAsync(), zib.typeChildrenZibIdsAsync()]);
  return users.some((ids) => ids.length > 0);
}

async function storedZibs(knowledgeBaseId: string, field: string, value: unknown): Promise<ZibObject[]> {
  await waitUntilChangesAreStored("Export");
  const collection = getZibCollection(knowledgeBaseId) as unknown as ClientCollection<ZibObject>;
  const records = await (await collection.getDatabaseStore())!.wherePropertyEquals(field, value);
  return collection.findManyAsync(records.map(({ _id }) => _id));
}

async function topLevelDocuments(knowledgeBaseId: string): Promise<ZibObject[]> {
  const pages: ZibObject[] = [];
  for (const zib of await storedZibs(knowledgeBaseId, ZibFieldKeys.PARENT, null))
    if (isExportableDocument(zib, true) && !(await isOnlyName(zib))) pages.push(zib);
  return pages;
}

/** A document with all that is in it as one page, to be sent. Its pictures stay behind their addresses. */
export async function documentAsFile(zibId: string, knowledgeBaseId: string): Promise<File> {
  const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
  if (!zib) throw new Error("The document is not there");
  const text = await formatZibTree(zib, htmlFormatter, { knowledgeBaseId, mathMarkup: await loadMathMarkup() });
  const name = getExportFileBaseName(htmlFormatter.fileFormat, RichTextStore.toString(zib.key, { knowledgeBaseId }));
  return new File([text], `${name}.html`, { type: "text/html" });
}

/** The text of a whole file. What shows itself again within itself is written once. */
export async function formatZibTree(root: ZibObject, formatter: TreeFormatter, given: FormatOptions): Promise<string> {
  const options: FormatOptions = {
    ...given,
    // What is read back refers to them again.
    pinsAsSeen: !formatter.hasCards,
    addressOfZib: (id) => given.addressOfZib?.(id) ?? addressOfLinkZib(id, given.knowledgeBaseId),
    labelOfFootnote: labelsOfFootnotes(),
    footnotes: new Set(),
  };
  const hasFile = (id: string) => !given.places?.placeOf(id) && given.addressOfZib?.(id) !== undefined;
  const table = given.unseen && (await tableOnPage(root));
  const path = new Set<string>();
  const slices = new TimeSlices();
  const lines = new Map<string, boolean>([[root._id, true]]);
  /** Whether the file has a line for the note. */
  const isLine = async (zib: ZibObject): Promise<boolean> => {
    const known = lines.get(zib._id);
    if (known !== undefined) return known;
    const isHidden = zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] || zib.isPortal() || hasFile(zib._id);
    const parent = isHidden ? undefined : await zib.parentZibAsync();
    lines.set(zib._id, parent !== undefined && (await isLine(parent)));
    return lines.get(zib._id)!;
  };
  const format = async (
    zib: ZibObject,
    depth: number,
    portalId?: string,
    list: Pick<ExportedLine, "number" | "listDepth"> = {},
  ): Promise<string> => {
    if (path.has(zib._id)) return " -- Avoided infinite recursion -- ";
    path.add(zib._id);
    await slices.pause();
    if (zib.isTableView()) {
      await findRows(zib, options.unseen !== undefined);
      await loadTableTexts(zib);
      path.delete(zib._id);
      // Read back, its rows would be there twice.
      if (formatter.hasCards && (await standsInLines(zib, isLine))) return "";
      const textOfCell = async (cell: RichText) => {
        // Before anything is waited for: footnotes get their numbers in the order of the cells.
        const text = withFootnotes(cell, formatter, options);
        return withPictures(await withSources(zib, { text, isPortal: false }), options);
      };
      const rows: RichText[][] = [];
      for (const cells of withLinkedRows(zib, withWordsOfOptions(zib, !options.unseen), hasFile)) {
        for (const cell of cells) {
          await loadReferencedZibs(cell, options.knowledgeBaseId);
          await options.places?.findIn(cell);
        }
        rows.push(await Promise.all(cells.map(textOfCell)));
      }
      if (rows.length === 0) return "";
      const name = zib === table ? [] : nameOfTable(zib, root._id);
      const above = name.length > 0 ? formatter.formatText({ text: name, isPortal: false }, depth, "", options) : "";
      return above + formatter.formatTable(rows, depth, options);
    }
    const context = zib.isPortal() ? zib._id : portalId;
    const all = context ? await zib.portalContext(context).visibleChildrenZibAsync() : await zib.childrenZibAsync();
    const children =
      table && zib === root ? [table, ...all.filter((child) => isWrittenBesideTable(child, root._id))] : all;
    const isElsewhere = (child: ZibObject) => formatter.writesDocumentsOnce && !context && hasFile(child._id);
    // What is only read, and often sent to others, says no more of a line than the document does.
    const showsAll = zib === root || formatter.hasCards;
    if (!showsAll || options.unseen) await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
    // Lines of other documents that name this one: among its own, nobody could tell them apart.
    const isAboutIt = (child: ZibObject) =>
      formatter.hasNoPortals && child[ZibFieldKeys.EMBEDDED_SEARCH_ID] && !child.isTableView();
    const isHidden = (child: ZibObject) =>
      child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] ||
      isElsewhere(child) ||
      isAboutIt(child) ||
      (!showsAll && isUnseenValue(child)) ||
      options.unseen?.has(child);
    const shown = children.filter((child) => !isHidden(child));
    // Where lines stand side by side, other programs have them below each other.
    const isPlace = zib.isPortal()
      ? formatter.hasNoPortals
      : [Columns, SingleColumn].some((code) => zib.hasPowerup(code));
    const isOnlyPlace = isPlace && zib.isTextEmpty();
    const depthBelow = zib === root || isOnlyPlace ? depth : depth + 1;
    await loadReferencedZibs(zib.getText(), options.knowledgeBaseId);
    // Its footnotes get their numbers before those of the lines below it.
    withFootnotes(zib.getText(), formatter, options);
    const below: string[] = [];
    let place = 0;
    for (const child of shown) {
      place = child.isNumbered() ? place + 1 : 0;
      const listDepth = place && (list.listDepth ?? 0) + 1;
      below.push(await format(child, depthBelow, context, { number: place, listDepth }));
    }
    path.delete(zib._id);
    const childrenText = below.join("");
    await options.places?.findIn(zib.getText());
    if (zib === root || isOnlyPlace) return childrenText;
    const line = await lineOf(zib, children, formatter, options);
    const text = await withSources(zib, line);
    return formatter.formatText({ ...line, text, ...list }, depth, childrenText, options);
  };
  await options.places?.findLines(root);
  const drawn = await drawnTextOf(root, options);
  const isSentAlone = formatter.pack !== undefined;
  const links = await (isSentAlone ? linksToFiles : sourceLinksOf)(root, options);
  const write = (line: ExportedLine) => formatter.formatText(line, formatter.startDepth, "", options);
  const writeTexts = (texts: readonly RichText[]) => texts.map((text) => write({ text, isPortal: false })).join("");
  const above = (await ownLineOf(root, formatter, options)).map(write).join("");
  const body =
    above +
    writeTexts([...(drawn ? [drawn] : []), ...links]) +
    (await format(root, formatter.startDepth)) +
    (table ? "" : await taggedWith(root, formatter, options)) +
    writeTexts(isSentAlone ? await sourceTitlesOf(root) : []);
  return formatter.formatBody(
    withRisingNumbers(body),
    await withPictures(root.key ?? [], options),
    options,
    await namesOf(root),
  );
}

/** A document may be a card or a to-do as well, or have a picture beside it. Its title says nothing of that. */
async function ownLineOf(root: ZibObject, formatter: TreeFormatter, options: FormatOptions): Promise<ExportedLine[]> {
  await loadReferencedZibs(root.getText(), options.knowledgeBaseId);
  await options.places?.findIn(root.getText());
  if (options.unseen?.hidesDefinitionOf?.(root)) return [];
  const { text, kind: { headingLevel, tags, ...kind } = {} } = await lineOf(root, [], formatter, options);
  return kind.todo || text.length > (root.key ?? []).length ? [{ text, kind, isPortal: false }] : [];
}

/** Whether each row of a table, with all that the table shows of it, is a line as well. */
async function standsInLines(table: ZibObject, isLine: (zib: ZibObject) => Promise<boolean>): Promise<boolean> {
  const columns = getTableData(table)?.visible ?? [];
  const rows = await getZibCollection(table.owner).findManyAsync(rowsOfTable(table));
  for (const row of rows) {
    const { cells } = cellsOfRow(row);
    const isHidden = columns.some(({ _id }) => cells.get(_id)?.[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
    if (isHidden || !(await isLine(row))) return false;
  }
  return rows.length > 0;
}

/** No file has a line for an option of a table. A link to it would lead nowhere, or be another page once it is read back. */
function withWordsOfOptions(table: ZibObject, withHiddenDefinitions: boolean): RichText[][] {
  const columns = getTableData(table)?.visible ?? [];
  const haveOptions = columns.map((column) => isSelectProperty(column) && !isNoteProperty(column));
  const wordsOf = (cell: RichText) => [RichTextStore.toString(cell, { knowledgeBaseId: table.owner })];
  return textsOfTable(table, rowsOfTable(table), { withHiddenDefinitions }).map((cells, at) =>
    cells.map((cell, i) => (at > 0 && haveOptions[i] && cell.length > 0 ? wordsOf(cell) : cell)),
  );
}

/** The names of rows that have files lead there. */
function withLinkedRows(table: ZibObject, texts: RichText[][], hasFile: (id: string) => boolean): RichText[][] {
  const { tag, visible = [] } = getTableData(table) ?? {};
  const column = tag ? visible.indexOf(tag) : -1;
  const ids = ["", ...rowsOfTable(table)];
  const linked = (text: RichText, id: string) =>
    RichTextStore.modifyMarkOnRange(text, 0, RichTextStore.length(text), RichTextMark.INLINE_LINK, id);
  return texts.map((cells, at) =>
    hasFile(ids[at]!) ? cells.map((cell, i) => (i === column ? linked(cell, ids[at]!) : cell)) : cells,
  );
}

/** The page of a tag shows its notes. Where the lines say their tags themselves, an import finds them. */
async function taggedWith(root: ZibObject, formatter: TreeFormatter, options: FormatOptions): Promise<string> {
  const tagged = formatter.writesDocumentsOnce || root.isPowerup() ? [] : await root.typeChildrenZibAsync();
  const depth = formatter.startDepth + (formatter.hasNoPortals ? 0 : 1);
  const lines = tagged.map(({ _id }) => {
    const text = RichTextStore.createRichTextWithSingleReferenceFromId(_id);
    return formatter.formatText({ text, isPortal: false }, depth, "", options);
  });
  return lines.length > 0 && !formatter.hasNoPortals
    ? formatter.formatText({ text: [], isPortal: true }, formatter.startDepth, lines.join(""), options)
    : lines.join("");
}

/** Some notes stand for an address, such as a file that nobody has imported. */
function addressOfLinkZib(zibId: string, knowledgeBaseId: string): string | undefined {
  const { Link } = BuiltInPowerupCode;
  const zib = getZibCollection(knowledgeBaseId).findOne(zibId, { reactive: false });
  const address = zib?.hasPowerup(Link) && zib.getPowerupProperty(Link, PowerupSlotCodes.Link.URL);
  // A blank would end it, and the words would be no link.
  return address ? address.replaceAll(" ", "%20") : undefined;
}

async function namesOf(document: ZibObject): Promise<DocumentNames> {
  // That of a table may have no name.
  const tags = (await document.typeParentZibAsync()).filter((tag) => !tag.isPowerup() && !tag.isTextEmpty());
  const textOf = (text: RichText | null | undefined) =>
    RichTextStore.toStringAsync(text, { knowledgeBaseId: document.owner, excludeImages: true });
  return {
    tags: await Promise.all(tags.map(({ key }) => textOf(key))),
    aliases: await Promise.all(
      document.getAliases().map(({ alias }) => (typeof alias === "string" ? alias : textOf(alias))),
    ),
  };
}

async function lineOf(
  zib: ZibObject,
  children: readonly ZibObject[],
  formatter: TreeFormatter,
  options: FormatOptions,
): Promise<ExportedLine> {
  await zib.typeParentZibAsync();
  const { codeLanguage, ...kind } = kindOfLook({ ...formatOfZib(zib), cardDirection: cardDirectionOf(zib) }) ?? {};
  const answerSign = answerSignOf(zib, children);
  const isCard = answerSign !== undefined || !!zib.value?.length;
  const isBlock = codeLanguage !== undefined && !(formatter.hasCards && isCard);
  const back = zib.value?.length
    ? [isBlock ? "\n" : ({ i: RichTextElementKind.CARD_DELIMITER } as const), ...zib.value]
    : [];
  const text =
    codeLanguage === undefined
      ? highlighted(
          withFootnotes(
            await textOfProperty(zib),
            formatter,
            options,
            kind.tags?.some(({ name }) => name === FOOTNOTE) ? zib._id : undefined,
          ),
          kind.highlight,
        )
      : [codeOf(zib.key, isBlock ? codeLanguage : undefined, zib.owner), ...back];
  const { startDate, startTime: time } = calendarEventInfoOf(zib) ?? {};
  const date = parseDayText(startDate);
  const fields = kind.todo ? taskOfZib(zib) : date && { dueDate: { date, time } };
  const dates = fields && describeTaskDates(fields, true);
  // No format knows pictures beside a line, when a to-do is to be done, or when something happens.
  const beside = [...(dates ? [` · ${dates}`] : []), ...(kind.sidePicture ?? [])];
  if (zib.getIsExtraCardDetail()) kind.isExtraDetail = true;
  return {
    text: await withPictures([...text, ...(isBlock && beside.length > 0 ? ["\n"] : []), ...beside], options),
    isPortal: zib.isPortal(),
    kind: isBlock ? { ...kind, codeLanguage } : kind,
    name: options.places?.nameOfLine(zib._id),
    answerSign,
  };
}

/** Texts of several origins have a footnote 1 each. In one file, the second number would lead to the first note. */
function labelsOfFootnotes(): FormatOptions["labelOfFootnote"] {
  const labels = new Map<string, string>();
  const taken = new Set<string>();
  return (noteId, own) => {
    const known = labels.get(noteId);
    if (known !== undefined) return known;
    let label = own;
    for (let more = 1; taken.has(label); more++) label = /^\d+$/.test(own) ? `${Number(own) + more}` : `${own}-${more}`;
    taken.add(label);
    labels.set(noteId, label);
    return label;
  };
}

/** On both sides of each raised label until the whole file is written. No text has it. */
const LABEL_SIGN = "\uFDD9";
const raisedLabels = new RegExp(`${LABEL_SIGN}([^${LABEL_SIGN}]*)${LABEL_SIGN}`, "g");

/** Footnotes keep their numbers where their lines are moved. In a file nobody could put them right, and a chapter may begin with 43. */
function withRisingNumbers(body: string): string {
  const labels = new Set(Array.from(body.matchAll(raisedLabels), ([, label]) => label!));
  const numbers = [...labels].filter((label) => /^\d+$/.test(label));
  const rising = numbers.toSorted((a, b) => Number(a) - Number(b));
  const shown = new Map(numbers.map((number, i) => [number, rising[i]!]));
  return body.replace(raisedLabels, (_, label: string) => shown.get(label) ?? label);
}

/**
 * With small raised numbers, as on the page, where the format knows such. They are stored with the signs of Markdown. `noteId`: of a
 * line that is a footnote. Where both were typed, they stay as they are.
 */
function withFootnotes(
  text: RichText,
  { typesetsFormulas }: TreeFormatter,
  { knowledgeBaseId, labelOfFootnote }: FormatOptions,
  noteId?: string,
): RichText {
  const labelOf = (id: string, own: string) => labelOfFootnote?.(id, own) || own;
  const raised = (label: string) =>
    ({ i: RichTextElementKind.TEXT, text: LABEL_SIGN + label + LABEL_SIGN, [RichTextMark.SUPERSCRIPT]: true }) as const;
  return text.flatMap((item, at): RichText => {
    if (isRichTextZibReferenceItem(item) && item.pin) {
      const sign = RichTextStore.toString([item], { knowledgeBaseId, pinsAsSeen: true });
      const own = /^\[\^([^\]\s]+)\]$/.exec(sign)?.[1];
      if (!own) return [item];
      const label = labelOf(item._id, own);
      return [typesetsFormulas ? raised(label) : `[^${label}]`];
    }
    const words = at === 0 ? textOfItem(item) : undefined;
    const [sign, own] = /^\[\^([^\]\s]+)\]: /.exec(words ?? "") ?? [];
    if (!sign || !noteId) return [item];
    const [label, rest] = [labelOf(noteId, own!), words!.slice(sign.length)];
    return typesetsFormulas ? [raised(label), " ", withText(item, rest)] : [withText(item, `[^${label}]: ${rest}`)];
  });
}

/** No format knows lines that are highlighted, only words. */
function highlighted(text: RichText, colorName = ""): RichText {
  const color = HighlightColorByName[colorName as HighlightColorName];
  return color
    ? RichTextStore.modifyMarkOnRange(text, 0, RichTextStore.length(text), RichTextMark.HIGHLIGHT, color)
    : text;
}

/** Drawings become pictures. The covers of others come in the one form that fits pictures of every size. */
async function withPictures(
  text: RichText,
  { asSeen, keepDrawing, knowledgeBaseId }: FormatOptions,
): Promise<RichText> {
  const items = text.map(async (item): Promise<RichTextItem> => {
    if (isRichTextImageItem(item)) {
      const seen = (await asSeen?.(item)) ?? item;
      return isRichTextImageItem(seen) ? { ...seen, blocks: await blocksOf(seen) } : seen;
    }
    const drawn = keepDrawing && isRichTextDrawingItem(item) && (await pictureEditors().ink?.());
    const ink = drawn && (await drawn.inkOfPicture(item as DrawingElement, knowledgeBaseId));
    if (!ink) return item;
    const { imgId, width, height } = item as DrawingElement;
    return { ...pictureAt(keepDrawing(`${imgId}.svg`, ink)), width, height };
  });
  return Promise.all(items);
}

/** What somebody has written by hand stands in no line. */
async function drawnTextOf(document: ZibObject, { keepDrawing }: FormatOptions): Promise<RichText | undefined> {
  const ink = keepDrawing && document.isDrawing() && (await pictureEditors().drawnDocument?.(document));
  return ink ? [pictureAt(keepDrawing(`${document._id}.svg`, ink))] : undefined;
}

const pictureAt = (url: string): ImageElement => ({
  i: RichTextElementKind.IMAGE,
  url,
  title: translate("Drawing"),
});

async function blocksOf(image: ImageElement): Promise<OcclusionBlock[]> {
  const areas = RichTextStore.areasOfImageElement(image);
  if (!areas.some(Boolean)) return [];
  const card = { image, clozeId: "", isRevealed: false, hidesOthers: true };
  const covers = (await pictureEditors().coversOf?.(card)) ?? [];
  const part = (number: number) => Number(number.toFixed(4));
  return covers.map(({ clozeId: cId, left, top, width, height, rotation }) => {
    const label = areas.find((area) => area?.cId === cId)?.label;
    const place = { x: part(left), y: part(top), width: part(width), height: part(height) };
    return { cId, ...place, ...(rotation && { rotation }), ...(label && { label }) };
  });
}

function answerSignOf(zib: ZibObject, children: readonly ZibObject[]): string | undefined {
  const first = zib.value ? undefined : children.find((child) => child.hasPowerup(BuiltInPowerupCode.MultiLineCard));
  if (!first) return undefined;
  if (zib.getIsMultiChoiceCard()) return "A)";
  return first.isNumbered() ? "1." : ">";
}

/** The value of a property is no card, unless its column makes some. */
async function textOfProperty(zib: ZibObject): Promise<RichText> {
  const column = zib.value?.length ? await zib.getSlotThisRepresentsAsync() : undefined;
  if (!column) return zib.getText();
  const sign = column[ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN] ? { i: RichTextElementKind.CARD_DELIMITER } : ": ";
  return [...zib.key!, sign, ...withCommas(zib.value!)];
}

/** A block, or within a line where no language is given. */
const codeOf = (
  text: RichText | null | undefined,
  language: string | undefined,
  knowledgeBaseId: string,
): RichTextItem => ({
  i: RichTextElementKind.TEXT,
  text: RichTextStore.toString(text, { knowledgeBaseId }),
  ...(language === undefined ? { [RichTextMark.INLINE_CODE]: true } : { [RichTextMark.CODE]: true, language }),
});

const addresses = new RegExp(`${LOCAL_FILE_PLACEHOLDER}([\\w-]+(?:\\.\\w+)?)`, "g");

/** Pictures and sounds lie beside the documents. */
async function withFiles(text: string, path: string, archive: ArchiveFile, knowledgeBaseId: string): Promise<string> {
  for (const [address, name] of text.matchAll(addresses)) {
    const member = `files/${name}`;
    if (archive.has(member)) continue;
    if (await isFileWithinReach(address, knowledgeBaseId).catch(() => false)) archive.addFile(member, address);
  }
  return text.replace(addresses, (_, name: string) => resolveExportLink(path, `files/${name}`));
}

import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import {
  type FoundFolders,
  findEmptyNotes,
  makeDocumentForImportedFile,
  moveFootnotesUnderFootnotesZib,
} from "#client/editor/clipboard/importing/imported_documents.ts";
import type { LineKind } from "#client/editor/clipboard/line_kind.ts";
import { addWrittenTag, applyLineKind, findNamedNotes, settleLineText } from "#client/editor/clipboard/line_writing.ts";
import { keepNamedNote } from "#client/editor/clipboard/named_notes.ts";
import { namesIn, webImagesIn, webImagesInTable } from "#client/editor/clipboard/unsettled_text.ts";
import type { LineText } from "#client/editor/line/needs.ts";
import { readTagsByName } from "#client/model/tags/all_tags.ts";
import { makeNewZibDocument } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { ImportWriter } from "../writing/import_writer.ts";
import { type ArrivingLine, linesBelow, placeLines, wordsOf } from "../writing/known_lines.ts";
import { filesOfFolders } from "./markdown_file.ts";

/* In the heavy worker, within an import: notes for files, and the lines in them. */

export interface FileDocument {
  path: string;
  /** Where a later import finds it. */
  source: string;
  /** Of the documents around it, the nearest first, where they came as files before. They may have other titles than their folders. */
  folderIds?: readonly (string | undefined)[];
  title?: string;
  tags: string[];
  aliases: string[];
}

export interface MadeDocument {
  id: string;
  /**
   * The page of a day may have some already, and links between files name them by their ids. `above`: the line that one stands
   * below.
   */
  lines: { id: string; text: string; above?: string }[];
}

/** The documents without what the files bring: links between these need all of them first. */
export async function makeFileDocuments(
  knowledgeBaseId: string,
  files: readonly FileDocument[],
): Promise<MadeDocument[]> {
  const made: MadeDocument[] = [];
  const tagsByName = files.some(({ tags }) => tags.length > 0) ? await readTagsByName(knowledgeBaseId) : undefined;
  const folders: FoundFolders = new Map();
  const paths = files.map(({ path }) => path);
  const emptyNotes = await findEmptyNotes(paths, knowledgeBaseId);
  const ids = new Map<string, string>();
  for (const { path, source, folderIds = [], title, tags, aliases } of files) {
    const idsAbove = filesOfFolders(path).map((file, i) => folderIds[i] ?? ids.get(file));
    const nearest = idsAbove.findIndex((id) => id !== undefined);
    const above = nearest >= 0 ? await getZibCollection(knowledgeBaseId).findOneAsync(idsAbove[nearest]!) : undefined;
    const folder = above?.hasPowerup(BuiltInPowerupCode.DailyDocument) ? undefined : above;
    const pathInFolder = folder
      ? path
          .split("/")
          .slice(-nearest - 1)
          .join("/")
      : path;
    const emptyNote = emptyNotes.get(path);
    const document = await makeDocumentForImportedFile(pathInFolder, {}, knowledgeBaseId, folder, folders, emptyNote);
    ids.set(path, document._id);
    await document.update({
      [ZibFieldKeys.SRC_ZIB_ID]: source,
      // The page of a day keeps its own.
      ...(title && !document.hasPowerup(BuiltInPowerupCode.DailyDocument) && { [ZibFieldKeys.KEY]: [title] }),
    });
    for (const alias of aliases) await document.getOrCreateAliasWithText([alias]);
    for (const name of tags) {
      const known = tagsByName!.find(name);
      // A file before this one may be the note of that name.
      const tag = known ?? (await asyncGetOrCreateZibWithKey([name.trim()], undefined, knowledgeBaseId));
      if (!known) {
        tagsByName!.add(tag);
        // The search doesn't know it yet when the lines come.
        keepNamedNote(name, tag);
      }
      await addWrittenTag(document, tag);
    }
    const lines = await document.allDescendantsAsync();
    const texts = new Map(lines.map((line) => [line._id, line.getKeyAsString()]));
    made.push({
      id: document._id,
      lines: lines.map(({ _id, parent }) => ({ id: _id, text: texts.get(_id)!, above: texts.get(parent ?? "") })),
    });
  }
  return made;
}

export interface FileLine extends CopiedLine {
  /** Of its note, where a link names it already. */
  id?: string;
  isCollapsed?: boolean;
}

export interface FileLines {
  documentId: string;
  lines: CopiedLine[];
}

/**
 * The notes of all files in one piece, and then what some of them are besides their text: one file at a time, most of the
 * time would go by between the files. Lines that an earlier import has brought stay as they are.
 */
export async function writeFileLines(writer: ImportWriter, files: readonly FileLines[]): Promise<void> {
  const { knowledgeBaseId } = writer;
  const collection = getZibCollection(knowledgeBaseId);
  const notes: ZibDocument[] = [];
  const kinds: { id: string; kind: LineKind }[] = [];
  const knownLinesOf = async (id: string) => {
    const zib = await collection.findOneAsync(id);
    return zib ? linesBelow(zib, (below) => below.map((line) => wordsOf(line))) : [];
  };
  let hadLines = false;
  const add = async (parent: string, siblings: readonly FileLine[], isNew = false) => {
    if (siblings.length === 0) return;
    const texts: LineText[] = [];
    for (const { key, value } of siblings) {
      texts.push(await settleLineText({ key, value }, knowledgeBaseId));
    }
    const known = isNew ? [] : await knownLinesOf(parent);
    const arriving: ArrivingLine[] = [];
    for (const [i, { id, kind }] of siblings.entries()) {
      const isHere = hadLines && id !== undefined && (await collection.findOneAsync(id)) !== undefined;
      // What a table holds stands in no text.
      arriving.push({ id: isHere ? id : undefined, words: kind?.table ? undefined : wordsOf(texts[i]!) });
    }
    for (const [i, { id, orderKey }] of placeLines(known, arriving).entries()) {
      const { id: _id = generateId(), kind, children, isCollapsed } = siblings[i]!;
      if (id !== undefined) {
        await add(id, children);
        continue;
      }
      const { key, value } = texts[i]!;
      notes.push({
        ...makeNewZibDocument(knowledgeBaseId),
        _id,
        [ZibFieldKeys.KEY]: key,
        ...(value && { [ZibFieldKeys.VALUE]: value }),
        ...(isCollapsed && { [ZibFieldKeys.IS_COLLAPSED]: true }),
        [ZibFieldKeys.PARENT]: parent,
        [ZibFieldKeys.PARENT_FRACTIONAL_INDEX]: orderKey,
      });
      if (kind) kinds.push({ id: _id, kind });
      const urls = webImagesIn(siblings[i]!);
      if (urls.length > 0) (writer.result.webImages ??= []).push({ zibId: _id, urls });
      await add(_id, children, true);
    }
  };
  const write = () => writer.add({ notes: notes.splice(0) });
  await findNamedNotes(
    files.flatMap(({ lines }) => namesIn(lines)),
    knowledgeBaseId,
    { goesOn: true },
  );
  const written = new Set<string>();
  const withFootnotes = new Set<string>();
  for (const { documentId, lines } of files) {
    // The page of a day may have lines from another of these files.
    if (written.has(documentId)) await write();
    written.add(documentId);
    const numBefore = kinds.length;
    hadLines = (await knownLinesOf(documentId)).length > 0;
    await add(documentId, lines, !hadLines);
    if (kinds.slice(numBefore).some(({ kind }) => kind.footnotes)) withFootnotes.add(documentId);
  }
  await write();
  for (const { id, kind } of kinds) {
    const zib = (await collection.findOneAsync(id))!;
    await applyLineKind(zib, kind);
    if (kind.table) (writer.result.webImages ??= []).push(...(await webImagesInTable(zib)));
  }
  for (const id of withFootnotes) await moveFootnotesUnderFootnotesZib((await collection.findOneAsync(id))!);
}

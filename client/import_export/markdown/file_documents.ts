import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import {
  makeDocumentForImportedFile,
  moveFootnotesUnderFootnotesZib,
} from "#client/editor/clipboard/importing/imported_documents.ts";
import type { LineKind } from "#client/editor/clipboard/line_kind.ts";
import { applyLineKind, settleText } from "#client/editor/clipboard/line_writing.ts";
import { webImagesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { keysAfter } from "#client/model/order_keys.ts";
import { makeNewZibDocument } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { ImportWriter } from "../writing/import_writer.ts";

/* In the heavy worker, within an import: notes for files, and the lines in them. */

export interface FileDocument {
  path: string;
  /** Where a later import finds it. */
  source: string;
  title?: string;
  tags: string[];
  aliases: string[];
}

/** Answers the ids of the documents, which have no lines yet: links between files need all of them first. */
export async function makeFileDocuments(knowledgeBaseId: string, files: readonly FileDocument[]): Promise<string[]> {
  const ids: string[] = [];
  for (const { path, source, title, tags, aliases } of files) {
    const document = await makeDocumentForImportedFile(path, {}, knowledgeBaseId);
    const names = aliases.map((alias) => ({ aliasId: generateId(), alias: [alias] }));
    await document.update({
      [ZibFieldKeys.SRC_ZIB_ID]: source,
      // The page of a day keeps its own.
      ...(title && !document.hasPowerup(BuiltInPowerupCode.DailyDocument) && { [ZibFieldKeys.KEY]: [title] }),
      ...(names.length > 0 && { [ZibFieldKeys.ALIASES]: names }),
    });
    for (const tag of tags) {
      await document.addTypeParent(await asyncGetOrCreateZibWithKey([tag], undefined, knowledgeBaseId));
    }
    ids.push(document._id);
  }
  return ids;
}

export interface FileLine extends CopiedLine {
  /** Of its note, where a link names it already. */
  id?: string;
}

export interface FileLines {
  documentId: string;
  lines: CopiedLine[];
}

/**
 * The notes of all files in one piece, and then what some of them are besides their text: one file at a time, most of the
 * time would go by between the files.
 */
export async function writeFileLines(writer: ImportWriter, files: readonly FileLines[]): Promise<void> {
  const { knowledgeBaseId } = writer;
  const notes: ZibDocument[] = [];
  const kinds: { id: string; kind: LineKind }[] = [];
  const add = async (parent: string, siblings: readonly FileLine[], lastKey?: string) => {
    const orderKeys = keysAfter(lastKey, siblings.length);
    for (const [i, { id: _id = generateId(), key, value, kind, children }] of siblings.entries()) {
      notes.push({
        ...makeNewZibDocument(knowledgeBaseId),
        _id,
        [ZibFieldKeys.KEY]: await settleText(key, { knowledgeBaseId }),
        ...(value && { [ZibFieldKeys.VALUE]: await settleText(value, { knowledgeBaseId }) }),
        [ZibFieldKeys.PARENT]: parent,
        [ZibFieldKeys.PARENT_FRACTIONAL_INDEX]: orderKeys[i],
      });
      if (kind) kinds.push({ id: _id, kind });
      const urls = webImagesIn({ key, value });
      if (urls.length > 0) (writer.result.webImages ??= []).push({ zibId: _id, urls });
      await add(_id, children);
    }
    return orderKeys.at(-1) ?? lastKey;
  };
  const collection = getZibCollection(knowledgeBaseId);
  // The page of a day may have lines already, also from another of these files.
  const lastKeys = new Map<string, string | undefined>();
  const withFootnotes = new Set<string>();
  for (const { documentId, lines } of files) {
    if (!lastKeys.has(documentId)) {
      const before = await (await collection.findOneAsync(documentId))?.getChildrenWithFractionalIndicesAsync();
      lastKeys.set(documentId, before?.at(-1)?.f);
    }
    const numBefore = kinds.length;
    lastKeys.set(documentId, await add(documentId, lines, lastKeys.get(documentId)));
    if (kinds.slice(numBefore).some(({ kind }) => kind.footnotes)) withFootnotes.add(documentId);
  }
  await writer.add({ notes });
  for (const { id, kind } of kinds) await applyLineKind((await collection.findOneAsync(id))!, kind);
  for (const id of withFootnotes) await moveFootnotesUnderFootnotesZib((await collection.findOneAsync(id))!);
}

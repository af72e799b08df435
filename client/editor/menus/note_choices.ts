import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { incrementRecencyFrequency } from "#client/search/search_cache.ts";
import type { SearchHit, ZibHit } from "#client/search/search_hits.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { CommandLookup, findZib } from "../commands/command_lookup.ts";
import { remapElements } from "../line/zib_text_cache.ts";
import type { CaretMenuOptions } from "./caret_menus.ts";
import type { DayHit } from "./days.ts";

export type NoteChoice = (options: CaretMenuOptions, hit: SearchHit, typedSince: () => string) => Promise<void>;

/** Puts a reference in place of what was typed. Writing goes on at once, also while a new note is being made. */
export const insertReference: NoteChoice = async (options, hit, typedSince) => {
  void recordUsage("createReference");
  const { outline } = options;
  const { node } = outline.focus;
  const isNew = hit.type !== "zib";
  const reference = isNew ? { _id: generateId() } : { _id: hit.zibId, aliasId: hit.aliasId };
  replaceLookup(options, reference, typedSince());
  if (!isNew) noteChosen(hit);
  else if (node) await makeReferencedNote(reference._id, hit.text, node.zibId, () => outline.texts.flush(node.zibId));
};

/** The page of a day. It is made when the first reference to it is. */
export async function insertDay(options: CaretMenuOptions, { date }: DayHit, typedSince: () => string): Promise<void> {
  const day = await getOrCreateDailyDocument(date);
  if (day) replaceLookup(options, { _id: day._id }, typedSince());
  else options.lookup.cancel();
}

export const addTag: NoteChoice = async ({ lookup, outline }, hit, typedSince) => {
  const line = new CommandLookup(outline);
  await lookup.take(typedSince());
  const aliasId = hit.type === "zib" ? hit.aliasId : undefined;
  await line.write("addTag", async ([zib]) => zib?.addTypeParent(await findOrCreate(hit), false, aliasId));
};

/** Shows the note in a portal behind the line, or before an empty one, in which the user goes on. */
export const insertPortal: NoteChoice = async ({ lookup, outline }, hit, typedSince) => {
  const line = new CommandLookup(outline);
  const [node] = line.nodes;
  const taken = lookup.take(typedSince());
  // The user types on while the rest is written.
  const offset = outline.edits.isEmpty(node) ? 0 : 1;
  await taken;
  await line.write("insertPortal", async ([zib]) => {
    const root = findZib(node.portalId);
    const options = { forceAddPortal: true };
    await root?.makeVisibleInDocumentOrCreatePortal(zib?._id, await findOrCreate(hit), offset, options);
  });
};

function replaceLookup(
  { lookup, outline }: CaretMenuOptions,
  reference: { _id: string; aliasId?: string },
  typedSince: string,
): void {
  lookup.insertReference(reference);
  if (typedSince) outline.focus.editor?.commands.insertText(typedSince);
}

/** The note and the text that refers to it are one step for undo. */
async function makeReferencedNote(
  _id: string,
  title: string,
  referringId: string,
  flushText: () => Promise<void>,
): Promise<void> {
  await writeGuarantee("makeReferencedNote", async () => {
    await flushText();
    // It may have been made so shortly before that searches don't know it yet.
    const existing = await findZibWithKey([title], undefined);
    if (!existing) await createZib(CURRENT_KNOWLEDGE_BASE, { _id, key: [title] }, WITH_NEW_ID);
    else
      await remapElements(referringId, (element) =>
        element.i === RichTextElementKind.ZIB && element._id === _id ? { ...element, _id: existing._id } : element,
      );
  });
}

async function findOrCreate(hit: SearchHit): Promise<ZibObject | undefined> {
  if (hit.type !== "zib") return asyncGetOrCreateZibWithKey([hit.text], undefined);
  noteChosen(hit);
  return findZib(hit.zibId);
}

/** It is found earlier from now on. */
function noteChosen({ zibId }: ZibHit): void {
  void incrementRecencyFrequency(zibId, CURRENT_KNOWLEDGE_BASE);
}

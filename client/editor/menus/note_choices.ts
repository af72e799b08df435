import { createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { CommandLookup, findZib } from "../commands/command_lookup.ts";
import type { CaretMenuOptions } from "./caret_menus.ts";

/** Puts a reference in place of what was typed. Writing goes on at once, also while a new note is being made. */
export async function insertReference({ lookup, outline }: CaretMenuOptions, hit: SearchHit): Promise<void> {
  void recordUsage("createReference");
  const { node } = outline.focus;
  const note = noteOf(hit);
  lookup.insertReference({ _id: note.zibId, aliasId: note.aliasId });
  // The note and the reference to it are one step for undo.
  if (note.create && node) {
    await writeGuarantee("createReferencedNote", () => Promise.all([note.create!(), outline.texts.flush(node.zibId)]));
  }
}

export async function addTag({ lookup, outline }: CaretMenuOptions, hit: SearchHit): Promise<void> {
  const line = new CommandLookup(outline);
  const note = noteOf(hit);
  await lookup.take();
  await line.write("addTag", async ([zib]) => zib?.addTypeParent(await findOrCreate(note), false, note.aliasId));
}

/** Shows the note in a portal behind the line, or before an empty one, in which the user goes on. */
export async function insertPortal({ lookup, outline }: CaretMenuOptions, hit: SearchHit): Promise<void> {
  const line = new CommandLookup(outline);
  const note = noteOf(hit);
  await lookup.take();
  const [node] = line.nodes;
  const offset = outline.edits.isEmpty(node) ? 0 : 1;
  await line.write("insertPortal", async ([zib]) => {
    const root = findZib(node.portalId);
    await root?.makeVisibleInDocumentOrCreatePortal(zib?._id, await findOrCreate(note), offset, {
      forceAddPortal: true,
    });
  });
}

interface ChosenNote {
  zibId: string;
  aliasId?: string;
  /** For a note that is not there yet. */
  create?(): Promise<ZibObject>;
}

function noteOf(hit: SearchHit): ChosenNote {
  if (hit.type === "zib") return hit;
  const zibId = generateId();
  return { zibId, create: () => createZib(CURRENT_KNOWLEDGE_BASE, { _id: zibId, key: [hit.text] }, WITH_NEW_ID) };
}

async function findOrCreate({ zibId, create }: ChosenNote): Promise<ZibObject | undefined> {
  return create ? create() : findZib(zibId);
}

/*
 * Builds small trees of Zibs for tests from indented text. `openOutline` makes a collection in
 * memory under a fresh id, lets `writeOutline` insert one Zib per line, and hands back a lookup by
 * id.
 */
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { keyAfter } from "../order_keys.ts";
import { getZibCollection, makeNewZibDocument } from "./zib_collection.ts";
import type { ZibObject } from "./zib_object.ts";
import { createZibCollectionInMemory } from "./zibs_in_memory.ts";

type Fields = Record<string, Partial<ZibDocument>>;

/** For tests: an outline is written as ids by indentation, and `fields` adds to single Zibs. */
export async function writeOutline(knowledgeBaseId: string, outline: string, fields: Fields = {}): Promise<void> {
  const path: { id: string; indent: number }[] = [];
  let orderKey: string | undefined;
  for (const line of outline.split("\n").filter((text) => text.trim())) {
    const id = line.trim();
    const indent = line.search(/\S/);
    // `path` holds the open ancestors of this line. After `top` at indent 0 and `a` at 2, a `b` at
    // 2 pops `a`, which leaves `top` as its parent.
    while (path.length > 0 && path.at(-1)!.indent >= indent) path.pop();
    // One run of keys serves the whole outline, so siblings stand in the order of their lines.
    orderKey = keyAfter(orderKey);
    await getZibCollection(knowledgeBaseId).insert({
      ...makeNewZibDocument(knowledgeBaseId),
      _id: id,
      [ZibFieldKeys.KEY]: [id],
      [ZibFieldKeys.PARENT]: path.at(-1)?.id ?? null,
      [ZibFieldKeys.PARENT_FRACTIONAL_INDEX]: orderKey,
      ...fields[id],
    });
    path.push({ id, indent });
  }
}

/** For tests: an outline in memory. Answers a function from id to Zib. */
export async function openOutline(outline: string, fields?: Fields) {
  const knowledgeBaseId = `a/${generateId()}`;
  createZibCollectionInMemory(knowledgeBaseId);
  await writeOutline(knowledgeBaseId, outline, fields);
  return (id: string) => getZibCollection(knowledgeBaseId).findOne(id)!;
}

export const idsOf = (zibs: readonly ZibObject[] | undefined) => zibs?.map((zib) => zib._id);

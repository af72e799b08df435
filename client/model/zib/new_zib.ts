import { ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { InsertOptions } from "#client/storage/documents/document_collection.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { derivedId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { storageRole } from "#client/storage/needs.ts";
import { fractionalPositionsForInsert } from "../order_keys.ts";
import { getZibCollection } from "./zib_lookup.ts";
import type { ZibObject } from "./zib_object.ts";

/** Records below 5 keep their powerups in an older form, which upgrades and imports convert. */
export const RECORD_VERSION = 5;
export const isOfOlderVersion = ({ v = 0 }: Pick<ZibDocument, "v">): boolean => v < RECORD_VERSION;

export function makeNewZibDocument(owner: string): Omit<ZibDocument, "_id"> {
  return {
    owner,
    v: RECORD_VERSION,
    [ZibFieldKeys.KEY]: [],
    [ZibFieldKeys.TYPE]: ZibType.DEFAULT_TYPE,
    [ZibFieldKeys.PARENT]: null,
    [ZibFieldKeys.CREATED_AT]: currentTimeMs(),
  };
}

/** For an `_id` that was made just now, so that the database need not be asked whether it is taken. */
export const WITH_NEW_ID: InsertOptions<ZibObject> = { dontCheckForExistingIds: true };

/**
 * For a Zib of which there is to be one only: windows that make it at the same moment make the same one. Nothing when another
 * Zib has the id, since it has left its place, or had it: that one would be gone from the trash.
 */
export async function idForOnly(owner: string, what: string): Promise<{ _id?: string }> {
  const _id = await derivedId(what);
  const collection = getZibCollection(owner);
  return (await collection.findOneAsync(_id)) || (await collection.wasRemoved(_id)) ? {} : { _id };
}

/** A new Zib at the top level. `fields` spares a first `update`. */
export function createZib(
  knowledgeBaseId = currentKnowledgeBaseId(),
  fields?: Partial<ZibDocument>,
  options?: InsertOptions<ZibObject>,
): Promise<ZibObject> {
  return getZibCollection(knowledgeBaseId).insert({ ...makeNewZibDocument(knowledgeBaseId), ...fields }, options);
}

/** A new Zib that stands below the parent from its first moment: at the end, or before the child at `position`. */
export async function createChildZib(
  parent: ZibObject,
  fields?: Partial<ZibDocument>,
  position = Number.POSITIVE_INFINITY,
  options?: InsertOptions<ZibObject>,
): Promise<ZibObject> {
  const { PARENT, PARENT_FRACTIONAL_INDEX } = ZibFieldKeys;
  const collection = getZibCollection(parent.owner);
  return writeGuarantee(`createChildZib.${parent._id}`, async () => {
    const siblings = await parent.getChildrenWithFractionalIndicesAsync();
    const keys = fractionalPositionsForInsert("", siblings, position);
    const [, ownKey] = keys.pop()!;
    const place = { [PARENT]: parent._id, [PARENT_FRACTIONAL_INDEX]: ownKey };
    const created = createZib(parent.owner, { ...fields, ...place }, options);
    await Promise.all(keys.map(([id, key]) => collection.update(id, { $set: { [PARENT_FRACTIONAL_INDEX]: key } })));
    await rescueFromRemoved(parent, [await created]);
    return created;
  });
}

/** Whether the heavy worker finds the place, the same in all windows, of what has come below a removed Zib. */
export function isSettledByWorker(knowledgeBaseId: string): boolean {
  return getZibCollection(knowledgeBaseId).hasDatabaseStore && !storageRole().ownsLocalStore;
}

/** After a write that named the parent: it may have been removed since it was looked at. */
export async function rescueFromRemoved(parent: ZibObject, children: readonly ZibObject[]): Promise<void> {
  if (parent.refind({ reactive: false }) || isSettledByWorker(parent.owner)) return;
  const lost = children.filter((child) => child.parent === parent._id);
  await Promise.all(lost.map((child) => child.update({ [ZibFieldKeys.PARENT]: null })));
}

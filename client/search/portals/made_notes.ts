import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sha256Hex } from "#client/runtime/values/sha256.ts";

/**
 * Notes that search portals make and take away by themselves: groups of results, the first row of an empty table. What a run
 * writes follows from what the user has written: undo must not stop at it.
 */
export const OF_A_RUN = { dontAddToUndoRedo: true, isComputed: true };

/** Two windows that make a note for the same purpose make one and the same. */
export async function makeOnce(
  parent: ZibObject,
  purpose: string,
  fields: Partial<ZibDocument>,
  position?: number,
): Promise<ZibObject> {
  const _id = await idFor(`${parent._id} ${purpose}`);
  const known = await getZibCollection(parent.owner).findOneAsync(_id);
  return known ?? createChildZib(parent, { ...fields, _id }, position, OF_A_RUN);
}

/** For what people write in: a note that they have deleted stays in the trash as it is, and the next one is another. */
export async function unusedPurpose(parent: ZibObject, purpose: string): Promise<string> {
  const collection = getZibCollection(parent.owner);
  for (let count = 1; ; count++) {
    const next = count > 1 ? `${purpose}, ${count}` : purpose;
    const _id = await idFor(`${parent._id} ${next}`);
    if ((await collection.findOneAsync(_id)) || !(await collection.wasRemoved(_id))) return next;
  }
}

/** Unless somebody has written below it: those lines would be lost with it. */
export async function removeMade(zib: ZibObject): Promise<void> {
  if ((await zib.childrenZibAsync()).length > 0) return;
  const collection = getZibCollection(zib.owner);
  await collection.update(zib._id, { $set: { [ZibFieldKeys.DELETION_REASON]: RemoveReason.TEMP } }, OF_A_RUN);
  await collection.remove(zib._id, OF_A_RUN);
}

const LETTERS_AND_DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

async function idFor(text: string): Promise<string> {
  const base = BigInt(LETTERS_AND_DIGITS.length);
  let rest = BigInt(`0x${await sha256Hex(text)}`);
  let id = "";
  for (; id.length < 17; rest /= base) id += LETTERS_AND_DIGITS[Number(rest % base)];
  return id;
}

import { createRichTextWithSingleReferenceFromId } from "../rich_text/elements.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

export type ZibList = readonly (ZibObject | null | undefined)[];

/**
 * For slots that list Zibs: each stands there once, and the same list is not written again. An emptied list clears the
 * slot, unless `keepEmpty`. Answers the list as it was given.
 */
export async function setZibsInSlot(
  zib: ZibObject,
  code: string,
  slotCode: string,
  next: ZibList | ((current: ZibObject[]) => ZibList),
  keepEmpty = false,
): Promise<ZibList> {
  const storedIds = [...new Set(zib.getPowerupPropertyReferencedZibIds(code, slotCode))];
  const current = await getZibCollection(zib.owner).findManyAsync(storedIds);
  const list = typeof next === "function" ? next(current) : next;
  const ids = [...new Set(list.flatMap((each) => each?._id ?? []))];
  if (ids.length === current.length && ids.every((id, i) => id === current[i]!._id)) return list;
  const references = ids.flatMap(createRichTextWithSingleReferenceFromId);
  await zib.setPowerupProperty(code, slotCode, ids.length > 0 || keepEmpty ? references : undefined);
  return list;
}

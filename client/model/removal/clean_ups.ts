import type { ZibObject } from "../zib/zib_object.ts";

/**
 * `numberIds` are of all that goes. When thousands do, plain lines that nobody has read are missing among the Zibs: what tells
 * a clean-up that it is concerned has to stand in `concernsOthers` of `leaving_zibs.ts`.
 */
type CleanUp = (removed: readonly ZibObject[], numberIds: readonly number[]) => Promise<void>;
const cleanUps = new Set<CleanUp>();

/** What features keep about Zibs elsewhere, such as cards, goes with them, in the same write and just before. */
export function beforeZibsAreRemoved(cleanUp: CleanUp): () => void {
  cleanUps.add(cleanUp);
  return () => cleanUps.delete(cleanUp);
}

export const cleanUpBeforeRemoval: CleanUp = async (removed, numberIds) => {
  for (const cleanUp of cleanUps) await cleanUp(removed, numberIds);
};

import type { ZibObject } from "../zib/zib_object.ts";

type CleanUp = (removed: readonly ZibObject[]) => Promise<void>;
const cleanUps = new Set<CleanUp>();

/** What features keep about Zibs elsewhere, such as cards, goes with them, in the same write and just before. */
export function beforeZibsAreRemoved(cleanUp: CleanUp): () => void {
  cleanUps.add(cleanUp);
  return () => cleanUps.delete(cleanUp);
}

export const cleanUpBeforeRemoval = async (removed: readonly ZibObject[]): Promise<void> => {
  for (const cleanUp of cleanUps) await cleanUp(removed);
};

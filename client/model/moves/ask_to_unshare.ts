import { removalDialogs } from "../needs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** For notes that were open before they were moved: others would go on reading what has come below something private. */
export async function askToUnshare(moved: readonly ZibObject[]): Promise<void> {
  const hidden = moved.filter((zib) => zib.getHasAncestorWithPrivatePowerup());
  const unshare = hidden.length > 0 && (await removalDialogs().unsharingQuestion?.(hidden));
  if (unshare) await unshare();
}

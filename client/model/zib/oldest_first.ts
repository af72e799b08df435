import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ZibObject } from "./zib_object.ts";

/**
 * Windows and devices can each make a Zib of which there is to be one. Whoever notices merges the others into the oldest, so
 * that all keep the same one.
 */
export function oldestFirst(zibs: readonly ZibObject[]): ZibObject[] {
  return zibs.toSorted((a, b) => timeOf(a) - timeOf(b) || (a._id < b._id ? -1 : 1));
}

const timeOf = (zib: ZibObject) => Number(zib[ZibFieldKeys.CREATED_AT]) || 0;

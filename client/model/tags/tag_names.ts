import type { ZibObject } from "../zib/zib_object.ts";

/** From memory, as the user wrote the names. */
export function isNotTaggedWithAnyName(zib: ZibObject, names: readonly string[]): boolean {
  return !zib.typeParentZib().some((tag) => names.includes(tag.getKeyAsString().trim()));
}

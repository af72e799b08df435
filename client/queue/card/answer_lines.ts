import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** The lines below a note that its card asks for. One that nobody has written yet is no answer. */
export function answerLinesAmong(children: readonly ZibObject[]): ZibObject[] {
  const items = children.filter((child) => child.getIsCardItem());
  const written = items.filter((item) => !item.isEmpty());
  return written.length > 0 ? written : items;
}

import { listMarkerText } from "#client/model/rich_text/list_markers.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Numbers of list items, by their ids. A line that is none, and a divider, begin a new list. */
export function listPositions(zibs: readonly ZibObject[]): Map<string, number> {
  const positions = new Map<string, number>();
  let position = 0;
  for (const zib of zibs) {
    position = zib.isNumbered() ? position + 1 : 0;
    if (position > 0) positions.set(zib._id, position);
  }
  return positions;
}

export function listItemLabel(zib: ZibObject, position: number | undefined, depth = listDepth(zib)): string {
  return listMarkerText(position, depth);
}

/** 1 for the items of a list that is in no other one. Reactive. */
export function listDepth(zib: ZibObject): number {
  if (!zib.getIsListItem()) return 0;
  const parent = zib.parentZib();
  return 1 + (parent ? listDepth(parent) : 0);
}

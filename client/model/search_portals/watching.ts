import type { ZibObject } from "../zib/zib_object.ts";

/** Only search portals that somebody looks at follow the changes of notes. */
const viewCounts = new Map<string, number>();

const keyOf = ({ owner, _id }: ZibObject) => `${owner}.${_id}`;

/** A view calls it when it begins to show the results. The first one starts the query. */
export function watchSearchPortalQuery(portal: ZibObject): void {
  const before = viewCounts.get(keyOf(portal)) ?? 0;
  viewCounts.set(keyOf(portal), before + 1);
  if (before === 0) void portal.runSearchPortalQuery();
}

export function unwatchSearchPortalQuery(portal: ZibObject): void {
  const left = (viewCounts.get(keyOf(portal)) ?? 0) - 1;
  if (left > 0) viewCounts.set(keyOf(portal), left);
  else viewCounts.delete(keyOf(portal));
}

export const isSearchPortalQueryWatched = (portal: ZibObject): boolean => viewCounts.has(keyOf(portal));

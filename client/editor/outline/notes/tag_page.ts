import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** The table that the page of a tag shows in place of its columns and rows: the one in which the tag itself stands. */
export function tableOnPageOf(zib: ZibObject | undefined): ZibObject | undefined {
  return zib?.isTagStoredInTable() ? zib.parentZib() : undefined;
}

/** What somebody has written on the page besides. */
export function isWrittenBesideTable(child: ZibObject, tagId: string): boolean {
  return !child.getIsSlot() && !child.typeParentIds().includes(tagId);
}

/** Brings into memory what the page shows. The table reads its rows itself. Nothing for the page of any other note. */
export async function loadTagPage(zib: ZibObject): Promise<ZibObject[] | undefined> {
  if (!(await zib.parentZibAsync())?.isTableView() || !zib.isTagStoredInTable()) return undefined;
  const written = (await zib.childrenZibAsync()).filter((child) => isWrittenBesideTable(child, zib._id));
  const below = written.map((child) => child.portalContext(zib._id).getOpenDescendantsSortedAsync());
  return [...written, ...(await Promise.all(below)).flat()];
}

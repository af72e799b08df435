import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { AS_PORTAL } from "../notes/zib_creation.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";

/** A portal behind the line of a Zib, with an empty line in it to write in. Answers the portal. */
export async function insertPortalAfterFocus(
  outline: HierarchyEditorTreeController,
  zib: ZibObject,
  portalId: string,
): Promise<ZibObject | undefined> {
  return outline.writes.add("insertPortalAfterFocus", async () => {
    const parent = await zib.parentZibAsync();
    if (!parent) return undefined;
    const position = zib.portalContext(portalId).positionAmongstSiblings() ?? 0;
    const portal = await createChildZib(parent, AS_PORTAL, position + 1);
    if (zib.getIsCardItem()) await portal.setIsCardItem(true);
    const line = await createZib(zib.owner);
    await line.addToPortal(portal._id);
    outline.focus.focusOnZib(portal._id, line._id, 0);
    return portal;
  });
}

/** The lines leave their parent: a portal in their place is where they are seen from now on. */
export async function wrapInPortal(
  outline: HierarchyEditorTreeController,
  zibs: readonly ZibObject[],
  portalId: string,
): Promise<void> {
  const [first] = zibs;
  const parent = await first?.parentZibAsync();
  if (!first || !parent) return;
  const node = outline.getNodeForZibAndPortal(first._id, portalId);
  await outline.writes.add("wrapInPortal", async () => {
    const portal = await createChildZib(parent, AS_PORTAL, first.positionAmongSiblings());
    // Items of a portal have their home elsewhere, where the user would not see the new one.
    if (node?.parentNode?.nodeType === EditorNodeType.PORTAL)
      await portal.addToPortal(portalId, { position: node.nodePositionAmongstSiblings, placeAmongItems: true });
    const ids = zibs.map((zib) => zib._id);
    await portal.moveZibs(ids, null, 0, { previousPortalId: portalId, removeFromPreviousPortal: true });
    for (const [position, zib] of zibs.entries())
      await zib.addToPortal(portal._id, { position, placeAmongItems: true });
    outline.focus.focusOnZib(portal._id, first._id);
  });
}

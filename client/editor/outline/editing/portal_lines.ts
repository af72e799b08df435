import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { AS_PORTAL } from "../notes/zib_creation.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";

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

/**
 * Lets `make` put a Zib below a line, or in place of an empty one, which then stands behind it to write on. Below the title it
 * comes first. To be used in a write.
 */
export async function makeBelowLine(
  zib: ZibObject,
  line: EditorTreeNode,
  make: (parent: ZibObject, position: number) => Promise<ZibObject>,
): Promise<ZibObject> {
  const parent = line.parentNode && (await zib.parentZibAsync());
  const isBlank = zib.getKeyAsString().trim() === "" && zib.numChildren() === 0;
  const offset = isBlank ? 0 : 1;
  const made = await (parent ? make(parent, (zib.positionAmongSiblings() ?? 0) + offset) : make(zib, 0));
  await showBeside(made, line, offset);
  return made;
}

/** Items of a portal have their home elsewhere, where the user would not see a new one. To be used in a write. */
export async function showBeside(made: ZibObject, line: EditorTreeNode, offset = 1): Promise<void> {
  const { parentNode, portalId, zibId } = line;
  if (parentNode?.nodeType === EditorNodeType.PORTAL && made.parent !== zibId) {
    const portal = await getZibCollection(made.owner).findOneAsync(portalId);
    const items = (await portal?.directlyIncludedZibSortedAsync()) ?? [];
    const index = Math.max(
      0,
      items.findIndex(({ _id }) => _id === zibId),
    );
    await made.addToPortal(portalId, { position: index + offset, placeAmongItems: true });
  } else if (!made.portalContext(portalId).filteredIsVisibleInPortal()) await made.addToPortal(portalId);
}

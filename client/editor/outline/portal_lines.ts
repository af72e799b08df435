import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";

const { PORTAL_TYPE, TYPE } = ZibFieldKeys;
const asPortal = { [TYPE]: ZibType.PORTAL, [PORTAL_TYPE]: PortalType.PORTAL };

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
    const portal = await createChildZib(parent, asPortal, position + 1);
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
  await outline.writes.add("wrapInPortal", async () => {
    const portal = await createChildZib(parent, asPortal, first.positionAmongSiblings());
    const ids = zibs.map((zib) => zib._id);
    await portal.moveZibs(ids, null, 0, { previousPortalId: portalId, removeFromPreviousPortal: true });
    for (const [position, zib] of zibs.entries())
      await zib.addToPortal(portal._id, { position, placeAmongItems: true });
    outline.focus.focusOnZib(portal._id, first._id);
  });
}

/** Takes the selected lines out of the portal that shows them, and the portal away when nothing is left in it. */
export async function removeSelectionFromPortal(
  outline: HierarchyEditorTreeController,
  portal: ZibObject,
): Promise<void> {
  const { focus, writes } = outline;
  const selected = focus.selectedNodes.filter((node) => node.portalId === portal._id);
  if (selected.length === 0) return;
  const above = focus.nextLine(selected[0], -1);
  if (above) focus.focusOn(above);
  await writes.add("removeSelectionFromPortal", async () => {
    const ids = selected.map((node) => node.zibId);
    await portal.removeZibsFromPortal(ids, true);
    if (portal.directlyIncludedZibIds().length === 0) await portal.remove(RemoveReason.EMPTY_PORTAL);
  });
}

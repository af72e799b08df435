import { powerupOptionsByCode } from "#client/model/powerups/registry.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { PortalHiddenState, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

/** The children that a portal leaves out. What is counted and what is listed must be the same. */
export function hiddenChildrenIn(view: PortalView): ZibObject[] {
  if (!isInPortal(view) || view.type === ZibType.PORTAL) return [];
  const visible = new Set(view.visibleChildrenZib().map(({ _id }) => _id));
  return view.childrenZibLazy().filter((child) => !visible.has(child._id) && isLine(child));
}

/** A document shows all children of an open line. */
export function isInPortal(view: PortalView): boolean {
  return view.getPortal()?.type === ZibType.PORTAL;
}

/** Shows one note from below the line, with the way to it; in a portal nothing beside that. To be called in a write. */
export async function showDescendant(view: PortalView, zibId: string): Promise<void> {
  const path = (await (await getZibCollection(view.owner).findOneAsync(zibId))?.getAncestorsAsync()) ?? [];
  const start = path.findIndex(({ _id }) => _id === view._id);
  if (start < 0) return;
  const views = path.slice(start).map((zib) => zib.portalContext(view.portalId));
  for (const [index, child] of views.slice(1).entries()) {
    const parent = views[index];
    await parent.childrenZibAsync();
    if (!isInPortal(view)) {
      await parent.setIsCollapsed(false);
      continue;
    }
    const shown = parent.visibleChildrenZib().map((zib) => zib.portalContext(view.portalId));
    if (shown.some(({ _id }) => _id === child._id)) continue;
    // Beside a child that is included by name, only such ones are shown.
    const areAllShown = shown.length > 0 && !shown.some(isIncludedByName);
    await child.setHiddenExplicitlyIncludedState(
      areAllShown ? PortalHiddenState.NONE : PortalHiddenState.EXPLICITLY_INCLUDED,
    );
    await parent.setIsCollapsed(false);
  }
}

function isIncludedByName(view: PortalView): boolean {
  return view.getHiddenExplicitlyIncludedState() === PortalHiddenState.EXPLICITLY_INCLUDED;
}

/** Shows all of them. To be called in a write. */
export async function showAllChildren(view: PortalView): Promise<void> {
  await view.setIsCollapsed(false);
  for (const child of await view.childrenZibAsync()) {
    if (!isLine(child)) continue;
    const inPortal = child.portalContext(view.portalId);
    await inPortal.setHiddenExplicitlyIncludedState(PortalHiddenState.NONE);
    if (!inPortal.hasAncestorIncludedInPortal()) await inPortal.setDirectlyIncludedFractionalIndex("a0");
  }
}

export async function showAllDescendants(view: PortalView): Promise<void> {
  await showAllChildren(view);
  for (const child of await view.childrenZibAsync()) {
    if (isLine(child) && child.hasChildren()) await showAllDescendants(child.portalContext(view.portalId));
  }
}

/** Puts what the line stands in above it. The other lines there stay hidden. To be called in a write. */
export async function showParent(view: PortalView): Promise<void> {
  const parent = await view.parentZibAsync();
  const portal = view.getPortal();
  if (!parent || !portal) return;
  const items = await portal.directlyIncludedZibAsync();
  const isComplete = (await parent.childrenZibAsync()).filter(isLine).length === items.length;
  await parent.addToPortal(portal._id);
  await parent.portalContext(portal._id).setIsCollapsed(false);
  if (isComplete) return;
  for (const line of new Set([...items, view.zib])) {
    await line.portalContext(portal._id).setHiddenExplicitlyIncludedState(PortalHiddenState.EXPLICITLY_INCLUDED);
  }
}

/** Properties of powerups and the like are shown as lines nowhere, and events of the calendar have their place there. */
export function isLine(child: ZibObject): boolean {
  if (child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]) return false;
  return !child.getAppliedPowerupCodes().some((code) => powerupOptionsByCode.get(code)?.dontShowInHiddenChildrenLists);
}

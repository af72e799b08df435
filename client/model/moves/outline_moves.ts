import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalHiddenState, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { shownChildren } from "../portals/portal_context.ts";
import { placeAmongItems } from "../portals/portal_writing.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { inSiblingOrder } from "./outline_levels.ts";
import { canMoveTo } from "./tree_moves.ts";

export interface MoveOptions {
  /** The portal or document that the lines come from, if it is another one. */
  previousPortalId?: string;
  removeFromPreviousPortal?: boolean;
  /** Keep the order of the ids. Else the lines keep the order in which they stood. */
  forceNewOrder?: boolean;
  /** Leave the new parent closed if it is. */
  dontUncollapse?: boolean;
  /** Among the answers of a card the lines become answers, elsewhere they cease to be some. */
  matchNewParentCardItemState?: boolean;
}

/**
 * Moving lines where somebody looks on. Called on the root of the outline, the portal or document. What was to be seen
 * there before can be seen afterwards.
 */
export interface OutlineMoves {
  /**
   * Puts the lines below the new parent, before the child that stands at `position` now, whether or not that one moves
   * too. A plain portal as the new parent takes them in as items. Answers the position of each, nothing when refused.
   */
  moveZibs(
    zibIds: readonly string[],
    newParent: ZibObject | null | undefined,
    position?: number,
    options?: MoveOptions,
  ): Promise<Map<string, number>>;
  /** Past that many visible siblings, down or (negative) up. */
  shiftZibsRelative(zibIds: readonly string[], distance: number): Promise<Map<string, number>>;
  /** Behind their parent. With `followingGoAlong`, the siblings behind them become children of the last one. */
  outdentZib(zibIds: readonly string[], options?: { followingGoAlong?: boolean }): Promise<Map<string, number>>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends OutlineMoves {}
}

const { PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, PORTAL_TYPE } = ZibFieldKeys;
const { Document, MultiLineCard } = BuiltInPowerupCode;
const { EXPLICITLY_INCLUDED, HIDDEN, NONE, ROOT_INCLUDED_IN_FLAT_LIST } = PortalHiddenState;

defineZibMethods<OutlineMoves>(
  { write: ["moveZibs", "shiftZibsRelative", "outdentZib"] },
  {
    async moveZibs(zibIds, newParent, position = 0, options = {}) {
      const found = await getZibCollection(this.owner).findManyAsync([...zibIds]);
      const [first, ...others] = options.forceNewOrder ? found : inSiblingOrder(found);
      if (!first) return new Map();
      const moved = [first, ...others];
      // Only in its own outline does a portal take lines in. Anywhere else it would be their parent, which is refused.
      const isIntoPortal =
        newParent?._id === this._id && this.type === ZibType.PORTAL && this[PORTAL_TYPE] !== PortalType.SEARCH_PORTAL;
      if (!isIntoPortal && !(await canMoveTo(newParent, moved))) return new Map();

      const previous = options.previousPortalId === this._id ? undefined : options.previousPortalId;
      const seen = previous ? await seenIn(previous, moved) : [];
      const oldParent = await first.parentZibAsync();
      const oldParentShowedChosen = !!oldParent && showsChosenChildren(oldParent, this);
      const newParentShowsChosen = !!newParent && showsChosenChildren(newParent, this);
      const areAnswers = !!options.matchNewParentCardItemState && (await holdsOtherAnswers(newParent, moved));

      if (isIntoPortal) await placeAmongItems(newParent, moved, { position, placeAmongItems: true });
      else {
        await first.setParent(newParent, position, { extraFollowingSiblings: others });
        if (newParent) await showBelow(newParent, moved, this, newParentShowsChosen);
      }
      if (previous) await showAsSeen(seen, moved, this);
      if (previous && options.removeFromPreviousPortal) await removeFrom(previous, moved);

      const wasEmptied = oldParentShowedChosen && !showsChosenChildren(oldParent, this);
      if (wasEmptied && oldParent._id !== newParent?._id) {
        await oldParent.portalContext(this._id).setIsCollapsed(true);
      }
      const newParentView = newParent?.portalContext(this._id);
      if (newParentView?.getIsCollapsed() && !options.dontUncollapse) await newParentView.setIsCollapsed(false);
      if (newParent && newParent._id !== oldParent?._id) await closeDocumentsInFolder(newParent, moved);
      if (options.matchNewParentCardItemState) {
        for (const zib of moved) await zib.setIsCardItem(areAnswers, { dontAllowMoveZib: true });
      }
      return new Map(moved.map((zib, i) => [zib._id, position + i]));
    },

    async shiftZibsRelative(zibIds, distance) {
      const moved = inSiblingOrder(await getZibCollection(this.owner).findManyAsync([...zibIds]));
      const view = moved[0]?.portalContext(this._id);
      if (!view || distance === 0) return new Map();
      if (this.type === ZibType.PORTAL) await this.directlyIncludedZibSortedAsync();
      if (this.type === ZibType.PORTAL && !view.hasAncestorIncludedInPortal()) {
        const position = positionPast(view.visibleSiblingZib(), moved, distance, () => true);
        if (position === undefined) return new Map();
        await placeAmongItems(this, moved, { position, placeAmongItems: true, allowMakeRoot: true });
        return new Map(moved.map((zib, i) => [zib._id, position + i]));
      }
      const parent = (await view.parentZibAsync())?.portalContext(this._id);
      const isShown = (child: ZibObject) => !!parent && shownChildren(parent, [child]).length > 0;
      const position = positionPast((await parent?.childrenZibAsync()) ?? [], moved, distance, isShown);
      return position === undefined ? new Map() : this.moveZibs(zibIds, parent?.zib, position);
    },

    async outdentZib(zibIds, { followingGoAlong } = {}) {
      const moved = inSiblingOrder(await getZibCollection(this.owner).findManyAsync([...zibIds]));
      const parent = await moved[0]?.parentZibAsync();
      if (!parent || !this.canOutdentZib(zibIds)) return new Map();
      const last = moved.at(-1)!;
      const siblings = await parent.portalContext(this._id).visibleChildrenZibAsync();
      const following = siblings.slice(siblings.indexOf(last) + 1);
      const rowTag = parent.portalContext(this._id).isRowInTableOrFlatList()
        ? await this.getTagForSearchPortalAsync()
        : undefined;
      const target = rowTag ?? (await parent.parentZibAsync());
      const position = rowTag ? Number.POSITIVE_INFINITY : (parent.positionAmongSiblings() ?? -1) + 1;
      const result = await this.moveZibs(zibIds, target, position);
      if (rowTag && result.size > 0) await makeRows(this, moved, parent, rowTag);
      if (followingGoAlong && last.type !== ZibType.PORTAL && result.size > 0) {
        await this.moveZibs(idsOf(following), last, 0);
      }
      return result;
    },
  },
);

/** What leaves a row of a list becomes a row behind it. Rows are the instances of the list's tag. */
async function makeRows(list: ZibObject, moved: readonly ZibObject[], row: ZibObject, tag: ZibObject): Promise<void> {
  for (const zib of moved) await zib.addTypeParent(tag);
  const position = row.portalContext(list._id).positionAmongstVisibleSiblings() + 1;
  await placeAmongItems(list, moved, { position, placeAmongItems: true, allowMakeRoot: true });
}

const idsOf = (zibs: readonly ZibObject[]) => zibs.map((zib) => zib._id);

async function holdsOtherAnswers(parent: ZibObject | null | undefined, moved: readonly ZibObject[]): Promise<boolean> {
  if (!parent?.anyChildHasPowerup(MultiLineCard)) return false;
  return (await parent.childrenZibAsync()).some((child) => child.getIsCardItem() && !moved.includes(child));
}

/** Where to insert so that the moved ones pass `distance` visible siblings. Nothing when there are not as many. */
function positionPast(
  siblings: readonly ZibObject[],
  moved: readonly ZibObject[],
  distance: number,
  isShown: (zib: ZibObject) => boolean,
): number | undefined {
  const step = Math.sign(distance);
  let passed = 0;
  for (let i = siblings.indexOf(moved[0]!); i >= 0 && i < siblings.length; i += step) {
    if (moved.includes(siblings[i]!) || !isShown(siblings[i]!)) continue;
    if (++passed === Math.abs(distance)) return step > 0 ? i + 1 : i;
  }
  return undefined;
}

/** A portal that names some children of a Zib leaves out the others. */
function showsChosenChildren(parent: ZibObject, portal: ZibObject): boolean {
  const states = portal[PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE] ?? {};
  const chosen = Object.keys(states).filter((id) => states[id]?.h && states[id].h !== HIDDEN);
  return getZibCollection(portal.owner)
    .findMany(chosen)
    .some((zib) => zib.parent === parent._id);
}

async function showBelow(
  parent: ZibObject,
  moved: readonly ZibObject[],
  root: ZibObject,
  showsChosen: boolean,
): Promise<void> {
  for (const zib of moved) {
    const view = zib.portalContext(root._id);
    const state = view.getHiddenExplicitlyIncludedState();
    const wanted = state === ROOT_INCLUDED_IN_FLAT_LIST ? state : showsChosen ? EXPLICITLY_INCLUDED : NONE;
    if (state !== wanted) await view.setHiddenExplicitlyIncludedState(wanted);
    if (root.type !== ZibType.PORTAL || wanted === ROOT_INCLUDED_IN_FLAT_LIST) continue;
    // An item that stands below another one now must not come back to the top when that one leaves the portal.
    if (view.hasAncestorIncludedInPortal()) {
      if (root.directlyIncludedZibsIncludes(zib._id)) await view.setDirectlyIncludedFractionalIndex(false);
    } else if (parent._id !== root._id) await zib.addToPortal(root._id);
  }
}

interface SeenZib {
  zib: ZibObject;
  isExpanded: boolean;
  children: { zib: ZibObject; isShown: boolean }[];
}

/** How the lines, with all that is open below them, look in the outline that they come from. */
async function seenIn(portalId: string, moved: readonly ZibObject[]): Promise<SeenZib[]> {
  const seen: SeenZib[] = [];
  for (const zib of moved) {
    const view = zib.portalContext(portalId);
    const open = await view.getOpenDescendantsSortedAsync();
    for (const each of [zib, ...open]) {
      const isExpanded = !each.portalContext(portalId).getIsCollapsed();
      const shown = new Set(isExpanded ? each.portalContext(portalId).visibleChildrenZib() : []);
      const children = isExpanded ? each.childrenZibLazy() : [];
      seen.push({ zib: each, isExpanded, children: children.map((zib) => ({ zib, isShown: shown.has(zib) })) });
    }
  }
  return seen;
}

/** Moved lines look in their new outline as they did in the old one. Only a portal also leaves out what that one did. */
async function showAsSeen(seen: readonly SeenZib[], moved: readonly ZibObject[], root: ZibObject): Promise<void> {
  for (const { zib, isExpanded, children } of seen) {
    if (zib.hasChildren() && zib.portalContext(root._id).getIsCollapsed() === isExpanded) {
      await zib.portalContext(root._id).setIsCollapsed(!isExpanded);
    }
    if (root.type !== ZibType.PORTAL) continue;
    for (const child of children) {
      const isHidden = !child.isShown && !moved.includes(child.zib);
      if (isHidden) await child.zib.portalContext(root._id).setHiddenExplicitlyIncludedState(HIDDEN);
    }
  }
}

async function removeFrom(portalId: string, moved: readonly ZibObject[]): Promise<void> {
  const portal = await getZibCollection(moved[0]!.owner).findOneAsync(portalId);
  if (portal?.type === ZibType.PORTAL) await portal.removeZibsFromPortal(idsOf(moved));
}

/** A folder lists documents, not what is in them. */
async function closeDocumentsInFolder(parent: ZibObject, moved: readonly ZibObject[]): Promise<void> {
  if (!parent.isExplicitFolder()) return;
  for (const zib of moved) {
    if (zib.hasPowerup(Document) && !zib.isExplicitFolder()) await zib.portalContext(parent._id).setIsCollapsed(true);
  }
}

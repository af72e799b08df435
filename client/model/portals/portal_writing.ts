import { PortalHiddenState, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { outlineViews } from "../needs.ts";
import { FIRST_ORDER_KEY, fractionalPositionsForInsert, keysBetween } from "../order_keys.ts";
import { fieldPath } from "../zib/field_path.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { definePortalMethods, defineZibMethods, type PortalView, type ZibObject } from "../zib/zib_object.ts";

/** Changes of what one outline shows. Each lands where the matching reading function of `PortalContext` looks. */
export interface PortalStateWriting {
  setIsCollapsed(isCollapsed: boolean): Promise<void>;
  setHiddenExplicitlyIncludedState(state: PortalHiddenState): Promise<void>;
  /** An order key; true to include the Zib without one, false to take it out. In a document the tree says what belongs. */
  setDirectlyIncludedFractionalIndex(key: string | boolean): Promise<void>;
  /** Gives the Zib a row of its own in a flat list or table. */
  makeRootInFlatList(): Promise<void>;
}

export interface AddToPortalOptions {
  /** Among the portal's items. Only counts for top-level Zibs and with `placeAmongItems`. */
  position?: number;
  placeAmongItems?: boolean;
  /** In a flat list, the items written become rows of their own. */
  allowMakeRoot?: boolean;
  /** Leave it hidden if it is. */
  keepHiddenState?: boolean;
}

/** Putting Zibs into portals and taking them out. */
export interface PortalWriting {
  /** Makes the Zib shown in that portal or document. */
  addToPortal(portalId: string, options?: AddToPortalOptions): Promise<void>;
  /** Hides it there, also where its parent is shown. */
  removeFromPortal(portalId: string): Promise<void>;
  /** Called on the portal. With `recursive` their descendants go too. */
  removeZibsFromPortal(zibIds: readonly string[], recursive?: boolean): Promise<void>;
  setZibOrderInPortal(zibs: readonly { _id: string }[]): Promise<void>;
  /** Called on a portal: they become its items, in this order. */
  directlyAddZibAsTopLevelChildren(zibs: readonly { _id: string }[]): Promise<void>;
  /** Called on the root of an outline that may show only some children of their new parent. */
  ensureVisibleInPortalContextAfterIndentOutdent(zibIds: readonly string[], newParent: ZibObject): Promise<void>;
  /** Called on the portal: what stands below the Zib, with `recursive` however deep. */
  addAllChildrenToPortal(parent: ZibObject, recursive?: boolean): Promise<void>;
  /** Called on a Zib that the portal shows now: empty lines beside it would vanish from there while the user looks on. */
  addEmptyNeighboringSiblingsToPortal(portal: ZibObject): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface PortalView extends PortalStateWriting {}
  interface ZibObject extends PortalWriting {}
}

const {
  HIDDEN_EXPLICTLY_INCLUDED_STATE,
  IS_COLLAPSED,
  IS_NOT_SHOWN_IN_EDITOR,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  SEARCH_PORTAL_ORDER,
} = ZibFieldKeys;
const { EXPLICITLY_INCLUDED, HIDDEN, NONE, ROOT_INCLUDED_IN_FLAT_LIST } = PortalHiddenState;

definePortalMethods<PortalStateWriting>(
  {
    write: [
      "setIsCollapsed",
      "setHiddenExplicitlyIncludedState",
      "setDirectlyIncludedFractionalIndex",
      "makeRootInFlatList",
    ],
  },
  {
    async setIsCollapsed(isCollapsed) {
      const filter = outlineViews().filteredView(this.portalId);
      const portal = portalOf(this);
      if (filter) filter.setExpanded(this._id, !isCollapsed);
      else if (portal) await portal.update({ [fieldPath(PORTAL_EXPANDED_ZIB, this._id, "e")]: !isCollapsed });
      else await this.zib.update({ [IS_COLLAPSED]: isCollapsed });
    },
    async setHiddenExplicitlyIncludedState(state) {
      const filter = outlineViews().filteredView(this.portalId);
      const portal = portalOf(this);
      if (filter) filter.setHiddenState(this._id, state);
      else if (portal)
        await portal.update({ [fieldPath(PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, this._id, "h")]: state });
      else await this.zib.update({ [HIDDEN_EXPLICTLY_INCLUDED_STATE]: state });
    },
    async setDirectlyIncludedFractionalIndex(key) {
      outlineViews()
        .filteredView(this.portalId)
        ?.setIncluded(this._id, key !== false);
      const portal = portalOf(this);
      await portal?.update({ [fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, this._id, "d")]: key });
      await portal?.markTemplateInstanceAsChangedAfterCreation();
    },
    makeRootInFlatList() {
      return this.setHiddenExplicitlyIncludedState(ROOT_INCLUDED_IN_FLAT_LIST);
    },
  },
);

defineZibMethods<PortalWriting>(
  {
    write: [
      "addToPortal",
      "removeFromPortal",
      "removeZibsFromPortal",
      "setZibOrderInPortal",
      "directlyAddZibAsTopLevelChildren",
      "ensureVisibleInPortalContextAfterIndentOutdent",
      "addAllChildrenToPortal",
      "addEmptyNeighboringSiblingsToPortal",
    ],
  },
  {
    async addToPortal(portalId, options = {}) {
      const portal = await getZibCollection(this.owner).findOneAsync(portalId);
      if (!portal || portalId === this._id) return;
      const view = this.portalContext(portalId);
      const isInPortal = portal.type === ZibType.PORTAL;
      if (!options.keepHiddenState) {
        if (view.getHiddenExplicitlyIncludedState() !== NONE) await view.setHiddenExplicitlyIncludedState(NONE);
        const isHiddenAtHome = this[HIDDEN_EXPLICTLY_INCLUDED_STATE] === HIDDEN;
        if (isInPortal && isHiddenAtHome) await view.zib.update({ [HIDDEN_EXPLICTLY_INCLUDED_STATE]: undefined });
      }
      await showBelowParent(view, isInPortal);
      if (isInPortal && (options.placeAmongItems || !this.parent)) await placeAmongItems(portal, [view.zib], options);
      else await view.setDirectlyIncludedFractionalIndex(isInPortal ? FIRST_ORDER_KEY : true);
    },
    async removeFromPortal(portalId) {
      const portal = await getZibCollection(this.owner).findOneAsync(portalId);
      if (!portal || portalId === this._id) return;
      const view = this.portalContext(portalId);
      await view.setHiddenExplicitlyIncludedState(HIDDEN);
      await view.setDirectlyIncludedFractionalIndex(false);
    },
    async removeZibsFromPortal(zibIds, recursive = false) {
      const zibs = await getZibCollection(this.owner).findManyAsync([...zibIds]);
      const below = recursive ? await Promise.all(zibs.map((zib) => zib.allDescendantsAsync())) : [];
      for (const zib of [...zibs, ...below.flat()]) await zib.removeFromPortal(this._id);
    },
    async setZibOrderInPortal(zibs) {
      const keys = keysBetween(null, null, zibs.length);
      const entries = zibs.map(({ _id }, i) => [fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, _id, "d"), keys[i]]);
      await this.update(Object.fromEntries(entries));
    },
    directlyAddZibAsTopLevelChildren(zibs) {
      return this.setZibOrderInPortal(zibs);
    },
    async ensureVisibleInPortalContextAfterIndentOutdent(zibIds, newParent) {
      if (!(await newParent.portalContext(this._id).anyChildrenExplicitlyIncludedAsync())) return;
      for (const zib of await getZibCollection(this.owner).findManyAsync([...zibIds])) {
        await zib.portalContext(this._id).setHiddenExplicitlyIncludedState(EXPLICITLY_INCLUDED);
      }
    },
    async addAllChildrenToPortal(parent, recursive = false) {
      const isShown = (zib: ZibObject) => !zib[IS_NOT_SHOWN_IN_EDITOR];
      const children = (await parent.childrenZibAsync()).filter(isShown);
      if (recursive) await parent.allDescendantsAsync();
      const added = recursive ? parent.descendantsFiltered(isShown) : children;
      for (const zib of added) await zib.addToPortal(this._id);
    },
    async addEmptyNeighboringSiblingsToPortal(portal) {
      const siblings = (await (await this.parentZibAsync())?.childrenZibAsync()) ?? [];
      const at = siblings.findIndex(({ _id }) => _id === this._id);
      if (at < 0) return;
      for (const beside of [siblings.slice(at + 1), siblings.slice(0, at).reverse()]) {
        const end = beside.findIndex((zib) => !zib.portalContext(portal._id).filteredIsVisibleInPortal());
        const isAtText = end >= 0 && !beside[end]!.isEmpty();
        if (isAtText)
          await beside
            .slice(0, end)
            .find((zib) => zib.isEmpty())
            ?.addToPortal(portal._id);
      }
    },
  },
);

/** Nothing for the outline of a document. */
function portalOf(view: PortalView): ZibObject | undefined {
  const context = view.getPortal();
  return context?.type === ZibType.PORTAL ? context : undefined;
}

/** Where the outline shows the parent but not this child of it, the child and the parent's state there have to change. */
async function showBelowParent(view: PortalView, isInPortal: boolean): Promise<void> {
  const parent = (await view.parentZibAsync())?.portalContext(view.portalId);
  if (!parent || (parent._id !== view.portalId && !(await parent.filteredIsVisibleInPortalAsync()))) return;
  const isCollapsed = parent.getIsCollapsed();
  const showsChosenChildren = isInPortal && (await parent.anyChildrenExplicitlyIncludedAsync());
  if (showsChosenChildren || (!isInPortal && isCollapsed))
    await view.setHiddenExplicitlyIncludedState(EXPLICITLY_INCLUDED);
  if (isCollapsed) await parent.setIsCollapsed(false);
}

/** Gives the Zibs, in order, a place among the portal's items. */
export async function placeAmongItems(
  portal: ZibObject,
  zibs: readonly ZibObject[],
  options: AddToPortalOptions,
): Promise<void> {
  const isFlatList = portal[SEARCH_PORTAL_ORDER] === SearchPortalOrder.FLAT_LIST;
  const context = portal.portalContext(portal._id);
  const directlyListAllItemsInPortal = isFlatList || !!options.placeAmongItems;
  await context.visibleChildrenZibAsync({ directlyListAllItemsInPortal });
  const items = context.visibleChildrenZibWithFractionalIndices({ directlyListAllItemsInPortal });
  const siblings = items.map(({ q, fi }) => ({ i: q._id, f: fi }));
  const [first, ...more] = zibs.map(({ _id }) => _id);
  const keys = fractionalPositionsForInsert(first!, siblings, options.position ?? 0, more);
  await portal.update(
    Object.fromEntries(keys.map(([id, key]) => [fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, id, "d"), key])),
  );
  await portal.markTemplateInstanceAsChangedAfterCreation();
  if (!isFlatList || !options.allowMakeRoot) return;
  for (const zib of zibs) await zib.portalContext(portal._id).makeRootInFlatList();
}

import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, PortalHiddenState, SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { outlineViews } from "../needs.ts";
import { FIRST_ORDER_KEY } from "../order_keys.ts";
import { dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { definePortalMethods, type PortalView, type ZibObject } from "../zib/zib_object.ts";

/**
 * How one outline shows a Zib. The outline is the context: a portal, or the document whose root is opened. What is
 * collapsed or hidden in one is not so in another. A document keeps these facts on each Zib, a portal keeps them itself, and
 * an active filter keeps its own in memory.
 */
export interface PortalContext {
  /** The portal, or the root of the document. */
  getPortal(): ZibObject | undefined;
  getIsCollapsed(): boolean;
  getHiddenExplicitlyIncludedState(): PortalHiddenState;
  getIsExplicitlyIncluded(): boolean;
  getIsTabIncluded(): boolean;
  getIsRootIncluded(): boolean;
  isRowInTableOrFlatList(): boolean;
  isCellOrRowInTableOrFlatList(): boolean;
  /** The order key among the portal's items, or among the siblings in a document. */
  getFractionalIndex(): string;

  /** Whether the Zib is on screen there, apart from scrolling. The root itself never counts. */
  filteredIsVisibleInPortal(): boolean;
  filteredIsVisibleInPortalAsync(): Promise<boolean>;
  /** The same as if no filter were active. */
  unfilteredIsVisibleInPortalAsync(): Promise<boolean>;
  /** Whether an ancestor is an item of the portal, so that the Zib belongs below that one. */
  hasAncestorIncludedInPortal(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface PortalView extends PortalContext {}
}

const {
  EMBEDDED_SEARCH_ID,
  HIDDEN_EXPLICTLY_INCLUDED_STATE,
  IS_COLLAPSED,
  IS_NOT_SHOWN_IN_EDITOR,
  PARENT,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  QUEUE_IS_EXPANDED_RAW,
  SIMPLE_TABLE,
  TYPE,
  VIEW_TYPE,
} = ZibFieldKeys;
const { EXPLICITLY_INCLUDED, HIDDEN, NONE, ROOT_INCLUDED_IN_FLAT_LIST, TAB_INCLUDED } = PortalHiddenState;

definePortalMethods<PortalContext>(
  {},
  {
    getPortal() {
      return contextZib(this);
    },
    getIsCollapsed() {
      const filter = outlineViews().filteredView(this.portalId);
      dependOnFields(this, SIMPLE_TABLE, IS_COLLAPSED);
      if (this[SIMPLE_TABLE] || (this._id === this.portalId && !filter) || isColumn(this)) return false;
      if (outlineViews().isPracticeQueue(this.portalId)) return !this[QUEUE_IS_EXPANDED_RAW];
      const context = contextZib(this);
      if (!context) return false;
      const isOwnSearch = context[EMBEDDED_SEARCH_ID] !== EmbeddedSearchKind.DEPRECATED_ALL_TAG_VIEWS;
      if (this[EMBEDDED_SEARCH_ID] && isOwnSearch) return false;
      const isInTable = context[VIEW_TYPE] === SearchPortalViewType.TABLE;
      if (isInTable && (this.getSlotThisRepresentsId() || this.isCellOrRowInTableOrFlatList())) return false;
      if (filter) return !filter.isExpanded(this._id);
      if (context.type === ZibType.PORTAL) return !context[PORTAL_EXPANDED_ZIB]?.[this._id]?.e;
      return !!this[IS_COLLAPSED];
    },
    getHiddenExplicitlyIncludedState() {
      const context = contextZib(this);
      return context ? stateIn(context, this) : NONE;
    },
    getIsExplicitlyIncluded() {
      return this.getHiddenExplicitlyIncludedState() === EXPLICITLY_INCLUDED;
    },
    getIsTabIncluded() {
      return this.getHiddenExplicitlyIncludedState() === TAB_INCLUDED;
    },
    getIsRootIncluded() {
      return this.getHiddenExplicitlyIncludedState() === ROOT_INCLUDED_IN_FLAT_LIST;
    },
    isRowInTableOrFlatList() {
      return !!contextZib(this)?.rootDirectlyIncludedZibsIncludes(this._id);
    },
    isCellOrRowInTableOrFlatList() {
      const isRow = (zibId: string | null | undefined) =>
        !!zibId && !!contextZib(this, zibId)?.rootDirectlyIncludedZibsIncludes(zibId);
      return isRow(this._id) || (isRow(this.parent) && !!this.getSlotThisRepresentsId());
    },
    getFractionalIndex() {
      const context = contextZib(this);
      if (context?.type !== ZibType.PORTAL) return this.getDirectFractionalIndex();
      const key = context[PORTAL_DIRECTLY_INCLUDED_ZIB]?.[this._id]?.d;
      return typeof key === "string" ? key : FIRST_ORDER_KEY;
    },

    filteredIsVisibleInPortal() {
      return isOnScreen(this, true);
    },
    async filteredIsVisibleInPortalAsync() {
      await loadWithAncestors(this);
      return isOnScreen(this, true);
    },
    async unfilteredIsVisibleInPortalAsync() {
      await loadWithAncestors(this);
      return isOnScreen(this, false);
    },
    hasAncestorIncludedInPortal() {
      return isBelowItem(this);
    },
  },
);

/** The children of a Zib that the context shows below it, in the given order. */
export function shownChildren(parent: PortalView, children: ZibObject[]): ZibObject[] {
  return parent.getIsCollapsed() ? [] : children.filter(shownBelow(parent));
}

/**
 * Whether an expanded Zib shows a child. In a portal, one explicitly included child leaves out the siblings that are not;
 * in a document it doesn't, unless it is filtered.
 */
function shownBelow(parent: PortalView): (child: ZibObject) => boolean {
  const context = contextZib(parent);
  let leavesOutOthers: boolean | undefined;
  return (child) => {
    if (!context || child[IS_NOT_SHOWN_IN_EDITOR]) return false;
    const state = stateIn(context, child);
    if (state === EXPLICITLY_INCLUDED || state === ROOT_INCLUDED_IN_FLAT_LIST) return true;
    const filter = outlineViews().filteredView(context._id);
    leavesOutOthers ??= filter ? filter.leavesOutChildren(parent._id) : hasExplicitlyIncludedChild(context, parent);
    return state !== HIDDEN && !leavesOutOthers;
  };
}

function hasExplicitlyIncludedChild(context: ZibObject, parent: ZibObject): boolean {
  const states = context[PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE] ?? {};
  const ids = Object.keys(states).filter((id) => states[id]?.h === EXPLICITLY_INCLUDED);
  return getZibCollection(context.owner)
    .findMany(ids, { fields: { [PARENT]: 1 } })
    .some((zib) => zib.parent === parent._id);
}

/** The portal or document, so that the reader wakes when it changes what it says of that Zib. */
export function contextZib(view: PortalView, zibId = view._id): ZibObject | undefined {
  const collection = getZibCollection(view.owner);
  if (!Tracker.active) return collection.findOne(view.portalId);
  return collection.findOne(view.portalId, { fields: { [TYPE]: 1, [VIEW_TYPE]: 1, [zibId]: 1 } });
}

function stateIn(context: ZibObject, zib: ZibObject): PortalHiddenState {
  const filter = outlineViews().filteredView(context._id);
  if (filter) return filter.hiddenState(zib._id) ?? NONE;
  if (context.type === ZibType.PORTAL) {
    dependOnFields(context, zib._id);
    return context[PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE]?.[zib._id]?.h ?? NONE;
  }
  dependOnFields(zib, HIDDEN_EXPLICTLY_INCLUDED_STATE, IS_NOT_SHOWN_IN_EDITOR);
  return zib[HIDDEN_EXPLICTLY_INCLUDED_STATE] ?? NONE;
}

function isColumn(zib: ZibObject): boolean {
  return zib.hasPowerup(BuiltInPowerupCode.Columns) || zib.hasPowerup(BuiltInPowerupCode.SingleColumn);
}

function parentView(view: PortalView): PortalView | undefined {
  return view.parentZib({ fields: { [PARENT]: 1 } })?.portalContext(view.portalId);
}

function isOnScreen(view: PortalView, filtered: boolean): boolean {
  if (view._id === view.portalId) return false;
  const met = new Set<string>();
  let current: PortalView | undefined = view;
  while (current && !met.has(current._id)) {
    met.add(current._id);
    if (current._id === view.portalId) return true;
    const context = contextZib(current);
    const isItem = filtered
      ? context?.filteredDirectlyIncludedZibsIncludes(current._id)
      : context?.directlyIncludedZibsIncludes(current._id);
    // An item below another one is shown there or not at all.
    if (isItem && (current.getIsRootIncluded() || !isBelowItem(current))) return true;
    const parent = parentView(current);
    if (!parent || parent.getIsCollapsed() || !shownBelow(parent)(current.zib)) return false;
    current = parent;
  }
  return false;
}

/** Whether the way up leads to an item of the portal, with nothing hidden in between. */
function isBelowItem(view: PortalView): boolean {
  const met = new Set([view._id]);
  let current = view;
  for (let parent = parentView(current); parent && !met.has(parent._id); parent = parentView(current)) {
    if (current.getHiddenExplicitlyIncludedState() === HIDDEN) return false;
    if (contextZib(parent)?.filteredDirectlyIncludedZibsIncludes(parent._id)) return true;
    met.add(parent._id);
    current = parent;
  }
  return false;
}

async function loadWithAncestors(view: PortalView): Promise<void> {
  const collection = getZibCollection(view.owner);
  await Promise.all([view.getAncestorsAsync(), collection.findOneAsync(view.portalId)]);
}

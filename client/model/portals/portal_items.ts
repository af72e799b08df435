/*
 * Answers what a portal holds, and which portals hold a Zib. The stored map of included ids is the
 * base: it is reduced to a list of ids, which lookups in the owner's collection turn into Zibs, at
 * once, as a promise or reactively. The filtered variants ask the outline's filtered view first
 * and fall back to the stored map where there is none. The last two methods go the other way, from
 * an item to its portals.
 */
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { PortalHiddenState, ZibType } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { outlineViews } from "../needs.ts";
import { dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/**
 * A portal shows Zibs that live elsewhere, its items, with all that is below them. Ids of items come in no particular
 * order; `portalContext(own id).visibleChildrenZib()` gives them as the portal shows them.
 */
export interface PortalItems {
  isPortal(): boolean;
  directlyIncludedZibIds(): string[];
  directlyIncludedZib(): ZibObject[];
  directlyIncludedZibAsync(): Promise<ZibObject[]>;
  directlyIncludedZibAsyncReactive(): ZibObject[];
  directlyIncludedZibSortedAsync(): Promise<ZibObject[]>;
  directlyIncludedZibsIncludes(zibId: string): boolean;
  /** Included as a row of its own in a flat list or table. */
  rootDirectlyIncludedZibsIncludes(zibId: string): boolean;
  /** The same as an active filter leaves them. */
  filteredDirectlyIncludedZibIds(): string[];
  filteredSubBlockIds(): string[];
  filteredDirectlyIncludedZibsIncludes(zibId: string): boolean;
  filteredDirectlyIncludedZibs(): ZibObject[];
  filteredSubBlockZib(): ZibObject[];

  directlyIncludedPortalsIn(): ZibObject[];
  directlyIncludedPortalsInAsync(): Promise<ZibObject[]>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PortalItems {}
}

const { PORTAL_DIRECTLY_INCLUDED_ZIB, PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, TYPE } = ZibFieldKeys;

defineZibMethods<PortalItems>(
  {},
  {
    isPortal() {
      dependOnFields(this, TYPE);
      return this.type === ZibType.PORTAL;
    },
    directlyIncludedZibIds() {
      // A Zib of another type has no items, even if it still carries the map.
      if (!this.isPortal()) return [];
      dependOnFields(this, PORTAL_DIRECTLY_INCLUDED_ZIB);
      const items = this[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {};
      // Taking a Zib out writes false to its `d` and leaves the entry, so the keys alone would
      // list too much: `{ x: { d: "a0" }, y: { d: false } }` gives `["x"]`.
      return Object.keys(items).filter((id) => items[id]?.d);
    },
    directlyIncludedZib() {
      return getZibCollection(this.owner).findMany(this.directlyIncludedZibIds());
    },
    directlyIncludedZibAsync() {
      return getZibCollection(this.owner).findManyAsync(this.directlyIncludedZibIds());
    },
    directlyIncludedZibAsyncReactive() {
      return getZibCollection(this.owner).findManyAsyncReactive(this.directlyIncludedZibIds());
    },
    directlyIncludedZibSortedAsync() {
      return this.portalContext(this._id).visibleChildrenZibAsync({ directlyListAllItemsInPortal: true });
    },
    directlyIncludedZibsIncludes(zibId) {
      dependOnFields(this, zibId);
      return !!this[PORTAL_DIRECTLY_INCLUDED_ZIB]?.[zibId]?.d;
    },
    rootDirectlyIncludedZibsIncludes(zibId) {
      const state = this[PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE]?.[zibId]?.h;
      // Inclusion and hidden state are stored in separate maps, so the state alone does not prove
      // that the Zib is still an item.
      return this.directlyIncludedZibsIncludes(zibId) && state === PortalHiddenState.ROOT_INCLUDED_IN_FLAT_LIST;
    },
    filteredDirectlyIncludedZibIds() {
      // An empty list from the filter stays empty, because `??` falls back only where there is no
      // filtered view.
      return outlineViews().filteredView(this._id)?.includedIds() ?? this.directlyIncludedZibIds();
    },
    filteredSubBlockIds() {
      return this.filteredDirectlyIncludedZibIds();
    },
    filteredDirectlyIncludedZibsIncludes(zibId) {
      const included = outlineViews().filteredView(this._id)?.includedIds();
      // An empty array is truthy, so a filter that leaves nothing answers false here instead of
      // asking the stored map.
      return included ? included.includes(zibId) : this.directlyIncludedZibsIncludes(zibId);
    },
    filteredDirectlyIncludedZibs() {
      return getZibCollection(this.owner).findMany(this.filteredDirectlyIncludedZibIds());
    },
    filteredSubBlockZib() {
      return this.filteredDirectlyIncludedZibs();
    },

    directlyIncludedPortalsIn() {
      dependOnFields(this, LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE);
      // These ids come from a cache field on the item itself, whereas the async variant asks the
      // graph.
      const portalIds = this[LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE];
      return getZibCollection(this.owner).findManyAsyncReactive(portalIds);
    },
    async directlyIncludedPortalsInAsync() {
      const graph = await this.getTinyGraphAsync();
      const numberId = this[X_NUMBER_ID];
      // The graph is asked by number id; a Zib without one gets an empty list.
      const portalIds = numberId ? await graph.getPortalsWithThisAsync(numberId) : [];
      return getZibCollection(this.owner).findManyAsync(portalIds);
    },
  },
);

import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { outlineViews } from "../needs.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { definePortalMethods, type PortalView, type ZibObject } from "../zib/zib_object.ts";
import { contextZib, shownChildren } from "./portal_context.ts";

export interface ChildrenOptions {
  /** List the items of a portal also where they stand below another item. */
  directlyListAllItemsInPortal?: boolean;
}

/**
 * What an outline shows below a Zib, in order. Below its root, a portal or filter lists its items, and a document its
 * children. Everything else follows one rule for all contexts, `shownChildren`.
 */
export interface PortalChildren {
  visibleChildrenZib(options?: ChildrenOptions): ZibObject[];
  visibleChildrenZibAsync(options?: ChildrenOptions): Promise<ZibObject[]>;
  visibleChildrenZibWithFractionalIndices(options?: ChildrenOptions): { q: ZibObject; fi: string }[];
  anyChildrenVisible(): boolean;
  anyChildrenExplicitlyIncludedAsync(): Promise<boolean>;
  allVisibleChildrenAreTabIncluded(): boolean;

  /** The Zibs that stand beside this one there, itself included. */
  visibleSiblingZib(): ZibObject[];
  positionAmongstVisibleSiblings(): number;
  /** The position at which to insert beside the Zib. Hidden siblings count. */
  positionAmongstSiblings(): number | undefined;

  /** Everything on screen below the Zib, depth first. What other portals show is theirs. */
  getOpenDescendantsSorted(visited?: Set<string>): ZibObject[];
  getOpenDescendantsSortedAsync(visited?: Set<string>): Promise<ZibObject[]>;
  /** All that is below expanded Zibs, hidden or not. */
  getOpenDescendantsUnsorted(visited?: Set<string>): ZibObject[];
  getOpenDescendantsUnsortedAsync(visited?: Set<string>): Promise<ZibObject[]>;
}

declare module "../zib/zib_object.ts" {
  interface PortalView extends PortalChildren {}
}

definePortalMethods<PortalChildren>(
  {},
  {
    visibleChildrenZib(options = {}) {
      if (this._id === this.portalId && listsItems(this)) return itemsInOrder(this, options);
      // A portal within the outline is a context of its own.
      if (this.type === ZibType.PORTAL) return [];
      return shownChildren(this, this.childrenZibLazy());
    },
    async visibleChildrenZibAsync(options) {
      await getZibCollection(this.owner).findOneAsync(this.portalId);
      if (this._id === this.portalId && listsItems(this)) {
        const collection = getZibCollection(this.owner);
        await inSlices(this.filteredDirectlyIncludedZibIds(), async (id) =>
          (await collection.findOneAsync(id))?.getAncestorsAsync(),
        );
      } else {
        await this.childrenZibAsync();
      }
      return this.visibleChildrenZib(options);
    },
    visibleChildrenZibWithFractionalIndices(options) {
      const children = this.visibleChildrenZib(options);
      return children.map((q) => ({ q, fi: q.portalContext(this.portalId).getFractionalIndex() }));
    },
    anyChildrenVisible() {
      return this.visibleChildrenZib().length > 0;
    },
    async anyChildrenExplicitlyIncludedAsync() {
      const children = await this.childrenZibAsync();
      return children.some((child) => child.portalContext(this.portalId).getIsExplicitlyIncluded());
    },
    allVisibleChildrenAreTabIncluded() {
      return this.visibleChildrenZib().every((child) => child.portalContext(this.portalId).getIsTabIncluded());
    },

    visibleSiblingZib() {
      const parent = isListedByContext(this) ? contextZib(this) : this.parentZib();
      return parent?.portalContext(this.portalId).visibleChildrenZib() ?? [];
    },
    positionAmongstVisibleSiblings() {
      return this.visibleSiblingZib().findIndex((zib) => zib._id === this._id);
    },
    positionAmongstSiblings() {
      if (isListedByContext(this)) return contextZib(this) && this.positionAmongstVisibleSiblings();
      const numberId = this[X_NUMBER_ID];
      return numberId ? (this.parentZib()?.indexOfChild(numberId) ?? 0) : 0;
    },

    getOpenDescendantsSorted(visited) {
      return openBelow(this, (view) => view.visibleChildrenZib(), visited);
    },
    async getOpenDescendantsSortedAsync(visited = new Set()) {
      if (visited.has(this._id) || isClosed(this)) return [];
      visited.add(this._id);
      const children = await this.visibleChildrenZibAsync();
      const below = await Promise.all(
        children.map((child) => child.portalContext(this.portalId).getOpenDescendantsSortedAsync(visited)),
      );
      return children.flatMap((child, i) => [child, ...below[i]!]);
    },
    getOpenDescendantsUnsorted(visited) {
      return openBelow(this, (view) => view.childrenZibUnsorted(), visited);
    },
    async getOpenDescendantsUnsortedAsync(visited = new Set()) {
      if (visited.has(this._id) || isClosed(this)) return [];
      visited.add(this._id);
      const children = (await this.childrenZibUnsortedAsync()).filter((child) => !visited.has(child._id));
      const below = await Promise.all(
        children.map((child) => child.portalContext(this.portalId).getOpenDescendantsUnsortedAsync(visited)),
      );
      return children.flatMap((child, i) => [child, ...below[i]!]);
    },
  },
);

/** A portal or an active filter names what stands at the top of the outline. */
function listsItems(view: PortalView): boolean {
  return contextZib(view)?.type === ZibType.PORTAL || !!outlineViews().filteredView(view.portalId);
}

function isListedByContext(view: PortalView): boolean {
  if (view.isRowInTableOrFlatList()) return true;
  return listsItems(view) && (!view.parent || !view.hasAncestorIncludedInPortal());
}

function itemsInOrder(context: PortalView, options: ChildrenOptions): ZibObject[] {
  const items = getZibCollection(context.owner)
    .findMany(context.filteredDirectlyIncludedZibIds())
    .map((zib) => zib.portalContext(context.portalId));
  const listed = options.directlyListAllItemsInPortal
    ? items
    : items.filter((item) => item.getIsRootIncluded() || !item.hasAncestorIncludedInPortal());
  // Many items share a key. The sort is stable, so those stay in the order in which they were added.
  const keyed = listed.map((item) => ({ zib: item.zib, key: item.getFractionalIndex() }));
  return keyed.sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0)).map(({ zib }) => zib);
}

const isClosed = (view: PortalView) => view.getIsCollapsed() || (view.type === ZibType.PORTAL && !isRoot(view));
const isRoot = (view: PortalView) => view._id === view.portalId;

function openBelow(
  root: PortalView,
  childrenOf: (view: PortalView) => ZibObject[],
  visited = new Set<string>(),
): ZibObject[] {
  const found: ZibObject[] = [];
  const rest: PortalView[] = [root];
  while (rest.length > 0) {
    const next = rest.pop()!;
    if (visited.has(next._id)) continue;
    visited.add(next._id);
    if (next !== root) found.push(next.zib);
    if (isClosed(next)) continue;
    const children = childrenOf(next).map((child) => child.portalContext(root.portalId));
    rest.push(...children.reverse());
  }
  return found;
}

import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { FindOptions } from "#client/storage/documents/document_collection.ts";
import { markChildrenLoaded } from "../zib/lazy_relations.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** What the outline of this document or portal shows, in order: nothing below collapsed lines or inside other portals. */
export interface InView {
  descendantZibIdsInViewSorted(): string[];
  descendantZibIdsInViewSortedAsync(): Promise<string[]>;
  /** Hidden children of expanded lines count too, and no order is kept. */
  descendantZibIdsInViewUnsorted(): string[];
  descendantsInViewSorted(): ZibObject[];
  descendantsInViewUnsorted(): ZibObject[];
  descendantsInViewSortedAsync(): Promise<ZibObject[]>;
  descendantsInViewAsync(): Promise<ZibObject[]>;
  descendantsInViewSortedAsyncReactive(options?: FindOptions): ZibObject[];
  /** Everything that the outline needs to be drawn, by one question to the graph. */
  fetchZibForBuildTreeOfZibs(): Promise<ZibObject[]>;
  /** The first of these. Nothing when reading all of them would not take much longer. */
  fetchBeginningOfTree(): Promise<ZibObject[] | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends InView {}
}

/** Taking in more would keep the page from answering keys. */
const READ_AT_ONCE = 400;
/** More than the largest screen holds. */
const LINES_OF_BEGINNING = 150;
/** So many items of a portal take as long as a line. */
const ITEMS_LIKE_A_LINE = 8;

/**
 * Keeps the lists while the user draws a selection rectangle over an outline that does not change meanwhile. Switching it
 * off forgets them.
 */
const descendantsInViewCache = {
  idsByZib: undefined as Map<string, string[]> | undefined,
  setIsOn(isOn: boolean) {
    this.idsByZib = isOn ? new Map() : undefined;
  },
};

const idsOf = (zibs: readonly ZibObject[]) => zibs.map((zib) => zib._id);

defineZibMethods<InView>(
  {},
  {
    descendantZibIdsInViewSorted() {
      const kept = descendantsInViewCache.idsByZib?.get(this._id);
      if (kept) return kept;
      const ids = idsOf(this.descendantsInViewSorted());
      descendantsInViewCache.idsByZib?.set(this._id, ids);
      return ids;
    },
    async descendantZibIdsInViewSortedAsync() {
      return idsOf(await this.descendantsInViewSortedAsync());
    },
    descendantZibIdsInViewUnsorted() {
      return idsOf(this.descendantsInViewUnsorted());
    },
    descendantsInViewSorted() {
      return this.portalContext(this._id).getOpenDescendantsSorted();
    },
    descendantsInViewUnsorted() {
      return this.portalContext(this._id).getOpenDescendantsUnsorted();
    },
    descendantsInViewSortedAsync() {
      return this.portalContext(this._id).getOpenDescendantsSortedAsync();
    },
    descendantsInViewAsync() {
      return this.descendantsInViewSortedAsync();
    },
    descendantsInViewSortedAsyncReactive(options) {
      void this.descendantsInViewSortedAsync();
      return getZibCollection(this.owner).findManyAsyncReactive(this.descendantZibIdsInViewSorted(), options);
    },
    async fetchZibForBuildTreeOfZibs() {
      const numberId = this[X_NUMBER_ID];
      if (!numberId) return [];
      const graph = await this.getTinyGraphAsync();
      const { nodesInView, nodesWithChildrenLoaded } = graph.fetchZibForBuildTreeOfZibsNumberIds(numberId);
      const collection = getZibCollection(this.owner);
      const zibs: ZibObject[] = [];
      for (let start = 0; start < nodesInView.length; start += READ_AT_ONCE) {
        zibs.push(...(await collection.findManyFromNumberIdsAsync(nodesInView.slice(start, start + READ_AT_ONCE))));
      }
      markChildrenLoaded(collection.findManyFromNumberIds(nodesWithChildrenLoaded, { reactive: false }));
      return zibs;
    },
    async fetchBeginningOfTree() {
      const numberId = this[X_NUMBER_ID];
      if (!numberId) return undefined;
      const graph = await this.getTinyGraphAsync();
      const collection = getZibCollection(this.owner);
      const first: number[] = [];
      let total = 0;
      let missing = 0;
      for (const each of graph.linesOfTree(numberId)) {
        const weight = 1 + graph.countPortalItems(each) / ITEMS_LIKE_A_LINE;
        total += weight;
        // With one line at least below the title.
        if (total <= LINES_OF_BEGINNING || first.length < 2) first.push(each);
        if (!collection.findOneFromNumberId(each, { reactive: false })) missing += weight;
        if (missing > LINES_OF_BEGINNING + READ_AT_ONCE) return collection.findManyFromNumberIdsAsync(first);
      }
      return undefined;
    },
  },
);

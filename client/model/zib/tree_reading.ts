/*
 * Answers questions about the tree around a Zib by walking it anew on each call; nothing is kept
 * between calls. Two helpers do most of the walking: `pathFromTop` climbs and `idsBelow` descends,
 * and each gets a function that fetches one parent or one list of children, which decides whether
 * the walk is plain or reactive. Forms that load climb and descend with loops or recursion of
 * their own. Where a loading method uses a plain reader of the graph index, it first awaits the
 * graph or the children, since the plain reader can't wait.
 */
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { FindOptions } from "#client/storage/documents/document_collection.ts";
import { JobCategory } from "#client/storage/jobs/job_categories.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { askGraph, dependOnFields, getZibCollection } from "./zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "./zib_object.ts";

type Test = (zib: ZibObject) => boolean;

/**
 * Where a Zib stands in the tree. Parents come from the documents; children, their order and all counts from the graph
 * index. Ordered lists of children leave out what has moved away meanwhile, unordered ones don't.
 *
 * Plain forms answer from memory, `Async` forms load, `AsyncReactive` forms answer from memory and wake the reader when
 * what they had to load has come. An ancestor path leads from the top down to the Zib itself, which is its last element.
 */
export interface TreeReading {
  isTopLevel(): boolean;
  parentZib(options?: FindOptions): ZibObject | undefined;
  parentZibAsync(options?: FindOptions): Promise<ZibObject | undefined>;
  parentZibAsyncReactive(options?: FindOptions): ZibObject | undefined;
  getTopLevelAncestorZib(): ZibObject;
  getAncestors(): ZibObject[];
  getAncestorsAsync(): Promise<ZibObject[]>;
  getAncestorsAsyncReactive(options?: FindOptions): ZibObject[];
  getAncestorsIdsAsync(): Promise<string[]>;
  /** 1 for a top-level Zib. */
  depth(): number;
  depthAsync(): Promise<number>;

  /** A Zib counts as its own descendant here. */
  isDescendantOf(ancestorId: string | null | undefined): boolean;
  isAncestorOf(zibId: string): boolean;
  /** A Zib is not its own descendant here. */
  isDescendantOfAsync(ancestor: { _id: string } | null | undefined): Promise<boolean>;
  /** The same from memory. */
  isGrandChildOf(ancestor: { _id: string } | null | undefined): boolean;
  /** The nearest ancestor that passes. Above the parent, gives up at the first one that `stop` accepts, without testing it. */
  firstAncestorMatchingPredicate(test: Test, options?: FindOptions, stop?: Test): ZibObject | null;
  firstAncestorMatchingPredicateAsync(
    test: (zib: ZibObject) => boolean | Promise<boolean>,
    options?: { includeSelf?: boolean },
  ): Promise<ZibObject | null>;
  firstAncestorMatchingPredicateAsyncReactive(test: Test, options?: { includeSelf?: boolean }): ZibObject | null;
  firstInclusiveZibOrAncestorMatchingPredicate(test: Test): ZibObject | null;
  /** The id of the deepest Zib that is on both ancestor paths. */
  greatestCommonAncestor(other: ZibObject, options?: FindOptions): string | undefined;

  childrenZibNumberIds(): number[];
  childrenZibLazy(options?: FindOptions): ZibObject[];
  childrenZibAsync(): Promise<ZibObject[]>;
  childrenZibAsyncReactive(options?: FindOptions): ZibObject[];
  childrenZibIdsAsync(): Promise<string[]>;
  getChildrenIdsAsyncReactive(): string[];
  childrenZibUnsortedNumberIds(): number[];
  childrenZibUnsortedIds(): string[];
  childrenZibUnsorted(): ZibObject[];
  childrenZibUnsortedAsync(): Promise<ZibObject[]>;
  numChildren(): number;
  numberOfChildren(): number;
  hasChildren(): boolean;
  anyChildrenThatAreVisibleInEditor(): boolean;
  indexOfChild(childNumberId: number | undefined): number;
  /** The first child with this plain text as its key, white space at the ends apart. */
  findChildWithKeyLazy(text: string): ZibObject | undefined;
  findChildWithKeyAsync(text: string): Promise<ZibObject | undefined>;
  /** Nothing for a top-level Zib. */
  siblingZib(): ZibObject[] | undefined;
  siblingZibAsync(): Promise<ZibObject[] | undefined>;

  numDescendants(): number;
  /** Depth first, parents before children. */
  allDescendantIds(visited?: Set<string>, options?: FindOptions): string[];
  allDescendants(options?: FindOptions): ZibObject[];
  allDescendantIdsAsync(visited?: Set<string>): Promise<string[]>;
  allDescendantsAsync(): Promise<ZibObject[]>;
  allDescendantIdsAsyncReactive(visited?: Set<string>, options?: FindOptions): string[];
  allDescendantsAsyncReactive(options?: FindOptions): ZibObject[];
  /** A child that fails is left out with all that is below it. */
  descendantIdsFiltered(test: Test, visited?: Set<string>): string[];
  descendantsFiltered(test: Test): ZibObject[];
}

/**
 * Merges the signatures into the class type, so that the methods below can call each other through
 * `this`. The implementations come from `defineZibMethods`, so a method added to the interface
 * needs one there.
 */
declare module "./zib_object.ts" {
  interface ZibObject extends TreeReading {}
}

const { PARENT } = ZibFieldKeys;
/**
 * For walks that compare nothing but ids and parents.
 */
const parentOnly = { fields: { [PARENT]: 1 } };

defineZibMethods<TreeReading>(
  {},
  {
    isTopLevel() {
      // Comes before the look at the parent, so that a reader of a top-level Zib depends on the
      // field too.
      dependOnFields(this, PARENT);
      return !this.parent;
    },
    parentZib(options) {
      // Only an explicit `reactive: false` leaves the dependency out; without options the reader
      // depends on the parent.
      if (options?.reactive !== false) dependOnFields(this, PARENT);
      return this.parent ? getZibCollection(this.owner).findOne(this.parent, options) : undefined;
    },
    async parentZibAsync(options) {
      return this.parent ? getZibCollection(this.owner).findOneAsync(this.parent, options) : undefined;
    },
    parentZibAsyncReactive(options) {
      dependOnFields(this, PARENT);
      return this.parent ? getZibCollection(this.owner).findOneAsyncReactive(this.parent, options) : undefined;
    },
    getTopLevelAncestorZib() {
      // The path holds at least the Zib itself, so there is a first element. In a circle of
      // parents it is the last Zib met before the walk came round, not one without a parent.
      return this.getAncestors()[0]!;
    },
    getAncestors() {
      return pathFromTop(this, (zib) => zib.parentZib());
    },
    getAncestorsAsyncReactive(options) {
      return pathFromTop(this, (zib) => zib.parentZibAsyncReactive(options));
    },
    async getAncestorsAsync() {
      // One read for all of them; the documents then say what the path is.
      const graph = await this.getTinyGraphAsync();
      await getZibCollection(this.owner).findManyAsync(await graph.getAncestorZibIdsAsync(this._id));
      const path: ZibObject[] = [this];
      const met = new Set([this._id]);
      // Each step follows the parent field, not the list from the graph, so an ancestor that the
      // graph didn't name is still read. `met` begins with the Zib itself, which ends a circle
      // when it comes back to it.
      for (let zib = await this.parentZibAsync(); zib && !met.has(zib._id); zib = await zib.parentZibAsync()) {
        met.add(zib._id);
        path.push(zib);
      }
      return path.reverse();
    },
    async getAncestorsIdsAsync() {
      return (await this.getAncestorsAsync()).map((zib) => zib._id);
    },
    depth() {
      // The document alone settles the case of a top-level Zib. Since real depths begin at 1, 0
      // means that the graph knows none.
      return this.isTopLevel() ? 1 : askGraph(this, 0, (graph, id) => graph.getDepth(id) ?? 0);
    },
    async depthAsync() {
      await this.getTinyGraphAsync();
      return this.depth();
    },

    isDescendantOf(ancestorId) {
      if (!ancestorId) return false;
      // The parent need not be in memory for its id to count.
      const path = pathFromTop(this, (zib) => zib.parentZib(parentOnly));
      // If `deep` lies below `a1` and `a1` is not in memory, the path is `deep` alone, yet its
      // parent field still matches `a1`. Ancestors further up stay unseen then, so false can also
      // mean that a part of the path is not in memory.
      return path.some((zib) => zib._id === ancestorId || zib.parent === ancestorId);
    },
    isAncestorOf(zibId) {
      // Turns the question round and asks the other Zib. One that is not in memory gives false.
      return !!getZibCollection(this.owner).findOne(zibId, parentOnly)?.isDescendantOf(this._id);
    },
    async isDescendantOfAsync(ancestor) {
      if (!ancestor) return false;
      // The last element is the Zib itself. Cutting it off keeps a Zib from being its own
      // descendant, even in a circle.
      return (await this.getAncestorsAsync()).slice(0, -1).some((zib) => zib._id === ancestor._id);
    },
    isGrandChildOf(ancestor) {
      if (!ancestor) return false;
      const path = pathFromTop(this, (zib) => zib.parentZib(parentOnly));
      // True at any depth below the ancestor, for direct children too. Unlike `isDescendantOf`, it
      // compares only Zibs that were found, so a parent known by its id alone does not count.
      return path.slice(0, -1).some((zib) => zib._id === ancestor._id);
    },
    firstAncestorMatchingPredicate(test, options, stop) {
      const met = new Set<string>();
      for (let zib = this.parentZib(options); zib && !met.has(zib._id); zib = zib.parentZib(options)) {
        // `met` is empty only at the parent, which is therefore tested without asking `stop`. From
        // the next Zib on, `stop` goes first: one that it accepts gives null even if it would pass
        // the test.
        if (met.size > 0 && stop?.(zib)) return null;
        if (test(zib)) return zib;
        met.add(zib._id);
      }
      return null;
    },
    async firstAncestorMatchingPredicateAsync(test, { includeSelf } = {}) {
      const met = new Set<string>();
      let zib = includeSelf ? this : await this.parentZibAsync();
      for (; zib && !met.has(zib._id); zib = await zib.parentZibAsync()) {
        // Awaited one by one from the bottom up, so that the nearest match wins and nothing above
        // it is loaded or tested.
        if (await test(zib)) return zib;
        met.add(zib._id);
      }
      return null;
    },
    firstAncestorMatchingPredicateAsyncReactive(test, { includeSelf } = {}) {
      const path = this.getAncestorsAsyncReactive();
      // The path runs from the top down, so searching from its end finds the nearest match first.
      // While ancestors are still loading the path is shorter, and null can be a passing answer.
      return (includeSelf ? path : path.slice(0, -1)).findLast(test) ?? null;
    },
    firstInclusiveZibOrAncestorMatchingPredicate(test) {
      return test(this) ? this : this.firstAncestorMatchingPredicate(test);
    },
    greatestCommonAncestor(other, options) {
      const theirs = pathFromTop(other, (zib) => zib.parentZib(options));
      const own = pathFromTop(this, (zib) => zib.parentZib(options));
      // Both paths start at the top, so a shared ancestor has the same index in both, and the last
      // index at which they agree is the deepest one. This needs the ancestors of both in memory:
      // a path that breaks off early starts lower, and its indexes no longer match.
      return own.findLast((zib, depth) => zib._id === theirs[depth]?._id)?._id;
    },

    childrenZibNumberIds() {
      return askGraph(this, [], (graph, id) => [...graph.orderedChildrenNumberIds(id)]);
    },
    childrenZibLazy(options) {
      if (options?.reactive !== false) dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      const children = getZibCollection(this.owner).findManyFromNumberIds(this.childrenZibNumberIds(), options);
      // The graph names the children, but the document has the last word on its parent. The `?.`
      // also drops places for which no Zib was found.
      return children.filter((child) => child?.parent === this._id);
    },
    async childrenZibAsync() {
      // `childrenZibNumberIds` answers at once from the graph, so the graph has to be there first.
      await this.getTinyGraphAsync();
      const children = await getZibCollection(this.owner).findManyFromNumberIdsAsync(this.childrenZibNumberIds());
      return children.filter((child) => child?.parent === this._id);
    },
    childrenZibAsyncReactive(options) {
      dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      const collection = getZibCollection(this.owner);
      const children = collection.findManyFromNumberIdsAsyncReactive(this.childrenZibNumberIds(), options);
      return children.filter((child) => child?.parent === this._id);
    },
    async childrenZibIdsAsync() {
      // Reading the children field starts no load by itself, unlike the other lazy relations, so
      // the load has to be asked for here.
      await this.ensureLoadChildrenIdsAsync();
      return this[LazyCacheFields.CHILDREN_LAZY_CACHE];
    },
    getChildrenIdsAsyncReactive() {
      // Not awaited: the answer is what the graph holds now. When the load finds children, it
      // triggers this field and so wakes the reader; for a Zib without children it triggers
      // nothing. Repeated calls share one load for each Zib.
      void this.ensureLoadChildrenIdsAsync();
      dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      return this[LazyCacheFields.CHILDREN_LAZY_CACHE];
    },
    childrenZibUnsortedNumberIds() {
      return askGraph(this, [], (graph, id) => graph.childrenZibUnsortedNumberIds(id));
    },
    childrenZibUnsortedIds() {
      void this.ensureLoadChildrenIdsAsync();
      return askGraph(this, [], (graph, id) => graph.getChildrenZibUnsortedIds(id));
    },
    childrenZibUnsorted() {
      return getZibCollection(this.owner).findManyFromNumberIds(this.childrenZibUnsortedNumberIds());
    },
    async childrenZibUnsortedAsync() {
      await this.ensureLoadChildrenIdsAsync();
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(this.childrenZibUnsortedNumberIds());
    },
    numChildren() {
      // The count comes from the graph and is no field of the document, so the dependency is put
      // on the list of children instead.
      dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      return askGraph(this, 0, (graph, id) => graph.getNumChildren(id));
    },
    numberOfChildren() {
      return this.numChildren();
    },
    hasChildren() {
      return this.numChildren() > 0;
    },
    anyChildrenThatAreVisibleInEditor() {
      dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      return askGraph(this, false, (graph, id) => graph.anyChildShownInEditor(id));
    },
    indexOfChild(childNumberId) {
      // Zero is refused like a missing id, since number ids count as absent when they are 0.
      if (!childNumberId) throw new Error(translate("Missing child number Id"));
      return askGraph(this, 0, (graph, id) => graph.indexOfChild(id, childNumberId));
    },
    findChildWithKeyLazy(text) {
      return this.childrenZibLazy().find(hasKey(text));
    },
    async findChildWithKeyAsync(text) {
      return (await this.childrenZibAsync()).find(hasKey(text));
    },
    siblingZib() {
      // Undefined also when there is a parent but it is not in memory.
      return this.parentZib(parentOnly)
        ?.childrenZibLazy()
        .filter((zib) => zib._id !== this._id);
    },
    async siblingZibAsync() {
      const siblings = await (await this.parentZibAsync())?.childrenZibAsync();
      return siblings?.filter((zib) => zib._id !== this._id);
    },

    numDescendants() {
      // Counted by the graph, so it can differ from the length of `allDescendantIds`, which goes
      // by the documents in memory.
      return askGraph(this, 0, (graph, id) => graph.numDescendants(id));
    },
    allDescendantIds(visited, options) {
      return idsBelow(this, (zib) => zib.childrenZibLazy(options), visited);
    },
    allDescendants(options) {
      return getZibCollection(this.owner).findMany(this.allDescendantIds(undefined, options), options);
    },
    async allDescendantIdsAsync(visited = new Set()) {
      // The set is shared by all branches, which run at the same time. Check and entry happen
      // without an await between them, so no two branches can both walk the same Zib, and a circle
      // ends the recursion.
      if (visited.has(this._id)) return [];
      visited.add(this._id);
      const children = await this.childrenZibAsync();
      const below = await Promise.all(children.map((child) => child.allDescendantIdsAsync(visited)));
      // Order follows the children, not which branch finished first. For `top` with the children
      // `a` and `b`, where `a` yields a1, deep, a2 and `b` nothing, the result is a, a1, deep, a2,
      // b.
      return children.flatMap((child, i) => [child._id, ...below[i]!]);
    },
    allDescendantsAsync() {
      return runJob(JobCategory.READING, `allDescendantsAsync.${this._id}`, async () =>
        getZibCollection(this.owner).findManyAsync(await this.allDescendantIdsAsync()),
      );
    },
    allDescendantIdsAsyncReactive(visited, options) {
      // Children that are not in memory are missing from the first answer, with all below them. As
      // they come, the reader is woken and the next walk gets further down.
      return idsBelow(this, (zib) => zib.childrenZibAsyncReactive(options), visited);
    },
    allDescendantsAsyncReactive(options) {
      const ids = this.allDescendantIdsAsyncReactive(undefined, options);
      return getZibCollection(this.owner).findManyAsyncReactive(ids, options);
    },
    descendantIdsFiltered(test, visited) {
      // The filter works on each list of children before the walk goes on, so nothing below a
      // failing child is looked at. The Zib asked is not tested itself.
      return idsBelow(this, (zib) => zib.childrenZibLazy().filter(test), visited);
    },
    descendantsFiltered(test) {
      return getZibCollection(this.owner).findMany(this.descendantIdsFiltered(test));
    },
  },
);

/** Ends at the first Zib met twice: parents can form a circle when two devices move Zibs under each other. */
function pathFromTop(zib: ZibObject, parentOf: (zib: ZibObject) => ZibObject | undefined): ZibObject[] {
  const path = [zib];
  const met = new Set([zib._id]);
  // A parent that `parentOf` can't find ends the path as well, so the first element need not be a
  // top-level Zib.
  for (let parent = parentOf(zib); parent && !met.has(parent._id); parent = parentOf(parent)) {
    met.add(parent._id);
    path.push(parent);
  }
  return path.reverse();
}

/**
 * Lists what is below the Zib, depth first. `visited` is both read and filled: ids already in it
 * are skipped with their subtrees, a set handed in can be carried over to a further walk, and if
 * it holds the starting Zib the result is empty.
 */
function idsBelow(zib: ZibObject, childrenOf: (zib: ZibObject) => ZibObject[], visited = new Set<string>()): string[] {
  const ids: string[] = [];
  // A stack of our own: outlines from imports can be deeper than calls may nest.
  const rest = [zib];
  while (rest.length > 0) {
    const next = rest.pop()!;
    if (visited.has(next._id)) continue;
    visited.add(next._id);
    if (next !== zib) ids.push(next._id);
    // The stack is taken from its end, so the children go on in reverse to come off in order. With
    // `a` above `b`, the children of `a` land on top of `b`, which waits until that subtree is
    // done. `reverse` changes the array in place, so `childrenOf` must hand over a new one, as the
    // filtered lists of its callers are.
    rest.push(...childrenOf(next).reverse());
  }
  return ids;
}

function hasKey(text: string) {
  // Trimmed once for all children that are compared. The whole key has to match, and case counts.
  const wanted = text.trim();
  return (zib: ZibObject) => RichTextStore.toString(zib.key, { knowledgeBaseId: zib.owner }).trim() === wanted;
}

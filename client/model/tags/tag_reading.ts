/*
 * Answers which tags a Zib has and which instances a tag has. Upwards, the answer comes from the
 * Zib's own record, where each tag has an entry with a flag. Downwards, it comes from a cached
 * list of instance ids or from the graph, and the async methods await the loading of these before
 * they read them. The lists that go further than one step hand a one-step method to `reachable` or
 * `reachableAsync`, which follow it and keep a shared set of the ids met so far.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { SearchPortalOrder } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { FindOptions } from "#client/storage/documents/document_collection.ts";
import { askGraph, dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/**
 * A tag is a Zib that others, its instances, name as their type parent. Tags can have tags themselves; the transitive
 * lists hold each of them once, also where tags form a circle.
 */
export interface TagReading {
  typeParentIds(): string[];
  allTypeParents(): string[];
  /**
   * Null and undefined give false, so `isTaggedWithParent` can pass a parent id without checking
   * it.
   */
  typeParentsInclude(tagId: string | null | undefined): boolean;
  isTaggedWithParent(): boolean;
  typeParentZib(options?: FindOptions): ZibObject[];
  typeParentZibAsync(): Promise<ZibObject[]>;
  explicitTypeParentZibAsync(): Promise<ZibObject[]>;
  typeParentZibAsyncReactive(options?: FindOptions): ZibObject[];
  /**
   * `visited` is both input and output: ids already in it are left out along with the way through
   * them, and the ids found are added to the caller's own set.
   */
  allTypeAncestorZib(visited?: Set<string>, options?: FindOptions): ZibObject[];
  allTypeAncestorZibAsync(visited?: Set<string>): Promise<ZibObject[]>;
  allTypeAncestorZibAsyncReactive(visited?: Set<string>, options?: FindOptions): ZibObject[];

  typeChildrenZib(options?: FindOptions): ZibObject[];
  typeChildrenZibAsync(): Promise<ZibObject[]>;
  typeChildrenZibAsyncReactive(): ZibObject[];
  typeChildrenZibIdsAsync(): Promise<string[]>;
  typeChildrenZibIdsAsyncReactive(): string[];
  tagChildrenNumberIds(): number[];
  numTypeChildrenZib(): number;
  /** Also the instances of instances. */
  allTypeDescendantsZib(visited?: Set<string>): ZibObject[];
  allTypeDescendantsZibAsync(visited?: Set<string>): Promise<ZibObject[]>;
  allTypeDescendantsZibAsyncReactive(visited?: Set<string>): ZibObject[];

  /** The nearest of the Zib itself and those above it that is used as a tag. */
  getTagForSlot(): ZibObject | null;
  /** The nearest ancestor that is no property. */
  getTagThisIsASlotFor(): ZibObject | null;
  getTagNameAsString(): string;
  /** Whether the Zib is a portal that lists the instances of a tag without their outline. */
  isTagList(): boolean;
  /** Whether the editor shows the controls of a tag. */
  showTagUI(): boolean;
}

declare module "../zib/zib_object.ts" {
  // Merges the signatures into the type of every Zib, while the call of `defineZibMethods` below
  // supplies the bodies. A new method needs both.
  interface ZibObject extends TagReading {}
}

const { SEARCH_PORTAL_ORDER, TYPE_PARENT_DICT } = ZibFieldKeys;
const { TYPE_CHILDREN_LAZY_CACHE } = LazyCacheFields;
const { Slot, TagTemplate, UsedAsTag } = BuiltInPowerupCode;

defineZibMethods<TagReading>(
  {},
  {
    typeParentIds() {
      dependOnFields(this, TYPE_PARENT_DICT);
      const tags = this[TYPE_PARENT_DICT] ?? {};
      // Having an entry is not enough, since `removeTypeParent` sets the flag to false and leaves
      // the key. With entries a (true) and b (false) the result is only a.
      return Object.keys(tags).filter((id) => tags[id]?.t);
    },
    allTypeParents() {
      return this.typeParentIds();
    },
    typeParentsInclude(tagId) {
      dependOnFields(this, TYPE_PARENT_DICT);
      // Looks at the one entry instead of building the list of ids, with the same rule: an entry
      // whose flag is false counts as no tag.
      return !!tagId && !!this[TYPE_PARENT_DICT]?.[tagId]?.t;
    },
    isTaggedWithParent() {
      // True when the Zib stands directly below one of its own tags.
      return this.typeParentsInclude(this.parent);
    },
    typeParentZib(options) {
      return getZibCollection(this.owner).findMany(this.typeParentIds(), options);
    },
    typeParentZibAsync() {
      return getZibCollection(this.owner).findManyAsync(this.typeParentIds());
    },
    explicitTypeParentZibAsync() {
      return this.typeParentZibAsync();
    },
    typeParentZibAsyncReactive(options) {
      return getZibCollection(this.owner).findManyAsyncReactive(this.typeParentIds(), options);
    },
    allTypeAncestorZib(visited, options) {
      return reachable(this, (zib) => zib.typeParentZib(options), visited);
    },
    allTypeAncestorZibAsync(visited) {
      return reachableAsync(this, (zib) => zib.typeParentZibAsync(), visited);
    },
    allTypeAncestorZibAsyncReactive(visited, options) {
      return reachable(this, (zib) => zib.typeParentZibAsyncReactive(options), visited);
    },

    typeChildrenZib(options) {
      // Loads nothing first and names no field to depend on, unlike the async and reactive
      // variants below.
      return getZibCollection(this.owner).findMany(this[TYPE_CHILDREN_LAZY_CACHE], options);
    },
    async typeChildrenZibAsync() {
      await this.ensureLoadTagChildrenAsync();
      // Comes after the loading because `tagChildrenNumberIds` asks the graph at once and does not
      // wait.
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(this.tagChildrenNumberIds());
    },
    typeChildrenZibAsyncReactive() {
      return getZibCollection(this.owner).findManyAsyncReactive(this.typeChildrenZibIdsAsyncReactive());
    },
    async typeChildrenZibIdsAsync() {
      await this.ensureLoadTagChildrenAsync();
      // Read after the await, so that the list is the one that loading has left, not the one from
      // before.
      return this[TYPE_CHILDREN_LAZY_CACHE];
    },
    typeChildrenZibIdsAsyncReactive() {
      dependOnFields(this, TYPE_CHILDREN_LAZY_CACHE);
      return this[TYPE_CHILDREN_LAZY_CACHE];
    },
    tagChildrenNumberIds() {
      // These are the graph's numbers, not record ids: they fit `findManyFromNumberIdsAsync`, but
      // not `findMany`.
      return askGraph(this, [], (graph, id) => graph.tagChildrenNumberIds(id));
    },
    numTypeChildrenZib() {
      // The count itself comes from the graph and is no field of the record, so the dependency is
      // put on the cached list of instances instead.
      dependOnFields(this, TYPE_CHILDREN_LAZY_CACHE);
      return askGraph(this, 0, (graph, id) => graph.getNumTypeChildren(id));
    },
    allTypeDescendantsZib(visited) {
      return reachable(this, (zib) => zib.typeChildrenZib(), visited);
    },
    allTypeDescendantsZibAsync(visited) {
      return reachableAsync(this, (zib) => zib.typeChildrenZibAsync(), visited);
    },
    allTypeDescendantsZibAsyncReactive(visited) {
      return reachable(this, (zib) => zib.typeChildrenZibAsyncReactive(), visited);
    },

    getTagForSlot() {
      // Begins with the Zib itself, so a tag gives itself as the answer.
      return this.firstInclusiveZibOrAncestorMatchingPredicate((zib) => zib.hasPowerup(UsedAsTag));
    },
    getTagThisIsASlotFor() {
      // Either mark makes a property: the powerup or the deprecated field. Properties nested in
      // properties are all passed over until something else is found.
      const isProperty = (zib: ZibObject) =>
        zib.hasPowerup(Slot) || !!zib[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_PROPERTY];
      return this.firstAncestorMatchingPredicate((zib) => !isProperty(zib));
    },
    getTagNameAsString() {
      // The substitute is for display and sorting. Lookup by name in `TagsByName` reads the key
      // directly and so does not meet it.
      return this.getKeyAsString() || translate("Untitled Tag");
    },
    isTagList() {
      return this[SEARCH_PORTAL_ORDER] === SearchPortalOrder.FLAT_LIST;
    },
    showTagUI() {
      // Has to come first: the tag of a simple table gets no controls even when it has instances,
      // which the next line would otherwise accept.
      if (this.isSimpleTableTag()) return false;
      if (this.numTypeChildrenZib() > 0) return true;
      if (this.hasPowerup(UsedAsTag) && this.parentZib()?.representsPowerup(UsedAsTag)) return true;
      // A template or a property among the children is enough, even before the tag has its first
      // instance.
      return this.anyChildHasPowerup(TagTemplate) || this.anyChildHasPowerup(Slot);
    },
  },
);

/** Depth first, each Zib once. The Zib itself only where a circle leads back to it. */
function reachable(
  zib: ZibObject,
  next: (zib: ZibObject) => ZibObject[],
  visited: Set<string> = new Set(),
): ZibObject[] {
  // Each branch is finished before the next sibling is looked at. If z has tags a and c, a has b,
  // and b has a and c, the walk takes a, b and c, skips a on the way, and then skips the c of z:
  // the result is a, b, c.
  return next(zib).flatMap((other) => {
    if (visited.has(other._id)) return [];
    // Marked before going deeper; otherwise a circle of tags would never end.
    visited.add(other._id);
    return [other, ...reachable(other, next, visited)];
  });
}

async function reachableAsync(
  zib: ZibObject,
  next: (zib: ZibObject) => Promise<ZibObject[]>,
  visited: Set<string> = new Set(),
): Promise<ZibObject[]> {
  // Filtering and marking happen without an await between them, so branches that run at the same
  // time cannot both take a Zib that one of them has marked.
  const others = (await next(zib)).filter(({ _id }) => !visited.has(_id));
  for (const { _id } of others) visited.add(_id);
  // All siblings are marked by now, so one that can also be reached through another keeps its
  // place as a sibling.
  const beyond = await Promise.all(others.map((other) => reachableAsync(other, next, visited)));
  // `Promise.all` keeps the order of its input, so `beyond[i]` belongs to `others[i]` whichever
  // branch ended first.
  return others.flatMap((other, i) => [other, ...beyond[i]!]);
}

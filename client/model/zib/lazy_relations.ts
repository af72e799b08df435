import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { type LazyCacheField, LazyCacheFields } from "#client/records/zib_fields.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getZibCollection, numberIdOrWarn } from "./zib_lookup.ts";
import { defineZibMethods, ZibObject } from "./zib_object.ts";

/**
 * What the graph index knows of a Zib as if it were fields of it: its children, what is tagged with it, what refers to it
 * and the portals that include it. Reading one starts loading what memory lacks; a reader that depends on the field
 * through `refind` is woken when it has come, and again when it changes.
 */
export interface LazyRelations {
  readonly [LazyCacheFields.CHILDREN_LAZY_CACHE]: string[];
  readonly [LazyCacheFields.TYPE_CHILDREN_LAZY_CACHE]: string[];
  readonly [LazyCacheFields.KEY_REFERENCES_LAZY_CACHE]: string[];
  readonly [LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE]: string[];
  readonly [LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE]: string[];

  ensureLoadChildrenIdsAsync(): Promise<void>;
  ensureLoadReferencesAsync(): Promise<void>;
  ensureLoadTagChildrenAsync(): Promise<void>;
}

declare module "./zib_object.ts" {
  interface ZibObject extends LazyRelations {}
}

/** Loads a relation of each Zib once, whoever asks. */
class LoadOnce {
  /** How many loads have begun. */
  count = 0;
  private readonly loads = new PromiseMap<string, void>();

  constructor(
    private readonly name: string,
    private readonly fields: readonly LazyCacheField[],
    /** Answers whether there was anything. */
    private readonly load: (graph: TinyGraph, numberId: number) => Promise<boolean>,
  ) {}

  has(zib: ZibObject): boolean {
    return this.loads.has(keyOf(zib));
  }

  ensure(zib: ZibObject): Promise<void> {
    return this.loads.getOrAsk(keyOf(zib), () => this.run(zib));
  }

  markLoaded(zib: ZibObject): void {
    this.loads.set(keyOf(zib), Promise.resolve());
  }

  private async run(zib: ZibObject): Promise<void> {
    this.count++;
    const numberId = numberIdOrWarn(zib, this.name);
    if (!numberId) return;
    if (!(await this.load(await zib.getTinyGraphAsync(), numberId))) return;
    const { ReactiveStore } = getZibCollection(zib.owner);
    ReactiveStore.externalTriggerDepForDoc(zib._id, this.name);
    for (const field of this.fields) ReactiveStore.externalTriggerDepForDocByKey(zib._id, field);
  }
}

const keyOf = (zib: ZibObject) => `${zib.owner}.${zib._id}`;

const children = new LoadOnce("loadChildrenAsync", [LazyCacheFields.CHILDREN_LAZY_CACHE], async (graph, id) => {
  return (await graph.getUnsortedChildrenAsync(id)).length > 0;
});
const tagChildren = new LoadOnce(
  "loadTagChildrenAsync",
  [LazyCacheFields.TYPE_CHILDREN_LAZY_CACHE],
  async (graph, id) => {
    return (await graph.getTagChildrenAsync(id)).length > 0;
  },
);
const references = new LoadOnce(
  "loadReferencesAsync",
  [LazyCacheFields.KEY_REFERENCES_LAZY_CACHE, LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE],
  async (graph, id) => {
    const found = await Promise.all([graph.getBackKeyReferencesAsync(id), graph.getBackValueReferencesAsync(id)]);
    return found.some((ids) => ids.length > 0);
  },
);

const portals = new LoadOnce(
  "loadPortalsAsync",
  [LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE],
  async (graph, id) => {
    return (await graph.getPortalsWithThisAsync(id)).length > 0;
  },
);

/** For reports on how the window is: many of them make it slow. */
export const countFetchedRelations = () => ({
  numReferencesFetched: references.count,
  numTagChildrenFetched: tagChildren.count,
  numChildrenFetched: children.count,
});

/** For bulk readers that have brought the references and tagged Zibs of all of them into memory themselves. */
export function markRelationsLoaded(zibs: readonly ZibObject[]): void {
  for (const zib of zibs) {
    references.markLoaded(zib);
    tagChildren.markLoaded(zib);
  }
}

export function markChildrenLoaded(zibs: readonly ZibObject[]): void {
  for (const zib of zibs) children.markLoaded(zib);
}

defineRelation(LazyCacheFields.CHILDREN_LAZY_CACHE, (graph, id) => graph.orderedChildren(id));
defineRelation(LazyCacheFields.TYPE_CHILDREN_LAZY_CACHE, (graph, id) => graph.getTagChildIds(id), tagChildren);
defineRelation(LazyCacheFields.KEY_REFERENCES_LAZY_CACHE, (graph, id) => graph.getBackKeyReferenceIds(id), references);
defineRelation(
  LazyCacheFields.VALUE_REFERENCES_LAZY_CACHE,
  (graph, id) => graph.getBackValueReferenceIds(id),
  references,
);
defineRelation(
  LazyCacheFields.DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE,
  (graph, id) => graph.getLinksOfTypeMustBeInPresentCache(id, LinkType.PORTALS_WITH_THIS),
  portals,
);

/** Not enumerable: else logging or comparing a Zib would start loads. */
function defineRelation(
  field: LazyCacheField,
  read: (graph: TinyGraph, numberId: number) => string[],
  loadOnce?: LoadOnce,
): void {
  Object.defineProperty(ZibObject.prototype, field, {
    get(this: ZibObject) {
      const numberId = this[X_NUMBER_ID];
      if (!numberId) return [];
      if (loadOnce && !loadOnce.has(this)) void loadOnce.ensure(this);
      return read(this.getTinyGraph(), numberId);
    },
  });
}

defineZibMethods<Omit<LazyRelations, LazyCacheField>>(
  {},
  {
    ensureLoadChildrenIdsAsync() {
      return children.ensure(this);
    },
    ensureLoadReferencesAsync() {
      return references.ensure(this);
    },
    ensureLoadTagChildrenAsync() {
      return tagChildren.ensure(this);
    },
  },
);

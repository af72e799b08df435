/*
 * Builds list reads, reads by number id and access to the graph on the single reads that a
 * subclass supplies. A list method runs the matching single read for each id and passes the
 * results through present, so what is found keeps the order of the ids, and an undefined list
 * gives an empty one. The variants differ in the single read they use: direct, awaited or
 * reactive.
 */
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import type { TinyGraph } from "../tinygraph/tiny_graph.ts";
import type { FindOptions, Selector } from "./document_collection.ts";
import type { Linker } from "./linker.ts";

/** What follows from reading one document and from having a linker. Missing documents are left out of lists. */
export abstract class CollectionReads<T> {
  abstract findOne(selector: Selector, options?: FindOptions): T | undefined;
  abstract findOneAsync(selector: Selector, options?: FindOptions): Promise<T | undefined>;
  abstract findOneAsyncReactive(selector: Selector, options?: FindOptions): T | undefined;
  abstract findOneFromNumberIdAsync(numberId: number | undefined, options?: FindOptions): Promise<T | undefined>;
  abstract findOneFromNumberIdAsyncReactive(numberId: number | undefined, options?: FindOptions): T | undefined;

  abstract readonly owner: KnowledgeBaseId;
  /** Present once it is built, in collections that the graph index knows. */
  abstract tinyGraphLinker?: Linker;
  abstract getTinyGraphLinker(): Promise<Linker | undefined>;
  protected abstract isGraphLoadedReactive(): boolean;

  findMany(ids: string[] | undefined, options?: FindOptions): T[] {
    return present(ids?.map((id) => this.findOne(id, options)));
  }

  async findManyAsync(ids: string[] | undefined, options?: FindOptions): Promise<T[]> {
    // The reads run side by side, and if one rejects, the whole call rejects.
    return present(await Promise.all(ids?.map((id) => this.findOneAsync(id, options)) ?? []));
  }

  findManyAsyncReactive(ids: string[] | undefined, options?: FindOptions): T[] {
    return present(ids?.map((id) => this.findOneAsyncReactive(id, options)));
  }

  findOneFromNumberId(numberId: number | undefined, options?: FindOptions): T | undefined {
    // Zero counts as no number, just like undefined.
    if (!numberId) return undefined;
    // useIndex comes last, so it overrides one that the caller passes in options.
    return this.findOne({ [X_NUMBER_ID]: numberId }, { ...options, useIndex: X_NUMBER_ID });
  }

  findManyFromNumberIds(numberIds: number[] | undefined, options?: FindOptions): T[] {
    return present(numberIds?.map((numberId) => this.findOneFromNumberId(numberId, options)));
  }

  async findManyFromNumberIdsAsync(numberIds: number[] | undefined, options?: FindOptions): Promise<T[]> {
    const found = numberIds?.map((numberId) => this.findOneFromNumberIdAsync(numberId, options));
    return present(await Promise.all(found ?? []));
  }

  findManyFromNumberIdsAsyncReactive(numberIds: number[] | undefined, options?: FindOptions): T[] {
    return present(numberIds?.map((numberId) => this.findOneFromNumberIdAsyncReactive(numberId, options)));
  }

  /**
   * For callers that cannot wait: the linker must already be built, for instance by an earlier
   * await of getTinyGraphAsync.
   */
  getTinyGraphSyncOrThrow(): TinyGraph {
    if (!this.tinyGraphLinker) throw new Error(`TinyGraph not loaded yet ${this.owner}`);
    return this.tinyGraphLinker.tinyGraph;
  }

  async getTinyGraphAsync(): Promise<TinyGraph | undefined> {
    return (await this.getTinyGraphLinker())?.tinyGraph;
  }

  /**
   * Gives undefined until the graph is loaded, even if the linker is already there.
   */
  getTinyGraphAsyncReactive(): TinyGraph | undefined {
    return this.isGraphLoadedReactive() ? this.tinyGraphLinker?.tinyGraph : undefined;
  }
}

/**
 * The result can be shorter than the list of ids, so positions need not match: for a, b, c with b
 * missing it holds a and c. An id given twice yields its document twice.
 */
function present<T>(results: (T | undefined)[] = []): T[] {
  return results.filter((result) => result !== undefined);
}

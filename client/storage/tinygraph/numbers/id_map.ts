import type { DocumentCollection } from "../../documents/document_collection.ts";
import type { RemoveLinkOptions } from "../../documents/linker.ts";
import { BatchedLookups } from "../../documents/stored/batched_lookups.ts";
import { type NodeIds, NodeStatus } from "../core/node_ids.ts";
import type { IdLookup } from "./id_lookup.ts";
import { MissingIdStore } from "./missing_id_store.ts";
import type { NumberPool } from "./number_id_allocator.ts";

/**
 * From the string ids of one collection to their numbers in the graph and back. It knows what this thread has used so far;
 * the rest stands in the local store.
 */
export class TinyGraphIdMap implements NumberPool {
  readonly missingIdStore: MissingIdStore;
  collection?: DocumentCollection;

  private readonly numberIds = new Map<string, number>();
  private readonly stringIds: (string | undefined)[] = [];
  /**
   * Freed or given away by this thread, or not found: the local store knows nothing newer. They are in the map if anybody
   * uses them.
   */
  private readonly changedStringIds = new Set<string>();
  private readonly changedNumberIds = new Set<number>();

  private readonly meetings = new BatchedLookups<string>(async (ids) => {
    await this.getPossiblyMissingNumberIds(ids);
  });

  constructor(
    readonly collectionName: string,
    /** Loading a stored graph puts another one in place. */
    private readonly idsOfGraph: () => NodeIds,
    private readonly setStatus: (id: string, numberId: number, status: NodeStatus) => void,
    private readonly lookup: IdLookup,
  ) {
    this.missingIdStore = new MissingIdStore(collectionName);
  }

  setCollection(collection: DocumentCollection): void {
    this.collection = collection;
  }

  private get ids(): NodeIds {
    return this.idsOfGraph();
  }

  get size(): number {
    return this.numberIds.size;
  }

  get lastNumberId(): number {
    return this.ids.last;
  }

  nextUnusedNumberId(from: number): number {
    return this.ids.nextFree((numberId) => this.changedNumberIds.has(numberId), from);
  }

  getNumberIdFromCache(id: string): number | undefined {
    return this.numberIds.get(id);
  }

  getStringIdFromCache(numberId: number): string | undefined {
    return this.stringIds[numberId];
  }

  getNumberIdFromCacheOrThrow(id: string, reason: string): number {
    const numberId = this.numberIds.get(id);
    if (numberId === undefined) throw new Error(`No number id is known for ${id} (${reason})`);
    return numberId;
  }

  getNumberIdsFromCacheOrThrow(ids: readonly string[], reason: string): number[] {
    return ids.map((id) => this.getNumberIdFromCacheOrThrow(id, reason));
  }

  /** Leaves out what is not in the map. */
  getOnlyPresentStringIdsFromCache(numberIds: readonly number[]): string[] {
    return numberIds.flatMap((numberId) => this.stringIds[numberId] ?? []);
  }

  isPresent(numberId: number): boolean {
    return this.ids.isPresent(numberId);
  }

  /** One entry for each number: its id, or nothing when its document is not here. */
  async getPresentStringIdsAsync(numberIds: readonly number[], reason: string): Promise<(string | undefined)[]> {
    const isUnknown = (numberId: number) =>
      this.isPresent(numberId) && this.stringIds[numberId] === undefined && !this.changedNumberIds.has(numberId);
    const unknown = [...new Set(numberIds.filter(isUnknown))];
    if (unknown.length > 0) {
      const found = await this.lookup.stringIds(unknown);
      for (const [index, id] of found.entries()) this.rememberStored(id, unknown[index], reason);
    }
    return numberIds.map((numberId) => (this.isPresent(numberId) ? this.stringIds[numberId] : undefined));
  }

  async getPresentStringIdAsync(numberId: number, reason: string): Promise<string | undefined> {
    return (await this.getPresentStringIdsAsync([numberId], reason))[0];
  }

  /** One entry for each id: its number, or nothing when its document is not here. */
  async getPresentNumberIdsAsync(ids: readonly string[]): Promise<(number | undefined)[]> {
    const numberIds = await this.getPossiblyMissingNumberIds(ids);
    return numberIds.map((numberId) => (numberId !== undefined && this.isPresent(numberId) ? numberId : undefined));
  }

  async getPresentNumberIdAsync(id: string): Promise<number | undefined> {
    return (await this.getPresentNumberIdsAsync([id]))[0];
  }

  /** Also of documents that are only named. Not to be used for writing. */
  async getPossiblyMissingNumberIdAsync__DANGEROUS__(id: string): Promise<number | undefined> {
    return (await this.getPossiblyMissingNumberIds([id]))[0];
  }

  /** `remember`: later reads from the cache find them. */
  async getPossiblyMissingNumberIds(ids: readonly string[], remember = true): Promise<(number | undefined)[]> {
    const unknown = [...new Set(ids.filter((id) => !this.numberIds.has(id) && !this.changedStringIds.has(id)))];
    const found = new Map<string, number>();
    if (unknown.length > 0) {
      const numberIds = await this.lookup.numberIds(unknown);
      for (const [index, numberId] of numberIds.entries()) {
        const id = unknown[index]!;
        if (numberId === undefined) this.changedStringIds.add(id);
        if (numberId === undefined || this.changedNumberIds.has(numberId)) continue;
        found.set(id, numberId);
        if (remember) this.rememberStored(id, numberId, "lookup");
      }
    }
    return ids.map((id) => this.numberIds.get(id) ?? found.get(id));
  }

  /** Many calls share one look into the local store. Afterwards the number of the id is known, or that it has none. */
  meet(id: string): Promise<void> {
    return this.numberIds.has(id) || this.changedStringIds.has(id)
      ? Promise.resolve()
      : this.meetings.ensureFetched(id);
  }

  /** Both must belong together from now on. The node must be in use. */
  storeIdInMemoryCache(id: string, numberId: number, reason: string, debug = ""): void {
    if (!this.ids.isUsed(numberId)) {
      throw new Error(
        `Trying to store a Zib in cache that's not present or missing ${id} num=${numberId} reason=${reason} ` +
          `loadStatus=${this.ids.status[numberId]} sqlStringInvalidated=${this.changedStringIds.has(id)} ` +
          `sqlNumberInvalidated=${this.changedNumberIds.has(numberId)} cacheEntries=${this.size} debug=${debug}`,
      );
    }
    const formerId = this.stringIds[numberId];
    if (formerId === id) return;
    const formerNumberId = this.numberIds.get(id);
    if (formerId !== undefined) this.numberIds.delete(formerId);
    if (formerNumberId !== undefined) this.stringIds[formerNumberId] = undefined;
    this.numberIds.set(id, numberId);
    this.stringIds[numberId] = id;
  }

  /** For a pair that the local store does not have yet. */
  storeNewId(id: string, numberId: number, reason: string): void {
    this.changedStringIds.add(id);
    this.changedNumberIds.add(numberId);
    this.storeIdInMemoryCache(id, numberId, reason);
  }

  /** Frees the number. One whose id nobody can tell any more stays taken: its stored row could not be removed. */
  onRemoveTurnNodeIntoHole(numberId: number, _options?: RemoveLinkOptions): void {
    const id = this.stringIds[numberId];
    if (id === undefined) return;
    this.setStatus(id, numberId, NodeStatus.HOLE);
    this.numberIds.delete(id);
    this.stringIds[numberId] = undefined;
    this.changedStringIds.add(id);
    this.changedNumberIds.add(numberId);
  }

  /** Before a graph loads: whom the links to documents mean that are not here. */
  async loadMissingIds(reserve: (numberId: number) => void): Promise<void> {
    for (const { _id, x } of await this.lookup.missingIds()) {
      reserve(x);
      if (!this.ids.isUsed(x)) this.ids.set(x, NodeStatus.MISSING);
      this.storeIdInMemoryCache(_id, x, "missing ids");
    }
  }

  /** Frees the memory of pairs that the local store can tell again. */
  forgetStoredIds(): void {
    for (const [id, numberId] of this.numberIds) {
      if (!this.isPresent(numberId) || this.changedStringIds.has(id)) continue;
      this.numberIds.delete(id);
      this.stringIds[numberId] = undefined;
    }
  }

  private rememberStored(id: string | undefined, numberId: number | undefined, reason: string): void {
    if (id === undefined || numberId === undefined) return;
    // Others may have written while the local store was read.
    if (this.numberIds.has(id) || this.stringIds[numberId] !== undefined || !this.ids.isUsed(numberId)) return;
    this.storeIdInMemoryCache(id, numberId, reason);
  }
}

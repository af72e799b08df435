import { waitOneTick } from "#client/runtime/waiting/sleep.ts";

/**
 * Gathers the lookups of one tick into one read of the local store. Each key is read once: whether it was found or not,
 * the store holds nothing newer than memory afterwards.
 */
export class BatchedLookups<K> {
  private readonly fetched = new Set<K>();
  private readonly underWay = new Map<K, Promise<void>>();
  private next?: { keys: K[]; done: Promise<void> };

  constructor(private readonly load: (keys: K[]) => Promise<void>) {}

  /** Resolves once the store was asked for the key. */
  async ensureFetched(key: K): Promise<void> {
    if (this.fetched.has(key)) return;
    let done = this.underWay.get(key);
    if (!done) {
      this.next ??= this.startBatch();
      this.next.keys.push(key);
      done = this.next.done;
      this.underWay.set(key, done);
    }
    await done;
  }

  wasFetched(key: K): boolean {
    return this.fetched.has(key);
  }

  isUnderWay(key: K): boolean {
    return this.underWay.has(key);
  }

  /** For a document that left memory: the next lookup reads it again. */
  forget(key: K): void {
    this.fetched.delete(key);
  }

  private startBatch(): { keys: K[]; done: Promise<void> } {
    const keys: K[] = [];
    return { keys, done: this.runBatch(keys) };
  }

  private async runBatch(keys: K[]): Promise<void> {
    await waitOneTick();
    this.next = undefined;
    try {
      await this.load(keys);
      for (const key of keys) this.fetched.add(key);
    } finally {
      for (const key of keys) this.underWay.delete(key);
    }
  }
}

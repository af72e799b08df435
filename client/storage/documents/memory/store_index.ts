import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";

/**
 * The ids of the documents that have a value in one top-level field. Only truthy values are listed. Readers of a value
 * are woken when a document gains or loses it.
 */
export class StoreIndex {
  /** Most values are those of one document only, and thousands of sets take long to make. */
  private readonly idsByValue = new Map<unknown, string | Set<string>>();
  private readers = new KeyedDependencies<unknown>();

  constructor(readonly field: string) {}

  depend(value: unknown): void {
    this.readers.depend(value);
  }

  hasReaders(value: unknown): boolean {
    return Boolean(value) && this.readers.hasDependents(value);
  }

  /** In the order in which they were listed. */
  idsWithValue(value: unknown): Iterable<string> {
    const ids = this.idsByValue.get(value) ?? [];
    return typeof ids === "string" ? [ids] : ids;
  }

  add(id: string, value: unknown): void {
    if (!value) return;
    const ids = this.idsByValue.get(value);
    if (!ids) this.idsByValue.set(value, id);
    else if (typeof ids !== "string") ids.add(id);
    else if (ids !== id) this.idsByValue.set(value, new Set([ids, id]));
    this.readers.changed(value);
  }

  remove(id: string, value: unknown): void {
    if (!value) return;
    this.forget(id, value);
    this.readers.changed(value);
  }

  /** Unlists without waking anybody: the document still exists, only not in memory. */
  forget(id: string, value: unknown): void {
    const ids = this.idsByValue.get(value);
    const isLast = typeof ids === "string" ? ids === id : ids?.delete(id) && ids.size === 0;
    if (isLast) this.idsByValue.delete(value);
  }

  clear(): void {
    this.idsByValue.clear();
    this.readers = new KeyedDependencies();
  }
}

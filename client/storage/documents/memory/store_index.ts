import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";

/**
 * The ids of the documents that have a value in one top-level field. Only truthy values are listed. Readers of a value
 * are woken when a document gains or loses it.
 */
export class StoreIndex {
  private readonly idsByValue = new Map<unknown, Set<string>>();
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
    return this.idsByValue.get(value) ?? [];
  }

  add(id: string, value: unknown): void {
    if (!value) return;
    const ids = this.idsByValue.get(value);
    if (ids) ids.add(id);
    else this.idsByValue.set(value, new Set([id]));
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
    if (ids?.delete(id) && ids.size === 0) this.idsByValue.delete(value);
  }

  clear(): void {
    this.idsByValue.clear();
    this.readers = new KeyedDependencies();
  }
}

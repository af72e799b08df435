import { currentComputation, Dependency } from "./computation.ts";

/** One dependency for each key that somebody watches, and none for the others. */
export class KeyedDependencies<K> {
  private readonly dependenciesByKey = new Map<K, Dependency>();

  /** `onUnused` is told when the last reader of a key goes. */
  constructor(private readonly onUnused?: (key: K) => void) {}

  depend(key: K): void {
    if (!currentComputation()) return;
    let dependency = this.dependenciesByKey.get(key);
    if (!dependency) {
      dependency = new Dependency(() => {
        this.dependenciesByKey.delete(key);
        this.onUnused?.(key);
      });
      this.dependenciesByKey.set(key, dependency);
    }
    dependency.depend();
  }

  changed(key: K, reason?: unknown): void {
    this.dependenciesByKey.get(key)?.changed(reason);
  }

  changedAll(reason?: unknown): void {
    for (const dependency of this.dependenciesByKey.values()) dependency.changed(reason);
  }

  hasDependents(key: K): boolean {
    return this.dependenciesByKey.has(key);
  }
}

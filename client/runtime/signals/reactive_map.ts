import { Dependency } from "./computation.ts";
import { KeyedDependencies } from "./keyed_dependencies.ts";
import { isSameSimpleValue } from "./reactive_var.ts";

/** A map whose `get` and `has` wake for changes of their own key only; its listings wake for every change. */
export class ReactiveMap<K, V> {
  private readonly values = new Map<K, V>();
  private readonly readersByKey = new KeyedDependencies<K>();
  private readonly readersOfAll = new Dependency();

  constructor(readonly name = "") {}

  get(key: K): V | undefined {
    this.readersByKey.depend(key);
    return this.values.get(key);
  }

  getNonReactive(key: K): V | undefined {
    return this.values.get(key);
  }

  has(key: K): boolean {
    this.readersByKey.depend(key);
    return this.values.has(key);
  }

  set(key: K, value: V): void {
    const isSame = this.values.has(key) && isSameSimpleValue(this.values.get(key), value);
    this.values.set(key, value);
    if (!isSame) this.changed(key);
  }

  delete(key: K): boolean {
    const existed = this.values.delete(key);
    if (existed) this.changed(key);
    return existed;
  }

  keys(): K[] {
    this.readersOfAll.depend();
    return [...this.values.keys()];
  }

  entries(): [K, V][] {
    this.readersOfAll.depend();
    return [...this.values];
  }

  get size(): number {
    this.readersOfAll.depend();
    return this.values.size;
  }

  /** Empties the map. Whoever still watches a key reads it again and finds nothing. */
  clearAllIncludingDeps(): void {
    this.values.clear();
    this.readersByKey.changedAll(this.name);
    this.readersOfAll.changed(this.name);
  }

  private changed(key: K): void {
    this.readersByKey.changed(key, this.name);
    this.readersOfAll.changed(this.name);
  }
}

import { WaitableFlag } from "../waiting/waitable_flag.ts";

/** Makes the value of a key on its first use. */
export class LazyKeyedMap<K, V> {
  private readonly values = new Map<K, V>();

  constructor(private readonly make: (key: K) => V) {}

  get(key: K): V {
    let value = this.values.get(key);
    if (value === undefined && !this.values.has(key)) {
      value = this.make(key);
      this.values.set(key, value);
    }
    return value as V;
  }

  delete(key: K): boolean {
    return this.values.delete(key);
  }

  clear(): void {
    this.values.clear();
  }

  entries(): IterableIterator<[K, V]> {
    return this.values.entries();
  }
}

/** One flag for each key, named after the map and the key. */
export class NamedFlagMap extends LazyKeyedMap<string | number, WaitableFlag> {
  constructor(name: string) {
    super((key) => new WaitableFlag(`${name}.${key}`));
  }
}

import { useId, useLayoutEffect } from "react";

/** Places where mounted components leave something that others look up, without a way through the component tree. */
export class KeyedRegistry<Value> {
  private readonly valuesByKey = new Map<string, Map<string, Value>>();

  /** All values, in the order in which their keys came. A value that is a list gives its items. */
  values(): FlatArray<Value[], 1>[] {
    return [...this.valuesByKey.values()].flatMap((values) => [...values.values()]).flat();
  }

  valuesOf(key: string): Value[] {
    return [...(this.valuesByKey.get(key)?.values() ?? [])];
  }

  set(key: string, owner: string, value: Value): void {
    let values = this.valuesByKey.get(key);
    if (!values) {
      values = new Map();
      this.valuesByKey.set(key, values);
    }
    values.set(owner, value);
  }

  delete(key: string, owner: string): void {
    const values = this.valuesByKey.get(key);
    values?.delete(owner);
    if (values?.size === 0) this.valuesByKey.delete(key);
  }
}

/** Keeps the value registered while the component is shown and `isEnabled` holds. */
export function useKeyedRegistration<Value>(
  registry: KeyedRegistry<Value>,
  key: string,
  value: Value,
  isEnabled = true,
): void {
  const owner = useId();
  // Before other effects run, so that they find it.
  useLayoutEffect(() => {
    if (isEnabled) registry.set(key, owner, value);
  });
  useLayoutEffect(() => {
    if (isEnabled) return () => registry.delete(key, owner);
  }, [registry, key, owner, isEnabled]);
}

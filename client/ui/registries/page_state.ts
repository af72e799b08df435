import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useReactive } from "../hooks/use_reactive.ts";

const valuesByKey = new Map<unknown, unknown>();

/** The value that the first caller of the key made. It stays until the page reloads. */
function getOrCreateGlobal<T>(key: unknown, create: () => T): T {
  if (!valuesByKey.has(key)) valuesByKey.set(key, create());
  return valuesByKey.get(key) as T;
}

/**
 * State that outlives its components, until the page reloads: the tab that a panel showed last. The first caller of a
 * key decides the value that it begins with.
 */
export function useStatePersistedGlobal<T>(key: string, initial: T): [T, (value: T) => void] {
  const name = `useStatePersistedGlobal.${key}`;
  const variable = getOrCreateGlobal(name, () => new ReactiveVar(initial, undefined, key));
  return [useReactive(() => variable.get(), [variable], name), (next) => variable.set(next)];
}

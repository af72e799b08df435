import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { useReactive } from "./use_reactive.ts";

const varsByKey = new Map<string, ReactiveVar<unknown>>();

/**
 * State that outlives its components, until the page reloads: the tab that a panel showed last. The first caller of a
 * key decides the value that it begins with.
 */
export function useStatePersistedGlobal<T>(key: string, initial: T): [T, (value: T) => void] {
  let variable = varsByKey.get(key) as ReactiveVar<T> | undefined;
  if (!variable) {
    variable = new ReactiveVar(initial, undefined, key);
    varsByKey.set(key, variable as ReactiveVar<unknown>);
  }
  const held = variable;
  const value = useReactive(() => held.get(), [held], `useStatePersistedGlobal.${key}`);
  return [value, (next) => held.set(next)];
}

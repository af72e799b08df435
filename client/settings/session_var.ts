import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { FastSessionStore } from "#client/storage/documents/settings_stores.ts";
import { frozen } from "./frozen.ts";

/** One named value of this page. It is neither stored nor shared with other windows. */
class SessionVar<T> {
  readonly defaultValue: T;

  constructor(
    readonly key: string,
    defaultValue: T,
  ) {
    this.defaultValue = frozen(defaultValue);
  }

  /** Reactive. */
  get(): T {
    return FastSessionStore.has(this.key) ? (FastSessionStore.get(this.key) as T) : this.defaultValue;
  }

  getNonReactive(): T {
    return Tracker.nonreactive(() => this.get());
  }

  set(value: T): void {
    FastSessionStore.set(this.key, value);
  }

  /** Reactive. */
  equals(value: T): boolean {
    return Object.is(this.get(), value);
  }

  /** In a view component: the value, and a new render whenever it changes. */
  useHook(name = this.key): T {
    return useTrackerReactive(() => this.get(), [this], name);
  }
}

/** One value for each Zib, deck or other id, made on first use. */
export type SessionVarFamily<T> = (id: string) => SessionVar<T>;

/** What `declareSession` makes a variable of. */
export class SessionValue<T> {
  constructor(
    readonly defaultValue: T,
    readonly key?: string,
  ) {}
}

export class SessionFamily<T> {
  constructor(
    readonly defaultValue: T,
    readonly key?: string,
  ) {}
}

type Declared<D> = {
  [Name in keyof D]: D[Name] extends SessionValue<infer T>
    ? SessionVar<T>
    : D[Name] extends SessionFamily<infer T>
      ? SessionVarFamily<T>
      : Declared<D[Name]>;
};

/** A variable's key is its place in the record, with dots, unless it declares another one. */
export function declareSession<D extends object>(declarations: D, prefix = ""): Declared<D> {
  const variables = Object.entries(declarations).map(([name, declared]) => {
    const path = prefix + name;
    if (declared instanceof SessionValue) return [name, new SessionVar(declared.key ?? path, declared.defaultValue)];
    if (declared instanceof SessionFamily) return [name, familyOf(declared.key ?? path, declared.defaultValue)];
    return [name, declareSession(declared, `${path}.`)];
  });
  return Object.fromEntries(variables);
}

function familyOf<T>(key: string, defaultValue: T): SessionVarFamily<T> {
  const variablesById = new LazyKeyedMap((id: string) => new SessionVar(`${key}.${id}`, defaultValue));
  return (id) => variablesById.get(id);
}

import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

export interface DeviceStoredValueOptions<T> {
  key: string;
  defaultValue: T;
  /** A stored value that fails it, of an older version perhaps, reads as the default. */
  isValid?: (value: unknown) => boolean;
}

/**
 * A value that the page has from its first moment on, before any store has loaded: what decides how the first screen looks.
 * It stays on this device, as JSON in the local storage. Other open windows keep theirs until they load again.
 */
export class DeviceStoredValue<T> {
  readonly key: string;
  readonly defaultValue: T;
  private readonly current: ReactiveVar<T>;

  constructor({ key, defaultValue, isValid = () => true }: DeviceStoredValueOptions<T>) {
    this.key = key;
    this.defaultValue = defaultValue;
    const stored = parse(readLocalStorage(key));
    const isUsable = stored !== undefined && isValid(stored);
    this.current = new ReactiveVar(isUsable ? (stored as T) : defaultValue, undefined, key);
  }

  /** Reactive. */
  get(): T {
    return this.current.get();
  }

  set(value: T): void {
    this.current.set(value);
    localStorageIfAny()?.setItem(this.key, JSON.stringify(value));
  }

  /** In a view component: the value, and a new render whenever it changes. */
  useValue(): T {
    return this.current.useHook();
  }
}

function parse(text: string | null): unknown {
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

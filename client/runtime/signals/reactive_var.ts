import { Dependency } from "./computation.ts";
import { useTrackerReactive } from "./tracker_hook.ts";

/** One value that wakes its readers when it is set to another one. */
export class ReactiveVar<T> {
  private readonly dependency = new Dependency();

  constructor(
    private value: T,
    private readonly isEqual: (before: T, after: T) => boolean = isSameSimpleValue,
    readonly name = "",
  ) {}

  get(): T {
    this.dependency.depend();
    return this.value;
  }

  getNonReactive(): T {
    return this.value;
  }

  set(value: T): void {
    const before = this.value;
    this.value = value;
    if (!this.isEqual(before, value)) this.dependency.changed(this.name);
  }

  /** In a view component: the value, and a new render whenever it changes. */
  useHook(name = this.name): T {
    return useTrackerReactive(() => this.get(), [this], name);
  }
}

/** Objects always count as changed: the same one may have been changed inside. */
export function isSameSimpleValue(before: unknown, after: unknown): boolean {
  return Object.is(before, after) && (before === null || typeof before !== "object") && typeof before !== "function";
}

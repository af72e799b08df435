import { useRef, useSyncExternalStore } from "react";
import { VIEW_PREFIX } from "#client/runtime/signals/performance_trackers.ts";
import { Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { isStaticRender } from "#client/runtime/signals/tracker_hook.ts";

/** How long a reading waits for its component to mount: React throws some renders away without a word. */
const MOUNT_GRACE_MS = 10_000;

/**
 * Runs `fn` reactively in the render and renders the component again whenever a source that it read changes, also when
 * the result is the same: an object may have changed inside. Without `deps` it reads anew at every render.
 * Start-up installs it with `setTrackerHookImplementation`.
 */
export function useReactive<T>(fn: () => T, deps: readonly unknown[] | undefined, name: string): T {
  if (isStaticRender()) return Tracker.nonreactive(fn);
  // biome-ignore-start lint/correctness/useHookAtTopLevel: a static render never turns into a live one
  const ref = useRef<Reading<T> | null>(null);
  ref.current ??= new Reading<T>(name);
  const reading = ref.current;
  useSyncExternalStore(reading.subscribe, reading.getVersion, reading.getVersion);
  // biome-ignore-end lint/correctness/useHookAtTopLevel: see above
  return reading.read(fn, deps);
}

/** The second name that callers may choose; both keep the same contract. */
export const useReactiveVariant = useReactive;

/**
 * The reading of one component. The function runs in the render and not in the flush, so that the row of a deleted note
 * never reads it again before its parent has removed the row. A read counts as a dependent from the render on, not from
 * the mount: a write between the two would be lost.
 */
class Reading<T> {
  private computation?: Computation;
  private value?: T;
  private deps?: readonly unknown[];
  private isFresh = false;
  private version = 0;
  private graceTimer?: ReturnType<typeof setTimeout>;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly name: string) {}

  read(fn: () => T, deps: readonly unknown[] | undefined): T {
    if (this.isFresh && this.computation && !this.computation.invalidated && areSameDeps(this.deps, deps)) {
      return this.value as T;
    }
    this.computation ??= this.start();
    this.isFresh = false;
    this.deps = deps;
    this.value = this.computation.track(fn);
    this.isFresh = true;
    return this.value;
  }

  subscribe = (listener: () => void): (() => void) => {
    clearTimeout(this.graceTimer);
    this.listeners.add(listener);
    // Let go meanwhile: nothing watches the sources, so render again.
    if (!this.computation) listener();
    return () => {
      this.listeners.delete(listener);
      if (this.listeners.size === 0) this.letGo("unmount");
    };
  };

  getVersion = (): number => this.version;

  private start(): Computation {
    if (this.listeners.size === 0) {
      clearTimeout(this.graceTimer);
      this.graceTimer = setTimeout(() => this.letGo("never mounted"), MOUNT_GRACE_MS);
    }
    const rerun = () => {
      this.version++;
      for (const listener of this.listeners) listener();
    };
    return new Computation(this.name, rerun, VIEW_PREFIX);
  }

  private letGo(reason: string): void {
    if (!this.computation) return;
    this.computation.stop(reason);
    this.computation = undefined;
    this.version++;
  }
}

function areSameDeps(before: readonly unknown[] | undefined, after: readonly unknown[] | undefined): boolean {
  return (
    before !== undefined && before.length === after?.length && before.every((value, i) => Object.is(value, after[i]))
  );
}

import { Tracker } from "#client/runtime/signals/tracker.ts";

/**
 * For a layer that takes the keys, when it comes and when it goes. The browser hands out a waiting key before the next
 * flush: it would land behind the new layer, or in the one that has gone.
 */
export function showBeforeNextKey(): void {
  queueMicrotask(() => Tracker.flush());
}

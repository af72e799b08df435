import { Tracker } from "#client/runtime/tracker.ts";

/** For a layer that takes the keys. The browser hands out a waiting key before the next flush, and it would land behind the layer. */
export function showBeforeNextKey(): void {
  queueMicrotask(() => Tracker.flush());
}

/*
 * Holds one progress record for the whole page, outside React. Setters merge their fields into it
 * and tell the subscribers, and `useLoadProgress` then selects from it again.
 */
import { useSyncExternalStore } from "react";
import { EventHub } from "#client/runtime/signals/event_hub.ts";

const atStart = { status: "idle", statusMessage: "", imageLoadedCount: 0, imageTotalCount: 0 };
export type LoadProgress = typeof atStart;

let progress = atStart;
const changed = new EventHub("loadProgress");
const subscribe = (listener: () => void) => changed.addListener(listener);

function update(fields: Partial<LoadProgress>): void {
  // A new object each time, so `atStart` keeps its values and `reset` can bring them back.
  progress = { ...progress, ...fields };
  changed.dispatchEvent();
}

/** How far a screen with many pictures has loaded. */
export const loadProgressStore = {
  setStatus: (status: string) => update({ status }),
  setStatusMessage: (statusMessage: string) => update({ statusMessage }),
  setImageProgress: (imageLoadedCount: number, imageTotalCount: number) =>
    update({ imageLoadedCount, imageTotalCount }),
  incrementImageLoaded: () => update({ imageLoadedCount: progress.imageLoadedCount + 1 }),
  reset: () => update(atStart),
};

/** The component renders again only when what it selects is another value. */
export function useLoadProgress<T>(select: (progress: LoadProgress) => T): T {
  // `select` must not build a new object at each call: React would take each one for a change and
  // render without end.
  return useSyncExternalStore(subscribe, () => select(progress));
}

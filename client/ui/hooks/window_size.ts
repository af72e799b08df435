import { useEffect, useSyncExternalStore } from "react";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Env } from "#libs/shared/env.ts";
import { animationFrameDebounce } from "./animation_frame_debounce.ts";
import { useLatestRef } from "./use_latest_ref.ts";

const hasWindow = typeof window !== "undefined" && "innerWidth" in window;

/** The window's inner size, to be read without asking the layout. 1 by 1 where there is no window. */
export const windowSize = { windowInnerWidth: 1, windowInnerHeight: 1 };

/** Told at most once a frame when the window has another size or the screen was turned; `windowSize` is new by then. */
export const windowResizeHub = new EventHub("windowResizeHub");

/** Told of every single resize event, for what must not be a frame late. */
const windowResizeEvents = new EventHub("windowResizeEvents");

function refreshWindowSize(): void {
  if (!hasWindow) return;
  windowSize.windowInnerWidth = window.innerWidth;
  windowSize.windowInnerHeight = window.innerHeight;
}

export function useWindowResize(listener: () => void): void {
  const latest = useLatestRef(listener);
  useEffect(() => subscribe(() => latest.current()), [latest]);
}

export function useWindowInnerWidth(): number {
  return useSyncExternalStore(subscribe, () => windowSize.windowInnerWidth);
}

/** A width for styles: iOS counts its toolbars into "vw", so there it is given in pixels. */
export function vwToPx(percent: number, windowWidth = windowSize.windowInnerWidth): { width: string } {
  return { width: Env.os.isIos || Env.mobile.isIpad ? `${(percent / 100) * windowWidth}px` : `${percent}vw` };
}

export function toCssSize(size: number | string): string {
  return typeof size === "number" ? `${size}px` : size;
}

/** Pixels of a plain size such as "1.5rem" or "50vh"; 0 for any other text. */
export function cssSizeToPx(size: number | string): number {
  if (typeof size === "number") return size;
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(px|rem|em|vh|vw)?$/.exec(size) ?? [];
  if (!digits) return 0;
  const factors: Record<string, number> = {
    rem: 16,
    em: 16,
    vh: windowSize.windowInnerHeight / 100,
    vw: windowSize.windowInnerWidth / 100,
  };
  return Number(digits) * (factors[unit] ?? 1);
}

const subscribe = (listener: () => void) => windowResizeHub.addListener(listener);

if (hasWindow) {
  refreshWindowSize();
  const onResize = animationFrameDebounce(() => {
    refreshWindowSize();
    windowResizeHub.dispatchEvent();
  });
  window.addEventListener("resize", onResize);
  window.addEventListener("resize", () => windowResizeEvents.dispatchEvent());
  screen.orientation?.addEventListener("change", onResize);
}

import { joined, type Rect } from "./rectangles.ts";

/** Where the surface of the whiteboard lies in its window: a point p of it is seen at p × zoom + (x, y). */
export interface WhiteboardCameraView {
  x: number;
  y: number;
  zoom: number;
}

export interface Viewport {
  width: number;
  height: number;
  /** Covered at the bottom. */
  bottomInset: number;
}

/** Whom the camera follows: the tutor, or the board that somebody wants to see. */
export interface WhiteboardCameraState {
  shownKey?: string;
  isFollowing: boolean;
}

export type WhiteboardCameraEvent =
  | { type: "follow" }
  | { type: "show"; key: string }
  /** By hand. */
  | { type: "moved" }
  /** The hand has come to rest at this board. */
  | { type: "settled"; key: string };

/** `pan` says where the camera then goes. The latest board is the one at which the tutor is. */
export function afterCameraEvent(
  state: WhiteboardCameraState,
  event: WhiteboardCameraEvent,
  latestKey: string | undefined,
): { state: WhiteboardCameraState; pan?: "tutor" | "shown" } {
  const following = { state: { isFollowing: true }, pan: "tutor" } as const;
  switch (event.type) {
    case "follow":
      return following;
    case "show":
      return event.key === latestKey ? following : { state: { shownKey: event.key, isFollowing: false }, pan: "shown" };
    case "moved":
      return { state: { ...state, isFollowing: false } };
    case "settled":
      return { state: { shownKey: event.key === latestKey ? undefined : event.key, isFollowing: false } };
  }
}

const MIN_ZOOM = 0.2;
const MAX_ZOOM = 3;
const within = (zoom: number) => Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom));

/**
 * The view that shows the target, with one of the candidates if there is room: the first that fits at the present zoom, else the first
 * that fits when the camera steps back as far as it may.
 */
export function fitCameraToRect(
  view: WhiteboardCameraView,
  target: Rect,
  candidates: readonly Rect[],
  viewport: Viewport,
  minimumZoom = view.zoom,
  margin = 48,
): WhiteboardCameraView {
  const height = viewport.height - viewport.bottomInset;
  const fitZoom = (rect: Rect) =>
    Math.min((viewport.width - 2 * margin) / Math.max(1, rect.width), (height - 2 * margin) / Math.max(1, rect.height));
  const all = candidates.map((candidate) => joined(candidate, target));
  const fitting = all.find((rect) => fitZoom(rect) >= view.zoom);
  if (fitting) return bringIntoView(view, fitting, viewport, margin);
  const smaller = minimumZoom < view.zoom ? all.find((rect) => fitZoom(rect) >= minimumZoom) : undefined;
  if (smaller) return bringIntoView({ ...view, zoom: within(fitZoom(smaller)) }, smaller, viewport, margin);
  return bringIntoView(view, target, viewport, margin);
}

/** Moves no further than it has to. What is larger than the window shows its beginning. */
function bringIntoView(
  view: WhiteboardCameraView,
  rect: Rect,
  viewport: Viewport,
  margin: number,
): WhiteboardCameraView {
  const move = (offset: number, from: number, size: number, room: number) => {
    const [start, end] = [from * view.zoom + offset, (from + size) * view.zoom + offset];
    if (start < margin || end - start > room - 2 * margin) return offset + margin - start;
    return end > room - margin ? offset + room - margin - end : offset;
  };
  return {
    x: move(view.x, rect.x, rect.width, viewport.width),
    y: move(view.y, rect.y, rect.height, viewport.height - viewport.bottomInset),
    zoom: view.zoom,
  };
}

/** The point stays where it is. */
export function zoomAbout(view: WhiteboardCameraView, factor: number, x: number, y: number): WhiteboardCameraView {
  const zoom = within(view.zoom * factor);
  const change = zoom / view.zoom;
  return { x: x - (x - view.x) * change, y: y - (y - view.y) * change, zoom };
}

/** Of a wheel turned with Ctrl, or of two fingers on a trackpad. */
export function wheelZoomFactor({ deltaY, deltaMode }: Pick<WheelEvent, "deltaY" | "deltaMode">): number {
  const pixels = deltaMode === 1 ? deltaY * 16 : deltaY;
  return Math.exp(-0.01 * Math.min(15, Math.max(-15, pixels)));
}

const easeInOut = (part: number): number => (part < 0.5 ? 2 * part * part : 1 - (-2 * part + 2) ** 2 / 2);

export function between(from: WhiteboardCameraView, to: WhiteboardCameraView, part: number): WhiteboardCameraView {
  const share = easeInOut(part);
  const mix = (a: number, b: number) => a + (b - a) * share;
  return { x: mix(from.x, to.x), y: mix(from.y, to.y), zoom: mix(from.zoom, to.zoom) };
}

/*
 * Checks the camera's arithmetic with plain numbers: which rectangle is brought into view and
 * where, zooming about a point, where marks lie around an item, and how events switch between
 * following the tutor and staying at one board.
 */
import { expect, test } from "vitest";
import { afterCameraEvent, fitCameraToRect, wheelZoomFactor, zoomAbout } from "./camera.ts";
import { annotationRect } from "./lesson_whiteboard.ts";
import type { Rect } from "./rectangles.ts";

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const viewport = { width: 1000, height: 800, bottomInset: 0 };
const view = { x: 0, y: 0, zoom: 1 };
const target = rect(100, 1100, 200, 100);

// With a margin of 48 on each side, 904 × 704 is free. In the first row a height of 1200 would
// need a zoom of 0.59, but 600 fits at 1, so the second block is taken and its end at 1200 moves
// up to 752. In the third, 704 / 800 gives 0.88, which is still above the minimum of 0.8.
test.each([
  ["the last block that fits", [rect(0, 0, 900, 1200), rect(0, 600, 500, 600)], 1, { y: 800 - 48 - 1200, zoom: 1 }],
  ["the target alone, when nothing fits", [rect(0, 0, 950, 1300)], 0.8, { y: 800 - 48 - 1200, zoom: 1 }],
  ["more of it from further away", [rect(0, 400, 950, 800)], 0.8, { zoom: 0.88 }],
])("The camera shows %s", (_, candidates, minimumZoom, expected) => {
  expect(fitCameraToRect(view, target, candidates, viewport, minimumZoom)).toMatchObject(expected);
});

test("A turn of the wheel zooms by a little, about the pointer", () => {
  // The 100 pixels are capped at 15, and exp(-0.15) is about 0.86.
  const factor = wheelZoomFactor({ deltaY: 100, deltaMode: 0 });
  expect(factor).toBeCloseTo(0.86, 2);
  const zoomed = zoomAbout({ x: 10, y: 20, zoom: 1 }, factor, 300, 200);
  // Before the zoom, 300 on screen was 300 - 10 = 290 on the surface, and it has to be so
  // afterwards.
  expect((300 - zoomed.x) / zoomed.zoom).toBeCloseTo(290);
  expect((200 - zoomed.y) / zoomed.zoom).toBeCloseTo(180);
});

test.each([
  ["underline", rect(8, 46, 104, 12)],
  ["circle", rect(-4, 15, 128, 40)],
  ["mark", rect(6, 22, 108, 28)],
])("A mark of the kind %s lies around its item", (style, place) => {
  expect(annotationRect(style, rect(10, 20, 100, 30))).toEqual(place);
});

const following = { isFollowing: true };
const atFirst = { shownKey: "first", isFollowing: false };
test.each([
  [atFirst, { type: "follow" }, { state: following, pan: "tutor" }],
  [atFirst, { type: "show", key: "latest" }, { state: following, pan: "tutor" }],
  [following, { type: "show", key: "first" }, { state: atFirst, pan: "shown" }],
  [atFirst, { type: "moved" }, { state: atFirst }],
  [following, { type: "moved" }, { state: { isFollowing: false } }],
  [following, { type: "settled", key: "first" }, { state: atFirst }],
  [atFirst, { type: "settled", key: "latest" }, { state: { isFollowing: false } }],
] as const)("From %j, %j leads to %j", (state, event, expected) => {
  // The tutor is at "latest" in each row. Settling there leaves shownKey undefined, which toEqual
  // treats like a missing key.
  expect(afterCameraEvent(state, event, "latest")).toEqual(expected);
});

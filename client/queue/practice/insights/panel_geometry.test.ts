/*
 * Pins down when the panel counts as reached, and where the button then scrolls to.
 */
import { expect, test } from "vitest";
import { computeInsightPanelGeometry, nextInsightScroll } from "./panel_geometry.ts";

const container = { top: 100, height: 616, scrollTop: 50 };

// Without a controls height 600 pixels are readable, and a panel of 416 counts as 400. At 500 just
// half of it is seen, 200; at 501 it is 199.
test.each([
  ["below what is seen", 700, 416, false],
  ["half seen", 500, 416, true],
  ["less than half seen", 501, 416, false],
  ["longer than the window, with its top at the top", 117, 4000, true],
  ["the same, a pixel lower", 118, 4000, false],
])("a panel that is %s", (_, top, height, isReached) => {
  expect(computeInsightPanelGeometry(container, { top, height }, Number.NaN).hasReachedReturnBreakpoint).toBe(
    isReached,
  );
});

test("the way leads to the panel and back, where a little of it stays in sight", () => {
  const below = computeInsightPanelGeometry(container, { top: 700, height: 416 }, 0);
  // The way back is 650 - 600 + 50 = 100.
  const shown = computeInsightPanelGeometry({ ...container, scrollTop: 634 }, { top: 116, height: 66 }, 0);
  expect([nextInsightScroll(below, false), nextInsightScroll(shown, false), nextInsightScroll(shown, true)]).toEqual([
    634, 100, 0,
  ]);
});

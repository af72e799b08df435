/*
 * Checks the pixel heights of the plan bars: common scale, lowest height and limit on weeks.
 */
import { expect, test } from "vitest";
import { planBars } from "./plan_bars.ts";

test("the bars of two plans share one scale, and the smallest week can still be seen", () => {
  const heights = (current: Record<string, number>, preview: Record<string, number>) =>
    planBars(current, preview).map(({ height, sharedHeight }) => [height, sharedHeight]);
  expect(heights({ "2026-01-05": 10, "2026-01-12": 20 }, { "2026-01-12": 20 })).toEqual([
    [23, 0],
    [46, 46],
  ]);
  // Against a top of 100, one card rounds to 0 pixels and is raised to 4. A week without cards
  // keeps a bar of 4, with nothing shared.
  expect(heights({ "2026-01-05": 1 }, { "2026-01-05": 100, "2026-01-12": 0 })).toEqual([
    [46, 4],
    [4, 0],
  ]);
  // The keys only need to differ, so months beyond 12 do no harm here.
  const year = Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`2026-${10 + index}-01`, 5]));
  expect(planBars(year, {})).toHaveLength(10);
});

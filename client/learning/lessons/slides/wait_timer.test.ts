/*
 * Checks how the percentage grows within a stage and across a jump to a later one. Times are
 * passed in as milliseconds, so nothing has to wait.
 */
import { expect, test } from "vitest";
import { WaitTimer } from "./wait_timer.ts";

test("A stage fills most of its share in its time, and never all of it; the next one has what is left", () => {
  const timer = new WaitTimer(false);
  expect(timer.percentageAt("plan", 1000)).toBe(0);
  // From "plan" on, 20 + 12 + 15 = 47 seconds lie ahead.
  const share = (100 * 20) / 47;
  expect(timer.percentageAt("plan", 21_000)).toBeCloseTo(0.85 * share);
  const atEnd = timer.percentageAt("plan", 1_000_000);
  expect(atEnd).toBeLessThanOrEqual(share);
  expect(timer.percentageAt("figures", 1_000_000)).toBe(atEnd);
  expect(timer.percentageAt("figures", 1_015_000)).toBeCloseTo(atEnd + 0.85 * (100 - atEnd));
});

/*
 * Runs delayed calls and sleeps on fake timers, so that the exact millisecond of a call can be
 * checked without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runAfterTicks, sleep } from "./sleep.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [0, 100],
  [150, 200],
  [1000, 1000],
])("runAfterTicks(%d) runs after %d ms", (delay, expected) => {
  const run = vi.fn();
  runAfterTicks(run, delay);
  runAfterTicks(run, delay).cancel();
  vi.advanceTimersByTime(expected - 1);
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(run).toHaveBeenCalledOnce();
});

test("a signal ends a sleep with its reason", async () => {
  const controller = new AbortController();
  const asleep = sleep(1000, controller.signal);
  controller.abort("enough");
  await expect(asleep).rejects.toBe("enough");
  // The signal is already aborted here, so this sleep has to reject as well, and neither call may
  // leave a timer behind.
  await expect(sleep(1000, controller.signal)).rejects.toBe("enough");
  expect(vi.getTimerCount()).toBe(0);
});

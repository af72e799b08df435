/*
 * Runs the timer helpers on fake time, so that delays are exact and a timer left behind shows in
 * the timer count. Each test starts a wait, moves the clock or fires the signal, and then looks at
 * the outcome.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { orAfter, runAfterTicks, sleep } from "./sleep.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [0, 100],
  [150, 200],
  [1000, 1000],
])("runAfterTicks(%d) runs after %d ms", (delay, expected) => {
  const run = vi.fn();
  // For 150 ms the first tick is too early, as 1 < 1.5, and the second runs it at 200 ms. A delay
  // of 0 still waits for the first tick.
  runAfterTicks(run, delay);
  // Cancelled at once, so the single call counted below belongs to the first.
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
  // The signal has already fired here, so the sleep rejects before it sets a timer.
  await expect(sleep(1000, controller.signal)).rejects.toBe("enough");
  expect(vi.getTimerCount()).toBe(0);
});

const refuse = () => {
  throw "refused";
};
test.each<[string, number, (() => unknown) | undefined, unknown]>([
  ["what came in time", 9, refuse, "here"],
  ["nothing", 11, undefined, undefined],
  ["what stands in for it", 11, () => "later", "later"],
  ["a failure", 11, refuse, "refused"],
])("orAfter brings %s and stops its timer", async (_, ms, late, expected) => {
  const ended = orAfter(
    10,
    sleep(ms).then(() => "here"),
    late,
  ).catch((error) => error);
  await vi.advanceTimersByTimeAsync(10);
  expect(await ended).toBe(expected);
  // `orAfter` clears its own timer either way. With 11 ms the inner sleep still has 1 ms to go at
  // this point, and its timer is the one that is left.
  expect(vi.getTimerCount()).toBe(ms > 10 ? 1 : 0);
});

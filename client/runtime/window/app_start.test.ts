/*
 * Registers callbacks before, during and after the start, and moves fake time to see which run
 * inside `startApp` and which wait for ten timers of 1 ms.
 */
import { expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { failures } from "../needs.ts";
import { onAppStarted, startApp } from "./app_start.ts";

test("what waits for the start runs inside it, past a failure; what comes later waits its own ten timers", () => {
  vi.useFakeTimers();
  const report = vi.fn();
  provide(failures, { report });
  const ran: string[] = [];
  onAppStarted(() => ran.push("first"));
  onAppStarted(() => {
    onAppStarted(() => ran.push("from inside"));
    throw new Error("broken");
  });
  onAppStarted(() => ran.push("third"));
  expect(ran).toEqual([]);
  startApp();
  // "from inside" is not here yet: `startApp` clears the waiting list before it runs the
  // callbacks, so one registered during the start takes the timers.
  expect([ran, report.mock.calls.length]).toEqual([["first", "third"], 1]);

  vi.advanceTimersByTime(5);
  onAppStarted(() => ran.push("late"));
  // 14 ms after the start, "from inside" has had its ten timers. "late" was registered at 5 ms and
  // is due at 15.
  vi.advanceTimersByTime(9);
  expect(ran).toEqual(["first", "third", "from inside"]);
  vi.advanceTimersByTime(1);
  expect(ran.at(-1)).toBe("late");
  vi.useRealTimers();
});

/*
 * Checks `isRefreshDue` at times around a stored refresh, with a Map in place of localStorage.
 */
import { afterEach, expect, test, vi } from "vitest";
import { isRefreshDue, markRefreshed } from "./refresh_throttle.ts";

afterEach(() => vi.unstubAllGlobals());

test("a refresh is due after five minutes, and when the stored time makes no sense", () => {
  const stored = new Map<string, string>();
  vi.stubGlobal("document", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  expect(isRefreshDue(1000)).toBe(true);
  markRefreshed(1000);
  // 301_000 is exactly 300_000 ms after the stored 1000, so not yet due; 999 lies before it and is
  // due.
  expect([1000, 301_000, 301_001, 999].map((now) => isRefreshDue(now))).toEqual([false, false, true, true]);
  stored.set("lastRefreshTime", "yesterday");
  expect(isRefreshDue(1000)).toBe(true);
});

import { expect, test, vi } from "vitest";

test("a mode is taken once, and not after five minutes", async () => {
  vi.useFakeTimers();
  // The clock is that of the moment in which this loads.
  const { rememberModeBriefly, takeRememberedMode } = await import("./remembered_mode.ts");
  rememberModeBriefly("a");
  vi.advanceTimersByTime(299_999);
  expect([takeRememberedMode(), takeRememberedMode()]).toEqual(["a", undefined]);
  rememberModeBriefly("b");
  vi.advanceTimersByTime(300_000);
  expect(takeRememberedMode()).toBeUndefined();
  vi.useRealTimers();
});

/*
 * Holds the clock at two in the night of 31 March, just after Berlin's change to summer time, when
 * the learning day is still the 30th, and expects seven midnights.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("the last week ends with the present learning day, also where the clocks have changed", async () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  vi.useFakeTimers({ now: new Date("2026-03-31T02:00:00"), toFake: ["Date"] });
  const { getLastSevenDays } = await import("./practice_history.ts");
  const days = getLastSevenDays().map((day) => [day.getDate(), day.getHours()]);
  expect(days).toEqual([24, 25, 26, 27, 28, 29, 30].map((date) => [date, 0]));
});

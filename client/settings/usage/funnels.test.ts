import { expect, test } from "vitest";
import { parseZonedDate } from "./funnels.ts";

test.each([
  ["01-15-2026", "America/New_York", "2026-01-15T05:00:00.000Z"],
  ["07-15-2026", "America/New_York", "2026-07-15T04:00:00.000Z"],
  // The clocks change two hours into this day, which is before it begins in Greenwich.
  ["10-04-2026", "Australia/Sydney", "2026-10-03T14:00:00.000Z"],
])("%s begins in %s at %s", (day, timeZone, begin) => {
  expect(parseZonedDate(day, timeZone).toISOString()).toBe(begin);
});

test("a date without its leading zeros is refused", () => {
  expect(() => parseZonedDate("1-5-2026")).toThrow("Invalid date string (expected MM-DD-YYYY): 1-5-2026");
});

import { expect, test, vi } from "vitest";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { findDay } from "./date_field.tsx";

// A Wednesday.
test.each([
  ["next friday", "2027-03-12"],
  ["14 april", "2027-04-14"],
  ["in 2 days", "2027-03-05"],
  ["Tomorrow", "2026-01-02"],
  ["May 5th, 2028", "2028-05-05"],
  ["2028-05-06", "2028-05-06"],
  ["soon", undefined],
  ["", undefined],
])("%s, typed in place of March 3rd, 2027, is %s", (text, day) => {
  vi.spyOn(Date, "now").mockReturnValue(new Date(2026, 0, 1, 12).getTime());
  const found = findDay(text, "MMMM Do, YYYY", parseDayText("2027-03-03"));
  expect(found && toDayText(found)).toBe(day);
  vi.restoreAllMocks();
});

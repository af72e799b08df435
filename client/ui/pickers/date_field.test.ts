/*
 * Checks which day typed words give when today is Monday, 9 March 2026, and that words which only
 * contain a day, or none, give undefined.
 */
import { expect, test } from "vitest";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { findDay } from "./date_field.tsx";

test.each([
  ["5/3/2027", "2027-03-05"],
  ["friday", "2026-03-13"],
  ["in two weeks", "2026-03-23"],
  ["end of month", "2026-03-31"],
  ["noon", undefined],
  ["call me friday", undefined],
  ["soon", undefined],
  ["", undefined],
])("%s, typed into an empty field, is %s", (text, day) => {
  const found = findDay(text, { meant: "coming", today: new Date(2026, 2, 9, 12), format: "DD/MM/YYYY" });
  expect(found && toDayText(found)).toBe(day);
});

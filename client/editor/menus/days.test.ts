/*
 * Pins findDays to one fixed day, Friday, December 25th, 2026, and checks which day comes first,
 * that nonsense finds none, and that a phrase typed letter by letter finds something at each step.
 */
import { expect, test } from "vitest";
import { findDays } from "./days.ts";

/**
 * Months count from 0 here, so 11 is December. So late in the year, "12 jan" has to land in 2027.
 */
const find = (query: string) => findDays(query, new Date(2026, 11, 25), "MMMM Do, YYYY").map(({ text }) => text);

test.each([
  ["", "December 25th, 2026"],
  ["tom", "December 26th, 2026"],
  ["yes", "December 24th, 2026"],
  ["mon", "December 28th, 2026"],
  ["12 jan", "January 12th, 2027"],
  ["jan 12", "January 12th, 2027"],
  ["next fri", "January 1st, 2027"],
  ["in 3 days", "December 28th, 2026"],
  ["12/31", "December 31st, 2026"],
  ["in 2 weeks", "January 8th, 2027"],
  ["14 days", "January 8th, 2027"],
  ["2029-05-03", "May 3rd, 2029"],
])("“%s” finds %s first", (query, text) => {
  expect(find(query)[0]).toBe(text);
});

test("what is no day finds none", () => {
  expect(find("xyz")).toEqual([]);
});

// The list closes where nothing is found for some letters.
test.each(["in 2 weeks", "the day after tomorrow", "this friday", "last friday", "3 days ago", "2027-05-03"])(
  "“%s” finds days from its first letter on",
  (text) => {
    // "3 days ago" gives "3", "3 ", "3 d" and so on up to the whole text.
    const typed = Array.from(text, (_, index) => text.slice(0, index + 1));
    expect(typed.filter((start) => find(start).length === 0)).toEqual([]);
  },
);

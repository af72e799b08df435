/*
 * Runs the matchers for texts, numbers and days, and the two readers of numbers, through tables of
 * examples. A row of the matcher tables for texts and numbers holds a matcher, the wanted text,
 * the given text and whether the condition holds. Date rows instead list which of a fixed set of
 * days pass. Hooks near the end hold the clock at one moment for each test and undo the mocks
 * afterwards, so the date rows can name fixed days.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DateCondition, NumberMatcherType, TextMatcherType } from "#client/records/search_query.ts";
import * as language from "#client/runtime/translate.ts";
import { amountInText, dayMatches, numberInText, numberMatches, textMatches } from "./value_tests.ts";

// A missing matcher means "contains". Only "is" and "isNot" heed capitals, but they too drop the
// blanks around both texts, so "Tea " is "Tea". The emptiness matchers are decided before the
// wanted text is looked at: "isNotEmpty" with no text is false for blanks instead of holding as an
// unfinished condition.
test.each<[TextMatcherType | undefined, string, string, boolean]>([
  [undefined, "ENERGY", "the energy of it", true],
  ["includes", "energy", "", false],
  ["doesNotContain", "energy", "Energy", false],
  ["is", "Tea", " Tea ", true],
  ["is", "tea", "Tea", false],
  ["isNot", "tea", "Tea", true],
  ["startsWith", "the", "  The end", true],
  ["endsWith", "end", "The end. ", false],
  [undefined, "paris ", "paris", true],
  ["is", "Tea ", "Tea", true],
  [undefined, "istanbul", "İstanbul", true],
  [undefined, "Übung", "U\u0308bung", true],
  ["isEmpty", "ignored", "  ", true],
  ["isNotEmpty", "", "  ", false],
  // Not filled in yet.
  ["is", " ", "Tea", true],
])("text %s %j: %j", (matcherType, text, given, holds) => {
  expect(textMatches({ matcherType, text }, given)).toBe(holds);
});

// "abc" counts as 0, so it is less than 5 and not greater. "1.200" is 1.2 here only as long as the
// locale in use doesn't separate thousands with a point, while the two groups of "1.200.300" are
// thousands in each locale. "Room 5" has no number at its beginning and counts as 0 too.
test.each<[NumberMatcherType, string, string, boolean]>([
  ["greaterThan", "500", "1,200", true],
  ["greaterThan", "500", "300", false],
  ["greaterThan", "5", "abc", false],
  ["lessThan", "5", "abc", true],
  ["greaterThanOrEquals", "1,000", "1000 km", true],
  ["isNot", "3", "3.0", false],
  ["lessThan", "2", "1,3", true],
  ["is", "-3.5", "-3,5 °C", true],
  ["is", "0.125", "0,125", true],
  ["is", "1234567", "12,34,567", true],
  ["is", "1234.56", "1.234,56 €", true],
  ["is", "1234.56", "1,234.56", true],
  ["is", "12500", "12\u00a0500 km", true],
  ["is", "12500.5", "12’500,50", true],
  ["is", "5", "€ 5", true],
  ["is", "-5", "−€5", true],
  ["is", "-5", "–5 °C", true],
  ["is", "-1234.5", "$ (1,234.50)", true],
  ["is", "-45", "(€45)", true],
  ["is", "-45", "-(45)", true],
  ["is", "3", "(3) apples", true],
  ["is", "1200", "１，２００", true],
  ["is", "1.2", "1.200", true],
  ["is", "1200300", "1.200.300", true],
  ["is", "2", "2½", true],
  ["is", "5", "Room 5", false],
  ["is", "1500.5", "R$ 1.500,50", true],
  ["is", "5", "CHF 5.–", true],
  ["is", "", "7", true],
  ["isEmpty", "0", " ", true],
])("number %s %j: %j", (matcherType, text, given, holds) => {
  expect(numberMatches({ matcherType, text }, given)).toBe(holds);
});

test("a point separates thousands where the region writes so", () => {
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue("de-DE");
  // "1.200" has one group of three digits and becomes 1200. "0.125" begins with a zero, which no
  // separated number does, and "1.5" has too few digits behind the point, so both keep their
  // decimals.
  expect(["1.200", "0.125", "1.5"].map(numberInText)).toEqual([1200, 0.125, 1.5]);
});

// The first value is the amount that each of the texts behind it must give, or undefined where the
// text is no plain amount. "1,200" and "1.200" stand in different rows because a single separator
// counts only if it is the locale's sign for thousands.
test.each<[number | undefined, ...string[]]>([
  [-45, "-45,00", "-45.00", "−45", "- 45,00 €", "-$45", "€ -45,00", "EUR -45.00"],
  [1234.56, "1.234,56", "1,234.56", "1 234,56 €", "1’234.56", "CHF 1'234.56", "R$ 1.234,56", "+1.234,56"],
  [12.5, "12,5 %", "12.50 USD", "US$12.50"],
  [1_000_000, "1.000.000", "1,000,000"],
  [1200, "1,200"],
  [undefined, "3,16", "45", "1.200", "03.02.2026", "12 Main Street", "079 123 45 67", "+49 151 234 567", "10:30"],
  [undefined, "BIO 101", "-5 kg", "1.2.3", "10-12", "(1)", "-", "%", ""],
])("the amount %d", (number, ...texts) => {
  // Each result is paired with its text, so that a failure shows which text was misread.
  expect(texts.map((text) => [text, amountInText(text)])).toEqual(texts.map((text) => [text, number]));
});

// Months count from 0, so this is 31 March, half an hour before midnight in local time. One month
// earlier there is no 31st, which is why "one month ago" has to give 28 February.
beforeEach(() => void vi.spyOn(Date, "now").mockReturnValue(new Date(2026, 2, 31, 23, 30).getTime()));
afterEach(() => void vi.restoreAllMocks());

// 31 March 2026 is a Tuesday, so "this week" runs from 30 March to 5 April. "Past 22 days" counts
// back from 31 to 9 March and includes both ends. An end of "~" can't be read as a day, which
// leaves the condition unfinished, so that even a missing day passes.
test.each<[string, Omit<DateCondition, "refType">, string[]]>([
  ["is", { date: "2026-03-09" }, ["2026-03-09"]],
  ["after", { matcherType: "isAfter", date: "2026-03-09" }, ["2026-03-10", "2026-03-31", "2026-04-05"]],
  [
    "on or before yesterday",
    { matcherType: "isOnOrBefore", dateRelativeMatcher: "Yesterday" },
    ["2026-02-28", "2026-03-09", "2026-03-10"],
  ],
  ["a month ago", { dateRelativeMatcher: "one month ago" }, ["2026-02-28"]],
  [
    "between",
    { matcherType: "isBetween", date: "2026-02-28", optionalDate: "2026-03-09" },
    ["2026-02-28", "2026-03-09"],
  ],
  [
    "between, without an end",
    { matcherType: "isBetween", date: "2026-02-28", optionalDate: "~" },
    ["2026-02-28", "2026-03-09", "2026-03-10", "2026-03-31", "2026-04-05", undefined] as string[],
  ],
  [
    "past 22 days",
    {
      matcherType: "isRelativeToToday",
      relativeDateModifier: "past",
      relativePeriodOffset: 22,
      relativeDatePeriod: "day",
    },
    ["2026-03-09", "2026-03-10", "2026-03-31"],
  ],
  // Monday to Sunday.
  [
    "this week",
    { matcherType: "isRelativeToToday", relativeDateModifier: "this", relativeDatePeriod: "week" },
    ["2026-03-31", "2026-04-05"],
  ],
  ["empty", { matcherType: "isEmpty" }, [undefined] as unknown as string[]],
])("date %s", (_, condition, days) => {
  const given = ["2026-02-28", "2026-03-09", "2026-03-10", "2026-03-31", "2026-04-05", undefined];
  // The filter keeps the order of the given days, so the lists in the rows must be in that order
  // as well.
  expect(given.filter((day) => dayMatches({ refType: "Date", ...condition }, day))).toEqual(days);
});

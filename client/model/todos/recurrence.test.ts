/*
 * Checks that a repeating rule keeps its meaning when it goes on from another day and is stored as
 * text in between.
 */
import { expect, test } from "vitest";
import { parseDayText, toDayText } from "./calendar_days.ts";
import { formatRecurrenceRule, nextOccurrence, parseRecurrence, parseRecurrenceRule, ruleFrom } from "./recurrence.ts";

test("a stored text that names no kind does not repeat, also when every object has that name", () => {
  expect(["Weekly", "Hourly", "constructor"].map(parseRecurrence)).toEqual(["Weekly", "None", "None"]);
});

const day = (text: string) => parseDayText(text)!;
test.each([
  ["each month on the 31st, from February on", "Monthly", "", "2026-02-28", "2025-10-31", "2026-03-31"],
  ["the 28th that was chosen for it", "Monthly", "BYMONTHDAY=31", "2026-04-28", undefined, "2026-05-28"],
  ["the 30th that was chosen for it", "Monthly", "BYMONTHDAY=31", "2026-04-30", undefined, "2026-05-30"],
  [
    "once more from a February, after the 28th was chosen",
    "Monthly",
    "BYMONTHDAY=31",
    "2027-02-28",
    "2026-04-28",
    "2027-03-28",
  ],
  ["a leap day", "Custom", "FREQ=YEARLY", "2027-02-28", "2024-02-29", "2028-02-29"],
  ["each week", "Weekly", "", "2026-02-28", "2025-10-31", "2026-03-07"],
] as const)("%s goes on as it was meant", (_, recurrence, text, from, first, next) => {
  // From February 28th, `ruleFrom` notes the 31st of the first day, and March gets its 31st. On a
  // chosen April 30th it drops the stored 31, or May would get the 31st.
  const rule = ruleFrom(parseRecurrenceRule(recurrence, text)!, day(from), first && day(first));
  // Through the text and back, so the next day rests only on what is stored.
  const stored = parseRecurrenceRule(recurrence, formatRecurrenceRule(rule))!;
  expect(toDayText(nextOccurrence(stored, day(from), day(from))!)).toBe(next);
});

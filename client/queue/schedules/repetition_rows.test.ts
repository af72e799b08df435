/*
 * Checks the rows built from a practice history, and the wording of delays and response times,
 * against a small hand-made history.
 */
import { expect, test } from "vitest";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { ONE_DAY_MS, ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { formatPracticeDelay, repetitionRows, responseTimeWords } from "./repetition_rows.ts";

/**
 * Midnight UTC, the given number of days after 1 January 2026.
 */
const day = (count: number) => Date.UTC(2026, 0, 1) + count * ONE_DAY_MS;

test("each practice is told with its delay, and with what followed from it", () => {
  const answer = (date: number, scheduled?: number, more = {}): RepetitionInteraction => ({
    date,
    score: 1,
    scheduled,
    ...more,
  });
  const lines = (...scores: [string, number][]) => ({
    subCardScores: scores.map(([zibId, score]) => ({ zibId, score: score as 0 | 1 })),
  });
  // The first answer has no target, so its delay is empty. The second comes 20 hours after its
  // target, which is under a day and still counts as on target.
  const history = [
    answer(day(0)),
    answer(day(2) + 20 * ONE_HOUR_MS, day(2), lines(["a", 1], ["b", 1])),
    answer(day(5), day(8), lines(["a", 1])),
    answer(day(12), day(10), lines(["a", 1], ["b", 0])),
  ];
  const rows = repetitionRows(history, { nextDate: day(20), lineIds: ["b", "a"] });
  expect(rows.map(formatPracticeDelay)).toEqual(["", "On Target Day", "3 days early", "2 days late"]);
  // The second interval runs from day 2 at 20:00 to day 8, which is 5 days and 4 hours.
  expect(rows.map(({ nextInterval }) => nextInterval! / ONE_DAY_MS)).toEqual([2, 5 + 4 / 24, 5, 8]);
  // The third answer asked one line of two; the fourth asked both, with different scores.
  expect(rows.map(({ checkedLines }) => checkedLines)).toEqual([false, false, true, true]);
  // The schedule of a single line ends with its newest answer: nothing is known of what follows.
  const [last] = repetitionRows([history[2]!], { lineIds: [] });
  expect(last).toMatchObject({ isEarly: false, nextInterval: undefined });
  expect([responseTimeWords(1299), responseTimeWords(60_000)]).toEqual(["1.2 sec", "60 sec"]);
});

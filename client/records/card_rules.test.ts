/*
 * Runs tables of cases through the pure card rules: score histories through those that read only
 * the scores, then intervals through mastery level and stale time.
 */
import { expect, test } from "vitest";
import {
  computeStaleTime,
  countWrongInRow,
  isNewHistory,
  isStrugglingHistory,
  masteryLevelOfCard,
} from "./card_rules.ts";
import { RepetitionScore } from "./repetition_scores.ts";

const { AGAIN, GOOD, HARD, RESET, TOO_EARLY, VIEWED_AS_LEECH } = RepetitionScore;
const DAY = 86_400_000;

// In the last row the leech mark doesn't break the wrong streak, so 3 count, but struggling counts
// afresh after it: 1 is below the threshold of 2.
test.each([
  { scores: [], isNew: true, wrong: 0, isStruggling: false },
  { scores: [AGAIN, TOO_EARLY, AGAIN], isNew: true, wrong: 2, isStruggling: true },
  { scores: [AGAIN, HARD, AGAIN], isNew: false, wrong: 1, isStruggling: true },
  { scores: [GOOD, AGAIN, AGAIN, RESET], isNew: true, wrong: 0, isStruggling: false },
  { scores: [GOOD, AGAIN, AGAIN, VIEWED_AS_LEECH, AGAIN], isNew: false, wrong: 3, isStruggling: false },
])("what the scores $scores say", ({ scores, isNew, wrong, isStruggling }) => {
  const history = scores.map((score, date) => ({ score, date }));
  expect([isNewHistory(history), countWrongInRow(history), isStrugglingHistory(history, 2)]).toEqual([
    isNew,
    wrong,
    isStruggling,
  ]);
});

// 7, 21 and 90 already belong to the higher level. Half of 400 would be 200, capped at 60.
test.each([
  [6, "Acquiring", 3],
  [7, "Growing", 3.5],
  [21, "Solidifying", 10.5],
  [90, "Retaining", 45],
  [400, "Retaining", 60],
])("an interval of %d days", (days, level, staleAfter) => {
  const next = 1e12 + days * DAY;
  expect(masteryLevelOfCard([{ score: GOOD, date: 1e12 }], next, 1e12, false)).toBe(level);
  expect((computeStaleTime(next, 1e12) - next) / DAY).toBe(staleAfter);
});

/*
 * Checks which answers of a card's history go into training, and that packing and unpacking keeps
 * them unchanged.
 */
import { expect, test } from "vitest";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { packHistories, unpackHistories } from "#libs/shared/answer_histories.ts";
import { trainingAnswersOf } from "./scheduler_training.ts";

const { AGAIN, EASY, GOOD, RESET } = RepetitionScore;

test("the scheduler is trained with grades and days between answers, card after card", () => {
  // Days count from day 20,000, with 5 ms added so that no answer falls exactly on a day's
  // boundary.
  const history = (...entries: [score: number, day: number][]) =>
    trainingAnswersOf(entries.map(([score, day]) => ({ date: (20_000 + day) * ONE_DAY_MS + 5, score }) as never));
  // RESET drops the EASY before it, so GOOD on day 2 starts at 0; day 402 gives 402 - 2 = 400.
  const cards = [history([EASY, 0], [RESET, 1], [GOOD, 2], [AGAIN, 2], [GOOD, 402]), history([GOOD, 0], [EASY, 3])];
  expect(unpackHistories(packHistories(cards))).toEqual([
    [
      { rating: 3, days: 0 },
      { rating: 1, days: 0 },
      { rating: 3, days: 400 },
    ],
    [
      { rating: 3, days: 0 },
      { rating: 4, days: 3 },
    ],
  ]);
});

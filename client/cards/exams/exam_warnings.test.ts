/*
 * Checks the rules behind the warnings of an exam that is off its plan: why it is behind, which
 * study days were missed, how new content compares with the plan, which catch-up to recommend, and
 * how far the exam has come. Each test passes plain figures to one or two functions and needs no
 * stored state. Most cases sit right at a limit or let two rules compete, so they fix the order in
 * which the rules apply.
 */
import { expect, test } from "vitest";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type WeekdayKey, weekdayKeys } from "#client/records/weekdays.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { causeOf, findMissedStudyDays, hasHighForgetRate, mostCardsOnOneDay } from "./behind_warning.ts";
import { examProgressPercent } from "./exam_labels.ts";
import { type ContentFigures, compareWithPlan } from "./new_content_warning.ts";
import { catchUpAction, recommendCatchUp } from "./warning_fixes.ts";

// The rows fix which cause wins. New cards come before missed days, two missed days before a heavy
// day, and a heavy day before a single missed day or frequent forgetting. Without any symptom the
// answer is still "behind".
test.each([
  ["new_cards", { isInRangeWithoutNewCards: true, missedStudyDays: 5 }],
  ["behind", { missedStudyDays: 2, isAfterHeavyDay: true }],
  ["card_spike", { missedStudyDays: 1, isAfterHeavyDay: true, isForgottenOften: true }],
  ["high_forget_rate", { isForgottenOften: true }],
  ["behind", {}],
])("an exam is behind because of %s", (cause, symptoms) => {
  const none = { isInRangeWithoutNewCards: false, missedStudyDays: 0, isAfterHeavyDay: false, isForgottenOften: false };
  expect(causeOf({ ...none, ...symptoms })).toBe(cause);
});

test("a study day is missed when the exam's part was not done, from the first day with one on", () => {
  /** A Monday. */
  const today = new Date(2026, 0, 12);
  const bucket = (date: number) => new Date(2026, 0, date).toDateString();
  const goal = (part: number) => ({ examGoalsByExamId: { exam: part } });
  // The 7th is the first day with a goal, so nothing earlier is reported, and today is left out
  // too. On the 9th only 9 of 9.5 were done. The 10th has no practice but is marked as satisfied.
  // The 8th and 11th have no goal of their own and still count as missed.
  const missed = (studyDays: readonly WeekdayKey[]) =>
    findMissedStudyDays({
      examId: "exam",
      today,
      studyDays,
      goals: new Map([
        [bucket(7), goal(10)],
        [bucket(9), goal(9.5)],
        [bucket(10), goal(10)],
      ]),
      practiced: new Map([
        [bucket(7), { exam: 10 }],
        [bucket(9), { exam: 9 }],
      ]),
      satisfied: new Map([[bucket(10), new Set(["exam"])]]),
    });
  // No study days means that every day counts. The second list leaves out Sunday the 11th. Results
  // come newest first.
  expect(missed([])).toEqual([bucket(11), bucket(9), bucket(8)]);
  expect(missed(weekdayKeys.slice(1, 6))).toEqual([bucket(9), bucket(8)]);
});

// Below 20 answers the rate is not judged, even with 10 of 19 forgotten. From there 4 of 20, or 20
// percent, is too many, while 3 of 20 is not.
test.each([
  [19, 10, false],
  [20, 4, true],
  [20, 3, false],
])("of %i answers %i forgotten: too many is %s", (count, forgotten, expected) => {
  const now = Date.now();
  const scores = Array.from({ length: count }, (_, i) =>
    i < forgotten ? RepetitionScore.AGAIN : RepetitionScore.GOOD,
  );
  expect(hasHighForgetRate([scores.map((score) => ({ date: now, score }))], now)).toBe(expected);
});

test("a heavy day stays one when its cards are practised again", () => {
  const now = Date.now();
  const answersOn = (...days: number[]) =>
    days.map((daysAgo) => ({ date: now - daysAgo * ONE_DAY_MS, score: RepetitionScore.GOOD }));
  // Three cards were answered three days ago. The first was answered twice that day and counts
  // once, and later answers don't move a card away from that day. Going by last answers alone, no
  // day would have more than two.
  const histories = [answersOn(3, 3, 1), answersOn(3, 1), answersOn(3, 0), answersOn(40), answersOn(0)];
  expect(mostCardsOnOneDay(histories, now)).toBe(3);
});

test.each([
  ["cards were added", { all: 80 }, { state: "new_content", sections: 10 }],
  ["cards are gone", { all: 60 }, { state: "content_removed", sections: 10 }],
  [
    "cards that were expected never came",
    { all: 60, hasLearningEnded: true, plannedNewCards: 10 },
    { state: "expected_cards_missing", sections: 10 },
  ],
  ["a week was missed", { learned: 3 }, { state: "behind", sections: 7 }],
  ["learning has ended", { hasLearningEnded: true, learned: 5 }, { state: "behind", sections: 5 }],
  ["more was learnt than planned", { learned: 12, completedByWeek: { "2026-01-05": 12 } }, { sections: 2 }],
  ["all is as planned", { learned: 10, completedByWeek: { "2026-01-05": 10 } }, undefined],
  ["everything is learnt", { learned: 70, completedByWeek: { "2026-01-05": 70 } }, undefined],
] as [string, Partial<ContentFigures>, object | undefined][])("new content: %s", (_, figures, expected) => {
  // The plan adds up to 70 cards, and 10 of them belong to the week before the current one. So 80
  // cards means 10 new ones, and 3 learned means 7 behind.
  const change = compareWithPlan({
    cardsPerWeek: { "2026-01-05": 10, "2026-01-12": 30, "2026-01-19": 30 },
    plannedNewCards: 0,
    added: 0,
    expected: 0,
    all: 70,
    learned: 10,
    currentWeek: "2026-01-12",
    completedByWeek: {},
    hasLearningEnded: false,
    ...figures,
  });
  // Only the fields named in a row are compared, so the row with just sections leaves the state
  // open.
  if (expected) expect(change).toMatchObject(expected);
  else expect(change).toBeUndefined();
});

test("the catch-up that is recommended asks for least afterwards, then now, then for the shortest time", () => {
  const config = normalizeExamConfig({ dailyGoalRangeMin: 20, dailyGoalRangeMax: 30 }, new Date(2026, 1, 1));
  const option = (afterMin: number, dailyGoalMax: number, days: number) =>
    catchUpAction({ afterMin, days, catchUp: { dailyGoalMin: afterMin, dailyGoalMax, untilDateString: "" } }, config);
  const options = [option(20, 60, 7), option(20, 60, 5), option(30, 50, 3)];
  // Both options with 20 afterwards beat the one with 30, although that one asks for less now and
  // ends sooner. Between the two, the shorter one wins.
  expect(recommendCatchUp(options, 30)?.days).toBe(5);
  // A lower goal afterwards outweighs both a much higher maximum now and eleven more days.
  expect(recommendCatchUp([option(40, 50, 3), option(30, 90, 14)], 30)?.days).toBe(14);
});

test("how far an exam has come moves with each answer after the last look at it", () => {
  const snapshot = {
    computedAt: Date.now(),
    interactionsDoneAtComputation: 40,
    interactionsDoneTodayAtComputation: 10,
    estimatedRemainingInteractions: 60,
  };
  // At the snapshot 40 of 100 answers were done, 10 of them today. With 30 practised today, 20 are
  // new, giving 60 percent. Far more than was left stops at 100.
  expect([10, 30, 500].map((practised) => examProgressPercent(snapshot, practised, 0))).toEqual([40, 60, 100]);
  // A snapshot from an earlier day has no part in today's count, so all 20 answers are added to
  // the 40.
  expect(examProgressPercent({ ...snapshot, computedAt: 0 }, 20, 0)).toBe(60);
  // The last argument equals the 40 + 490 answers done by then, which holds the result at half
  // instead of 100.
  expect(examProgressPercent(snapshot, 500, 530)).toBe(50);
});

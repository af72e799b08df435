/*
 * Checks which date the schedulers give for small made-up histories, measured from one fixed noon
 * so that results read as plain delays. Histories are built from single entries and then go either
 * through the asynchronous entry point, which is also given ids and exams, or through the
 * synchronous one, where answers can be chained so that each falls on the date the former one
 * gave. The tables hold the expected delays for each scheduler; later tests cover manual eases,
 * exams and cards of several lines.
 */
import { expect, test, vi } from "vitest";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import type { WeekdayKey } from "#client/records/weekdays.ts";
import { practicableDayStartsNewestFirst } from "./exam_adjustment.ts";
import { nextSpacingDateForScheduler, nextSpacingDateForSchedulerSync } from "./next_date.ts";
import type { ExamOfCard, ScheduleRequest } from "./schedule_request.ts";

const { AGAIN, EASY, GOOD, HARD, MANUAL_DATE, MANUAL_EASE, RESET, TOO_EARLY, VIEWED_AS_LEECH } = RepetitionScore;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/** Noon, so that adding days crosses no boundary early. */
const T = Date.UTC(2026, 0, 5, 12);

const exponential: SchedulerConfig = { schedulerType: SchedulerType.DEFAULT };
const phases: SchedulerConfig = { schedulerType: SchedulerType.SM2 };
const fsrs: SchedulerConfig = { schedulerType: SchedulerType.FSRS };

/**
 * The extra fields are spread last, so they can add `scheduled` or `forceEase` and can also
 * replace the score or date.
 */
const entry = (score: RepetitionScore, date = T, more: Partial<RepetitionInteraction> = {}) => ({
  score,
  date,
  ...more,
});
/**
 * The request is spread last, so a row names only what differs from an empty history under the
 * default scheduler.
 */
const ask = (request: Partial<ScheduleRequest>) =>
  nextSpacingDateForScheduler({ scheduler: exponential, history: [], cardId: "c", zibId: "z", ...request });

/** Answers each time on the day the card is due. Gives the days from answer to answer. */
function intervals(scheduler: SchedulerConfig, scores: RepetitionScore[]): number[] {
  const history: RepetitionInteraction[] = [];
  const days: number[] = [];
  let due = T;
  for (const score of scores) {
    // `scheduled` equals the answer's own date, so no answer here is early or late and the
    // intervals grow by the scores alone.
    history.push(entry(score, due, { scheduled: due }));
    const { nextDate } = nextSpacingDateForSchedulerSync({ scheduler, history });
    // Three decimals keep short delays visible and still comparable exactly: one minute is
    // 0.000694 days and shows as 0.001, ten minutes show as 0.007.
    days.push(Math.round(((nextDate - due) / DAY) * 1000) / 1000);
    due = nextDate;
  }
  return days;
}

// Each row gives one interval for each score. In the last row the 10 days before the failure come
// back halved: 5 of the 5.016 days, and the remaining 0.016 is the short relearning step times the
// multiplier.
test.each([
  ["doubling", exponential, [GOOD, GOOD, GOOD, GOOD], [1, 3, 7, 15]],
  ["doubling, after forgetting", exponential, [GOOD, GOOD, AGAIN, GOOD, GOOD], [1, 3, 0.001, 1, 3]],
  ["doubling ends", exponential, Array(12).fill(EASY), [4, 7, 21, 63, 180, 511, 1447, 1825, 1825, 1825, 1825, 1825]],
  ["FSRS", fsrs, [GOOD, GOOD, GOOD, GOOD, GOOD], [2, 11, 46, 163, 497]],
  ["FSRS, forgotten at first", fsrs, [AGAIN], [0.001]],
  ["FSRS with steps", { ...fsrs, fsrsLearningSteps: "0.0069, 1, x, -1" }, [GOOD], [1]],
  ["FSRS with steps, forgotten at first", { ...fsrs, fsrsLearningSteps: "0.0069, 1" }, [AGAIN], [0.007]],
  ["FSRS, longest interval", { ...fsrs, maxDays: 20 }, [EASY, EASY, EASY], [8, 20, 20]],
  ["phases", phases, [GOOD, GOOD, GOOD, GOOD], [0.007, 1, 2.5, 6.25]],
  ["phases, half a step", phases, [HARD, GOOD], [0.003, 1]],
  ["phases, easy at once", phases, [EASY, GOOD], [4, 10]],
  ["phases without steps", { ...phases, initialFixedSteps: [] }, [GOOD, GOOD], [1, 2.5]],
  ["phases, forgotten", phases, [EASY, GOOD, AGAIN, GOOD], [4, 10, 0.001, 5.016]],
] as [string, SchedulerConfig, RepetitionScore[], number[]][])("%s", (_, scheduler, scores, days) => {
  expect(intervals(scheduler, scores)).toEqual(days);
});

// Delays count from T, the date of the newest entry in nearly all rows. In the early-answer row
// three good answers would give 7 days, but one day is expected, as after a single one. In the
// last row, without sorting, the failure of the day before would count as newest and give a date
// almost a day before T.
test.each([
  ["a first failure comes back after a minute", { history: [entry(AGAIN)] }, MINUTE],
  ["or after the chosen time", { scheduler: { forgotIntervalMinutes: 10 }, history: [entry(AGAIN)] }, 10 * MINUTE],
  ["partly recalled", { history: [entry(HARD)] }, 30 * MINUTE],
  [
    "a skip is no first answer",
    { history: [entry(TOO_EARLY, T - HOUR, { scheduled: T - DAY }), entry(EASY)] },
    4 * DAY,
  ],
  ["after a reset the card is as good as new", { history: [entry(GOOD), entry(RESET)], fallbackTime: T + 5 }, 5],
  ["a leech is due at once", { history: [entry(GOOD), entry(GOOD), entry(VIEWED_AS_LEECH)] }, 0],
  ["a skip three days early changes nothing", { history: [entry(TOO_EARLY, T, { scheduled: T + 3 * DAY })] }, 3 * DAY],
  ["a skip when due waits an hour", { history: [entry(TOO_EARLY, T, { scheduled: T - DAY })] }, HOUR],
  [
    "a chosen date goes before everything",
    { history: [entry(GOOD), entry(MANUAL_DATE, T, { forceNextRevealDate: T + 99 })] },
    99,
  ],
  [
    "an answer well before its time takes the place of the one before it",
    {
      history: [entry(GOOD, T - DAY), entry(GOOD, T - HOUR, { scheduled: T }), entry(GOOD, T, { scheduled: T + DAY })],
    },
    DAY,
  ],
  ["entries out of order count as sorted", { history: [entry(GOOD, T), entry(AGAIN, T - DAY)] }, DAY],
] as [string, Partial<ScheduleRequest>, number][])("%s", async (_, request, delay) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  expect((await ask(request)).nextDate - T).toBe(delay);
});

// The manual entry is no answer itself: its ease takes effect when the next answer is applied.
test("a new ease counts from the next answer on", () => {
  const days = (history: RepetitionInteraction[], scheduler = phases) =>
    (nextSpacingDateForSchedulerSync({ scheduler, history }).nextDate - history.at(-1)!.date) / DAY;
  // An easy first answer gives 4 days, so the good answer at T comes exactly when due and no late
  // days blur the result.
  const first = entry(EASY, T - 4 * DAY, { scheduled: T - 4 * DAY });
  const ease = entry(MANUAL_EASE, T - DAY, { forceEase: 1.5 });
  // 4 days times the forced ease of 1.5 are 6; without it, the ease of 2.5 makes them 10.
  expect(days([first, ease, entry(GOOD, T, { scheduled: T })])).toBeCloseTo(6);
  expect(days([first, entry(GOOD, T, { scheduled: T })])).toBeCloseTo(10);
  const last = entry(GOOD, T, { scheduled: T });
  // FSRS has no such plain product to compare with, so only a clearly shorter interval is asked
  // for.
  expect(days([first, ease, last], fsrs)).toBeLessThan(0.75 * days([first, last], fsrs));
});

// The entry point is asynchronous, so an error thrown while calculating arrives as a rejection and
// must be awaited.
test("an unusable retention fails instead of giving some date", async () => {
  await expect(ask({ scheduler: { ...fsrs, targetRetention: 1.5 }, history: [entry(GOOD)] })).rejects.toThrow(
    "Target retention rate must be between 0 and 1",
  );
});

// Built-in methods aren't enumerable, so a name in this list would be one that an imported module
// had added by plain assignment.
test("dates keep their own methods only", () => {
  expect(Object.keys(Date.prototype)).toEqual([]);
});

/** The exam is in ten days, its last review begins in five. */
const exam = (more: Partial<ExamOfCard> = {}): ExamOfCard => ({
  _id: "exam",
  retrievabilityPeriodStartDate: T + 5 * DAY,
  examDate: T + 10 * DAY,
  dayStartsAt: 4,
  totalCards: 100,
  alreadyScheduledCardsForRetreivabilityPeriod: 0,
  examConfig: { enableRetrievabilityPeriod: true, enableMasteryGuarantee: true },
  retrievabilityPeriodPracticableDayStartsNewestFirst: [T + 9 * DAY, T + 8 * DAY],
  ...more,
});
/**
 * Puts T inside the last review: it began five days ago and the exam is still ten days off.
 */
const inReview = { retrievabilityPeriodStartDate: T - 5 * DAY, examDate: T + 10 * DAY };

// Three good answers alone give 7 days, which is past the start of the review in five, so the card
// moves to noon of a listed day: 9 days and a half. With 100 cards for two days, 50 placed ones
// fill the last day and the next card goes to the day before. One good answer gives a day, which
// ends before the review and stays.
test.each([
  ["the last day fills first", [GOOD, GOOD, GOOD], exam(), 9.5 * DAY, "before_exam"],
  [
    "then the one before it",
    [GOOD, GOOD, GOOD],
    exam({ alreadyScheduledCardsForRetreivabilityPeriod: 50 }),
    8.5 * DAY,
    "before_exam",
  ],
  [
    "no day to study on leaves the date alone",
    [GOOD, GOOD, GOOD],
    exam({ retrievabilityPeriodPracticableDayStartsNewestFirst: [] }),
    7 * DAY,
    "normal",
  ],
  ["a new ease leaves a card in the last review", [GOOD, GOOD, GOOD, MANUAL_EASE], exam(), 9.5 * DAY, "before_exam"],
  ["a card that comes back before the review stays", [GOOD], exam(), DAY, "normal"],
  ["known just again", [AGAIN, GOOD], exam(inReview), 2.5 * DAY, "not_good_enough"],
  ["known well", [GOOD, GOOD, GOOD], exam(inReview), 7 * DAY, "more_practice_before_exam"],
] as [string, RepetitionScore[], ExamOfCard, number, string][])(
  "before an exam: %s",
  async (_, scores, of, delay, type) => {
    // One day to learn is more than two answers in a row give after forgetting.
    const scheduler = scores[0] === AGAIN ? { ...phases, initialFixedSteps: [5] } : exponential;
    // The answers lie a minute apart and the newest is at T: three scores give T minus two
    // minutes, T minus one and T.
    const history = scores.map((score, index) => entry(score, T - (scores.length - 1 - index) * MINUTE));
    // The list may have gaps, so an undefined exam stands before the real one and must not disturb
    // it.
    const args = { examsThisCardIsIn: [undefined, of], dontTriggerDayBeforeExamMode: false };
    const result = await ask({ scheduler, history, args });
    expect([(result.nextDate - T) / DAY, result.explanation?.type]).toEqual([delay / DAY, type]);
  },
);

test("the last review has a place at noon of each day until the exam, or of those on which the user studies", () => {
  // Local midnight, not UTC, because learning days follow the user's clock; month 0 is January.
  const place = (day: number) => new Date(2026, 0, day).getTime();
  const daysFor = (studyDays?: WeekdayKey[]) =>
    practicableDayStartsNewestFirst(place(10) + 15 * HOUR, place(13) + 4 * HOUR, 4, studyDays);
  // The 10th counts although the range begins at 15:00 that day. The 13th doesn't, since the range
  // ends at the hour its learning day begins. January 11, 2026 is the only Sunday between.
  expect([daysFor(), daysFor(["sunday"])]).toEqual([[place(12), place(11), place(10)], [place(11)]]);
});

test.each([
  ["a forgotten line comes back alone", [GOOD, AGAIN], MINUTE, "b"],
  ["lines that are all known wait for the card", [GOOD, GOOD], DAY, "main"],
])("%s", async (_, [a, b], delay, drivenBy) => {
  const scores = [
    { zibId: "a", score: a! },
    { zibId: "b", score: b! },
  ] as RepetitionInteraction["subCardScores"];
  // The whole card was answered well in both rows, so its own date is a day away; only a line with
  // an earlier date can win over it.
  const history = [entry(GOOD, T, { subCardScores: scores, isFullMultiLineRep: true })];
  const result = await ask({ history });
  expect([result.nextDate - T, result.explanation?.multiLineDrivenBy]).toEqual([delay, drivenBy]);
});

// The three later answers concern line a alone. If they counted for the card, its date would be
// reckoned from the last of them, minutes after T, and not be exactly 4 days.
test("a line that is forgotten again alone leaves the schedule of the whole card as it is", async () => {
  const line = (score: RepetitionScore) => ({ subCardScores: [{ zibId: "a", score }], isFullMultiLineRep: false });
  const history = [
    entry(EASY, T, { ...line(AGAIN), isFullMultiLineRep: true }),
    ...[AGAIN, EASY, EASY].map((score, i) => entry(score, T + (i + 1) * MINUTE, line(score))),
  ];
  expect((await ask({ history })).nextDate - T).toBe(4 * DAY);
});

// Line b was forgotten at T. While it keeps a schedule, its date of one minute later is the
// earliest and drives the card; once it is dropped, "main" does.
test.each([
  ["one that an answer to all lines leaves out is gone", GOOD, { isFullMultiLineRep: true }, "main"],
  ["all are, once the answer is one text", GOOD, { subCardScores: undefined }, "main"],
  ["an answer to some lines leaves out the others only for now", GOOD, { isFullMultiLineRep: false }, "b"],
  ["nothing is known of older answers", GOOD, {}, "b"],
] as const)("a forgotten line: %s", async (_, score, answer, drivenBy) => {
  const line = (zibId: string, lineScore: RepetitionScore) => ({ zibId, score: lineScore }) as never;
  // The row's fields are spread after the scores, so an explicit undefined removes them, while an
  // empty object leaves it open whether all lines were asked.
  const history = [
    entry(GOOD, T, { subCardScores: [line("a", GOOD), line("b", AGAIN)], isFullMultiLineRep: true }),
    entry(score, T + DAY, { subCardScores: [line("a", GOOD)], ...answer }),
  ];
  expect((await ask({ history })).explanation?.multiLineDrivenBy).toBe(drivenBy);
});

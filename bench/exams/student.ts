/*
 * Plays students through the days before an exam on a simulated clock, so that two ways of
 * studying can be compared. Student.answer is the step that both ways share: it draws whether the
 * card is remembered, adds the answer to the card's history and asks the scheduler for the next
 * time. studyForExam follows the daily goal, chosen by simulation and chosen again when it no
 * longer suffices, and leaves its daily answer counts in the student. studyAsUsual takes those
 * counts as its budget for another student, so studyForExam has to run first.
 */
import { simulateExam } from "#client/cards/exams/exam_simulation.ts";
import { prepareCard } from "#client/cards/exams/prepared_card.ts";
import { firstAnswerDaysLeft, newReviewStartDay } from "#client/cards/exams/review_period.ts";
import { findSmallest } from "#client/cards/exams/searching.ts";
import { estimateTodaysGoal } from "#client/cards/exams/todays_exam_goal.ts";
import { cardsForToday } from "#client/cards/exams/urgency.ts";
import { createFsrsSchedulerState } from "#client/cards/scheduling/fsrs_scheduler.ts";
import { nextSpacingDateForSchedulerSync } from "#client/cards/scheduling/next_date.ts";
import type { ExamOfCard } from "#client/cards/scheduling/schedule_request.ts";
import {
  type NextTimeExplanation,
  NextTimeExplanationType,
  type RepetitionInteraction,
} from "#client/records/card_fields.ts";
import { computeStaleTime } from "#client/records/card_rules.ts";
import { type ExamConfig, getDailyGoalRangeMaxForMin, normalizeExamConfig } from "#client/records/exam_config.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { ONE_DAY_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import type { Random } from "../generate/random.ts";

const scheduler = { schedulerType: SchedulerType.FSRS };
const { AGAIN, GOOD } = RepetitionScore;
/** Ten in the morning of a Monday. */
const START = new Date(2026, 0, 5, 10).getTime();
const DAY_STARTS_AT = 4;
/** From then until the night. */
const WAKING_MS = 14 * 60 * ONE_MINUTE_MS;
/** Of what is shown for the first time. */
const KNOWN_AT_ONCE = 0.7;

interface StudentCard {
  _id: string;
  history: RepetitionInteraction[];
  nextTime: number;
  lastRepetitionTime?: number;
  nextTimeExplanation?: NextTimeExplanation;
}

/** Remembers and forgets as the scheduler's own model of memory says. */
export class Student {
  readonly cards: StudentCard[];
  /**
   * The index is the day: a missed day needs its 0 here, or later counts would shift to the wrong
   * date in studyAsUsual.
   */
  readonly answersPerDay: number[] = [];

  constructor(
    cardCount: number,
    private readonly random: Random,
  ) {
    this.cards = Array.from({ length: cardCount }, (_, index) => {
      return { _id: String(index).padStart(5, "0"), history: [], nextTime: START };
    });
  }

  get answers(): number {
    return this.answersPerDay.reduce((sum, count) => sum + count, 0);
  }

  /** How many cards are probably remembered then. */
  remembers(time: number): number {
    // Adds up chances instead of drawing: cards at 0.9 and 0.5 count as 1.4, and a card never
    // answered as 0.
    return this.cards.reduce((sum, card) => sum + retrievability(card, time), 0);
  }

  answer(card: StudentCard, date: number, exam?: ExamOfCard): void {
    // Has to come before the push, after which the history would already contain this answer.
    const chance = card.history.length > 0 ? retrievability(card, date) : KNOWN_AT_ONCE;
    card.history.push({ date, scheduled: card.nextTime, score: this.random.chance(chance) ? GOOD : AGAIN });
    const args = { examsThisCardIsIn: [exam], dontTriggerDayBeforeExamMode: false };
    const { explanation, nextDate } = nextSpacingDateForSchedulerSync({ scheduler, history: card.history, args });
    // The exam object is passed in again with later cards, so the scheduler then gets the number
    // already put into the period before the exam.
    if (exam && explanation?.type === NextTimeExplanationType.RetrievabilityPeriodPreExam)
      exam.alreadyScheduledCardsForRetreivabilityPeriod++;
    card.nextTime = nextDate;
    card.nextTimeExplanation = explanation;
    card.lastRepetitionTime = date;
  }
}

function retrievability({ history }: StudentCard, time: number): number {
  if (history.length === 0) return 0;
  const { card, engine } = createFsrsSchedulerState(history, scheduler);
  return engine.get_retrievability(card, time, false);
}

export interface Semester {
  days: number;
  isMissed(day: number): boolean;
}

export const examTime = ({ days }: Semester): number => START + days * ONE_DAY_MS;

/** Does each day what today's goal says. */
export async function studyForExam(student: Student, semester: Semester): Promise<void> {
  const { days, isMissed } = semester;
  const reviewStartDay = newReviewStartDay(days);
  const examDate = new Date(examTime(semester));
  let config = await chooseGoal(student, normalizeExamConfig({}, examDate), START, reviewStartDay);
  const exam: ExamOfCard = {
    _id: "exam",
    retrievabilityPeriodStartDate: new Date(START + reviewStartDay * ONE_DAY_MS).setHours(DAY_STARTS_AT),
    examDate: new Date(examTime(semester)).setHours(DAY_STARTS_AT),
    dayStartsAt: DAY_STARTS_AT,
    totalCards: student.cards.length,
    alreadyScheduledCardsForRetreivabilityPeriod: 0,
    examConfig: config,
  };
  for (let day = 0; day < days; day++) {
    const now = START + day * ONE_DAY_MS;
    // Counted from today, so it falls by one a day and turns negative once the review has begun:
    // from 40, day 45 gives -5.
    const reviewStart = reviewStartDay - day;
    const estimate = () =>
      estimateTodaysGoal({
        config,
        now,
        dayStartsAt: DAY_STARTS_AT,
        reviewStartDay: reviewStart,
        practiced: 0,
        forecast: (dueBy, staleBy) => forecast(student, dueBy, staleBy),
      });
    // Behind: the application offers a range that is enough again.
    if (!isMissed(day) && estimate().isOutOfRange) config = await chooseGoal(student, config, now, reviewStart);
    const goal = isMissed(day) ? 0 : estimate().smoothedTodaysGoal;
    const daysToBegin = firstAnswerDaysLeft(days - day, reviewStart);
    let answers = 0;
    // Looks for due cards anew in each round, since an answer moves its card's next time. Ends
    // early when nothing is due before the night.
    while (answers < goal) {
      // What was forgotten is asked again within the hour.
      const due = student.cards.filter((card) => card.nextTime <= now + WAKING_MS);
      const today = cardsForToday(due, (card) => card, { count: goal - answers, daysToBegin });
      if (today.length === 0) break;
      // Answers are a minute apart, the third at 10:02, but a card that is due at 10:07 isn't
      // answered before then.
      for (const card of today) student.answer(card, Math.max(now + answers++ * ONE_MINUTE_MS, card.nextTime), exam);
    }
    student.answersPerDay.push(answers);
  }
}

/** The smallest range that is enough, as it is proposed. */
async function chooseGoal(
  student: Student,
  config: ExamConfig,
  now: number,
  reviewStartDay: number,
): Promise<ExamConfig> {
  const cards = student.cards.map((card) => prepareCard(card, scheduler));
  const withMin = (min: number) => ({
    ...config,
    dailyGoalRangeMin: min,
    dailyGoalRangeMax: getDailyGoalRangeMaxForMin(min),
  });
  // A minimum is enough if the simulation finds no day out of range. The maximum follows from it,
  // so there is one number to search for.
  const min = await findSmallest(1, cards.length, async (each) => {
    const exam = {
      examId: "exam",
      config: withMin(each),
      scheduler,
      cards,
      now,
      dayStartsAt: DAY_STARTS_AT,
      reviewStartDay,
    };
    return (await simulateExam(exam, { onlyValidate: true })).daysOutOfRange.length === 0;
  });
  return withMin(min);
}

/**
 * Gives as many answers as the other student: to so many new cards a day, then to what is due, and with nothing left to do to
 * what would come next. What finds no card at all on the first days is made up for later.
 */
export function studyAsUsual(student: Student, answersPerDay: readonly number[], newCardsPerDay: number): void {
  // Answers that a day couldn't use. If 50 are granted and 39 find a card, the next day may give
  // 11 more than its own count.
  let left = 0;
  for (const [day, count] of answersPerDay.entries()) {
    const now = START + day * ONE_DAY_MS;
    const begun = student.cards.filter((card) => card.history.length === 0).slice(0, newCardsPerDay);
    let answers = 0;
    left += count;
    // Without the test of count, a missed day would spend what is left from earlier days.
    while (count > 0 && answers < left) {
      const known = student.cards.filter((card) => card.history.length > 0);
      known.sort((one, other) => one.nextTime - other.nextTime);
      const due = known.filter((card) => card.nextTime <= now + WAKING_MS);
      // Cards answered today are left out, or the rest of the budget would go to the same few
      // again and again.
      const next = known.filter((card) => card.nextTime > now + WAKING_MS && card.lastRepetitionTime! < now);
      // splice empties begun, so new cards come in the first round only. Those cut off by the
      // budget still have no history and are up again the next day.
      const today = [...begun.splice(0), ...(due.length > 0 ? due : next)].slice(0, left - answers);
      if (today.length === 0) break;
      for (const card of today) {
        const time = now + answers++ * ONE_MINUTE_MS;
        // A card that was forgotten a moment ago waits for its few minutes.
        student.answer(card, card.nextTime <= now + WAKING_MS ? Math.max(time, card.nextTime) : time);
      }
    }
    left -= answers;
    student.answersPerDay.push(answers);
  }
}

/**
 * Cards without an answer are counted apart: their next time is START, so they would otherwise all
 * look due.
 */
function forecast({ cards }: Student, dueBy: readonly number[], staleBy: readonly number[]) {
  const answered = cards.filter((card) => card.history.length > 0);
  return {
    due: dueBy.map((time) => answered.filter((card) => card.nextTime <= time).length),
    stale: staleBy.map(
      (time) => answered.filter((card) => computeStaleTime(card.nextTime, card.lastRepetitionTime) <= time).length,
    ),
    unanswered: cards.length - answered.length,
  };
}

import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { type NextTimeExplanation, NextTimeExplanationType } from "#client/records/card_fields.ts";
import { computeStaleTime } from "#client/records/card_rules.ts";
import { dailyGoalRangeOn, type ExamConfig } from "#client/records/exam_config.ts";
import { daysUntilCalendarDay } from "#client/records/learning_days.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { adjustNextDateForExams, practicableDayStartsNewestFirst } from "../scheduling/exam_adjustment.ts";
import type { ExamOfCard } from "../scheduling/schedule_request.ts";
import {
  DUE_DAYS_AHEAD,
  dayGoal,
  FIRST_ANSWER_GRACE_DAYS,
  firstAnswerDay,
  STALE_DAYS_AHEAD,
  STALE_GRACE_DAY,
} from "./day_goal.ts";
import { DayNumbers, studyDaysUntilExam } from "./day_numbers.ts";
import { type PreparedCard, SimulatedHistory } from "./prepared_card.ts";
import { firstAnswerDaysLeft } from "./review_period.ts";
import type { StoredNextDate } from "./schedule_info.ts";
import { inOrderOfUrgency } from "./urgency.ts";

/** What a run needs to know. It reads nothing else, and changes none of it. */
export interface ExamToSimulate {
  examId: string;
  config: ExamConfig;
  scheduler: SchedulerConfig;
  cards: readonly PreparedCard[];
  now: number;
  /** The hour at which learning days begin. */
  dayStartsAt: number;
  /** The last review begins with this day. Negative when it has begun. */
  reviewStartDay: number;
  /** How many of the cards that are still to be learnt are begun on which day. */
  newCardsByDay?: ReadonlyMap<number, number>;
  /** Cards of the exam that were practised today. */
  practicedToday?: number;
}

export interface ExamRunOptions {
  /** Ends with the first day that asks for too much: the caller only wants to know whether there is one. */
  onlyValidate?: boolean;
  /** Asked after each day: throws when nobody waits for the answer any more. */
  checkIfWanted?(): void;
}

/** One answer, for whoever counts them. */
export interface SimulatedAnswer {
  cardIndex: number;
  day: number;
  /** The day on which the card had come due: -1 for any before today. */
  dueDay: number;
  explanation?: NextTimeExplanation;
  /** The first one of a card that was still to be learnt. */
  isFirstOfNewCard: boolean;
  /** Probably forgotten by then, for want of an earlier answer. */
  isAfterStale: boolean;
}

export interface ExamRun {
  answers: SimulatedAnswer[];
  /** Days on which more would have to be practised than the range allows. */
  daysOutOfRange: number[];
  nextDateToStorePerCard: Record<string, StoredNextDate>;
  /** How many cards have their next date in the last review once these are stored. */
  placedInReview: number;
  /** By index: cards that would not be practised before the exam although they should. */
  neverPracticed: number[];
  /** By index: cards as the last day leaves them. */
  histories: SimulatedHistory[];
}

const { AGAIN, GOOD } = RepetitionScore;
const { RetrievabilityPeriodPreExam } = NextTimeExplanationType;
const MOST_ANSWERS_A_DAY = 50;
/** One answer in so many is a wrong one, where the exam asks for cards that are known well. */
const ANSWERS_UNTIL_FORGOTTEN = 20;

interface SimulatedCard {
  readonly index: number;
  readonly prepared: PreparedCard;
  readonly history: SimulatedHistory;
  isToLearn: boolean;
  /** Never answered: it may wait for its turn, and be begun before it. */
  isWaiting: boolean;
  nextTime: number;
  dueDay: number;
  /** What was stale before anybody planned gets some days more. */
  staleDay: number;
  explanation?: NextTimeExplanation;
  answers: number;
  lastDay: number;
  answersOnLastDay: number;
}

/** Practises the cards day by day until the exam, as the user is expected to. */
export async function simulateExam(exam: ExamToSimulate, options: ExamRunOptions = {}): Promise<ExamRun> {
  const simulation = new ExamSimulation(exam, options);
  const slices = new TimeSlices();
  for (let day = 0; day < simulation.examDay; day++) {
    if (!simulation.practiceOn(day)) break;
    options.checkIfWanted?.();
    await slices.pause();
  }
  return simulation.finish();
}

class ExamSimulation {
  readonly examDay: number;
  private readonly days: DayNumbers;
  private readonly exam: ExamOfCard;
  private readonly cards: SimulatedCard[];
  private readonly toLearn: SimulatedCard[] = [];
  /** Each card that is practised before the exam stands in one of these: what is due, or the day on which it will be. */
  private due: SimulatedCard[] = [];
  private readonly dueOnDay: SimulatedCard[][];
  /** How many of those cards go stale on a day. */
  private readonly staleOnDay: number[];
  private readonly isStudyDay: boolean[];
  /** Answered today already. Those that come back are asked beside what the day still wants. */
  private readonly doneToday: ReadonlySet<SimulatedCard>;
  /** Planned for today, and for days before it on which nothing was practised. */
  private cardsToBegin = 0;
  private readonly run: ExamRun;

  constructor(
    private readonly input: ExamToSimulate,
    private readonly options: ExamRunOptions,
  ) {
    const { cards, config, dayStartsAt, examId, now, reviewStartDay, scheduler } = input;
    this.examDay = Math.max(0, daysUntilCalendarDay(config.examDate, now, dayStartsAt));
    this.days = new DayNumbers(now, this.examDay, dayStartsAt);
    this.isStudyDay = studyDaysUntilExam(config, this.days, this.examDay);
    this.dueOnDay = Array.from({ length: this.examDay + 1 }, () => []);
    this.staleOnDay = Array.from({ length: this.examDay + 1 }, () => 0);
    const reviewStart = this.days.startOf(reviewStartDay);
    const examDate = this.days.startOf(this.examDay);
    // What is already past can't be chosen any more.
    const firstDay = Math.max(now, reviewStart);
    this.exam = {
      _id: examId,
      retrievabilityPeriodStartDate: reviewStart,
      examDate,
      dayStartsAt,
      examConfig: config,
      totalCards: cards.length,
      alreadyScheduledCardsForRetreivabilityPeriod: 0,
      retrievabilityPeriodPracticableDayStartsNewestFirst:
        this.examDay > 0
          ? practicableDayStartsNewestFirst(firstDay, examDate, dayStartsAt, config.prioritizedStudyDays)
          : [],
    };
    this.cards = cards.map((prepared, index) => ({
      index,
      prepared,
      history: new SimulatedHistory(prepared, scheduler),
      isToLearn:
        !!prepared.card.notYetLearned || (prepared.isNew && !!config.treatNewStateCardsAsNeedToLearnForPreview),
      isWaiting: prepared.isNew && prepared.run.length === 0,
      nextTime: prepared.card.nextTime,
      dueDay: -1,
      staleDay: Number.POSITIVE_INFINITY,
      explanation: prepared.card.nextTimeExplanation ?? undefined,
      answers: 0,
      lastDay: -1,
      answersOnLastDay: 0,
    }));
    const isDoneToday = ({ prepared: { run } }: SimulatedCard) => (run.at(-1)?.date ?? 0) >= this.days.startOf(0);
    this.doneToday = new Set(input.practicedToday ? this.cards.filter(isDoneToday) : []);
    this.run = {
      answers: [],
      daysOutOfRange: [],
      nextDateToStorePerCard: {},
      placedInReview: 0,
      neverPracticed: [],
      histories: this.cards.map(({ history }) => history),
    };
    this.giveFirstDays();
  }

  /** False when the run ends here. */
  practiceOn(day: number): boolean {
    const back: SimulatedCard[] = [];
    const practice = (card: SimulatedCard) => {
      this.answer(card, day);
      if (card.dueDay <= day) back.push(card);
      else this.schedule(card);
    };
    this.cardsToBegin += this.input.newCardsByDay?.get(day) ?? 0;
    this.due.push(...this.dueOnDay[day]!);
    this.dueOnDay[day] = [];
    if (this.isStudyDay[day]) {
      for (const card of this.toLearn.splice(0, this.cardsToBegin)) practice(card);
      this.cardsToBegin = 0;
      const goal = this.goalOf(day);
      if (goal === undefined) return false;
      const again = this.due.filter((card) => this.isDoneOn(day, card));
      this.due = inOrderOfUrgency(
        this.due.filter((card) => !this.isDoneOn(day, card)),
        inTurn,
      );
      const today = this.due.splice(0, goal);
      const more = this.waitingCards(goal - today.length);
      for (const card of [...again, ...today, ...more]) {
        this.countStale(card, -1);
        practice(card);
      }
    }
    // What was forgotten comes back within minutes.
    for (let card = back.shift(); card; card = back.shift()) practice(card);
    return true;
  }

  finish(): ExamRun {
    const isLeft = (card: SimulatedCard) => card.answers === 0 && (card.isToLearn || card.dueDay < this.examDay);
    this.run.neverPracticed = this.examDay > 0 ? this.cards.filter(isLeft).map(({ index }) => index) : [];
    return this.run;
  }

  private giveFirstDays(): void {
    const { cards, examDay, exam } = this;
    const answered = cards.filter((card) => !card.isToLearn && !card.isWaiting);
    for (const card of answered) card.dueDay = this.days.dayOf(card.nextTime);
    const isInReview = ({ nextTime }: SimulatedCard) =>
      exam.retrievabilityPeriodStartDate <= nextTime && nextTime < exam.examDate;
    exam.alreadyScheduledCardsForRetreivabilityPeriod = answered.filter(isInReview).length;
    for (const card of answered) {
      if (card.dueDay >= examDay) this.placeInReview(card);
      const staleTime = computeStaleTime(card.nextTime, card.history.entries.at(-1)?.date);
      card.staleDay = Math.max(STALE_GRACE_DAY, this.days.dayOf(staleTime));
      if (card.dueDay < examDay) this.schedule(card);
    }
    this.run.placedInReview = exam.alreadyScheduledCardsForRetreivabilityPeriod;
    const byTime = (one: SimulatedCard, other: SimulatedCard) => one.nextTime - other.nextTime || byId(one, other);
    this.toLearn.push(...cards.filter((card) => card.isToLearn));
    const waiting = cards.filter((card) => !card.isToLearn && card.isWaiting).sort(byTime);
    const daysToBegin = firstAnswerDaysLeft(examDay, this.input.reviewStartDay);
    for (const [index, card] of waiting.entries()) {
      card.dueDay = firstAnswerDay(index, waiting.length, daysToBegin);
      card.staleDay = card.dueDay + FIRST_ANSWER_GRACE_DAYS;
      if (card.dueDay < examDay) this.schedule(card);
    }
  }

  /** A card that would come back only after the exam is asked once more before it, by the rule for real answers. */
  private placeInReview(card: SimulatedCard): void {
    const { nextTime, history, prepared } = card;
    const args = { examsThisCardIsIn: [this.exam], dontTriggerDayBeforeExamMode: true };
    const { explanation, nextDate } = adjustNextDateForExams({ nextDate: nextTime }, history.entries, args);
    if (explanation?.type !== RetrievabilityPeriodPreExam) return;
    this.exam.alreadyScheduledCardsForRetreivabilityPeriod++;
    card.nextTime = nextDate;
    card.dueDay = this.days.dayOf(nextDate);
    card.explanation = explanation;
    this.run.nextDateToStorePerCard[prepared.card._id] = {
      dayNumber: card.dueDay,
      explanation,
      reason: "currently_after_exam_date",
    };
  }

  private schedule(card: SimulatedCard): void {
    if (card.dueDay >= this.examDay) return;
    this.dueOnDay[Math.max(0, card.dueDay)]!.push(card);
    this.countStale(card, 1);
  }

  private countStale({ staleDay }: SimulatedCard, change: 1 | -1): void {
    if (staleDay <= this.examDay) this.staleOnDay[staleDay]! += change;
  }

  /** Nothing when this day already tells that the plan does not fit. */
  private goalOf(day: number): number | undefined {
    const { config, practicedToday = 0, reviewStartDay } = this.input;
    const done = day === 0 ? practicedToday : 0;
    const daysLeft = this.examDay - day;
    const sum = (counts: readonly number[]) => counts.reduce((total, count) => total + count, 0);
    const countLeft = (cards: readonly SimulatedCard[]) =>
      done > 0 ? cards.filter((card) => !this.isDoneOn(day, card)).length : cards.length;
    const dueNow = countLeft(this.due) + done;
    let dueCount = dueNow;
    const dueBy = Array.from({ length: Math.min(DUE_DAYS_AHEAD, daysLeft) }, (_, ahead) => {
      dueCount += countLeft(this.dueOnDay[day + ahead]!);
      return dueCount;
    });
    let staleCount = sum(this.staleOnDay.slice(0, day));
    const staleBy = Array.from({ length: Math.min(STALE_DAYS_AHEAD, daysLeft) }, (_, ahead) => {
      staleCount += this.staleOnDay[day + ahead]!;
      return staleCount && staleCount + done;
    });
    const studyDays = (days: number) => this.isStudyDay.slice(day, day + days).filter(Boolean).length;
    const isLastReview = config.enableRetrievabilityPeriod && day >= reviewStartDay;
    const cardsLeft = dueNow + sum(this.dueOnDay.slice(day, this.examDay).map(countLeft));
    const { goal, isOutOfRange } = dayGoal({
      dueBy,
      staleBy,
      studyDaysBy: dueBy.map((_, ahead) => studyDays(ahead + 1)),
      available: dueBy[0]! + this.countWaiting(day),
      finalPeriod: isLastReview ? { cardsLeft, daysLeft: studyDays(daysLeft) } : undefined,
      ...dailyGoalRangeOn(config, this.days.dateOf(day)),
    });
    if (isOutOfRange) this.run.daysOutOfRange.push(day);
    return isOutOfRange && this.options.onlyValidate ? undefined : Math.max(0, goal - done);
  }

  private isDoneOn(day: number, card: SimulatedCard): boolean {
    return day === 0 && this.doneToday.has(card);
  }

  private countWaiting(day: number): number {
    return this.dueOnDay.slice(day + 1).reduce((sum, cards) => sum + cards.filter((card) => card.isWaiting).length, 0);
  }

  /** Cards that were never answered and whose turn comes on a later day. */
  private waitingCards(count: number): SimulatedCard[] {
    const taken: SimulatedCard[] = [];
    for (let day = 0; day < this.dueOnDay.length && taken.length < count; day++) {
      const cards = this.dueOnDay[day]!;
      const next = cards.filter((card) => card.isWaiting).slice(0, count - taken.length);
      if (next.length > 0) this.dueOnDay[day] = cards.filter((card) => !next.includes(card));
      taken.push(...next);
    }
    return taken;
  }

  private answer(card: SimulatedCard, day: number): void {
    const { days, exam, run } = this;
    if (card.lastDay !== day) card.answersOnLastDay = 0;
    if (card.answersOnLastDay === MOST_ANSWERS_A_DAY) {
      const message = "Exam simulation repeated a card too many times in one day";
      try {
        const record = this.recordOfRepeatedCard(card, day);
        console.error(message, record);
        addPersistedLog("exam_scheduler", message, record);
      } catch {
        // What matters is the error.
      }
      throw new Error(message);
    }
    card.answersOnLastDay++;
    card.lastDay = day;
    const isFirstOfNewCard = card.isToLearn && card.answers === 0;
    // What waits for its turn may be begun at any time.
    const dueTime = card.isWaiting || isFirstOfNewCard ? 0 : card.nextTime;
    const lastAnswer = card.history.entries.at(-1)?.date ?? 0;
    const date = Math.max(days.startOf(day), dueTime, lastAnswer);
    const count = run.answers.length;
    const isForgotten =
      this.input.config.enableMasteryGuarantee &&
      count % ANSWERS_UNTIL_FORGOTTEN === ANSWERS_UNTIL_FORGOTTEN - 1 &&
      (card.answers < 2 || !card.history.wasForgottenLately());
    run.answers.push({
      cardIndex: card.index,
      day,
      dueDay: card.isWaiting || isFirstOfNewCard ? day : card.dueDay,
      explanation: card.explanation,
      isFirstOfNewCard,
      isAfterStale: !card.isWaiting && card.staleDay < day,
    });
    card.answers++;
    card.isWaiting = false;
    const answer = {
      date,
      scheduled: date,
      score: isForgotten ? AGAIN : GOOD,
      explanation: card.explanation,
      responseTime: 0,
    };
    const args = { examsThisCardIsIn: [exam], dontTriggerDayBeforeExamMode: false };
    const { explanation, nextDate } = card.history.add(answer, args);
    if (nextDate < date) throw new Error("nextDate < date");
    if (explanation?.type === RetrievabilityPeriodPreExam) exam.alreadyScheduledCardsForRetreivabilityPeriod++;
    card.nextTime = nextDate;
    card.dueDay = days.dayOf(nextDate);
    card.explanation = explanation;
    card.staleDay = days.dayOf(computeStaleTime(nextDate, date));
  }

  /** For the log: without it nobody could tell which schedule led there. */
  private recordOfRepeatedCard(
    { answers, answersOnLastDay, history, isToLearn, nextTime, prepared }: SimulatedCard,
    day: number,
  ) {
    const { config, scheduler } = this.input;
    const { entries } = history;
    const last = entries.at(-1)?.date;
    const daysBetween = (from: number | undefined, to: number | undefined) =>
      from === undefined || to === undefined ? null : (to - from) / ONE_DAY_MS;
    return {
      schemaVersion: 2,
      stage: "day_by_day",
      simulatedReps: answers,
      simulatedRepsOnDay: answersOnLastDay,
      limitPerDay: MOST_ANSWERS_A_DAY,
      historyLength: entries.length,
      schedulerType: scheduler.schedulerType ?? "unknown",
      maximumIntervalDays: finite(scheduler.maxDays),
      targetRetention: finite(scheduler.targetRetention),
      simulatedSpanDays: daysBetween(entries[prepared.run.length]?.date, last),
      nextIntervalDays: daysBetween(last, nextTime),
      remainingHorizonDays: this.examDay - day,
      practiceEarly: null,
      validationOnly: !!this.options.onlyValidate,
      isNeedToLearn: isToLearn,
      dailyGoalRangeMin: finite(config.dailyGoalRangeMin),
      dailyGoalRangeMax: finite(config.dailyGoalRangeMax),
      enableMasteryGuarantee: config.enableMasteryGuarantee,
      enableRetrievabilityPeriod: config.enableRetrievabilityPeriod,
    };
  }
}

const finite = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);

const inTurn = ({ explanation, history, nextTime, prepared }: SimulatedCard) => ({
  _id: prepared.card._id,
  nextTime,
  nextTimeExplanation: explanation,
  lastRepetitionTime: history.entries.at(-1)?.date,
});

function byId({ prepared: { card: one } }: SimulatedCard, { prepared: { card: other } }: SimulatedCard): number {
  return one._id < other._id ? -1 : 1;
}

import type { NextTimeExplanation } from "#client/records/card_fields.ts";
import type { CatchUpPeriod, ExamConfig } from "#client/records/exam_config.ts";

/** Works out plans for exams, in the heavy worker. Nothing is written. */
export interface ExamPlanner {
  /** Each day until the exam, as the user is expected to practise. With the deck's own configuration when none is given. */
  schedule(deckId: string, owner: string, config?: ExamConfig, options?: ExamPlanOptions): Promise<ExamScheduleInfo>;
  /** Whether the daily goals of the configuration are enough. */
  fits(deckId: string, owner: string, config: ExamConfig, options?: ExamPlanOptions): Promise<boolean>;
}

export interface ExamPlanOptions {
  /** The exam covers these Zibs instead of the deck. */
  sourceIds?: readonly string[];
  /** Cards that no goal would be enough for. They are left out of the question whether a plan fits. */
  exemptCardIds?: readonly string[];
  /** The number of cards that are still to be learnt, in place of those that there are. */
  learningScheduleCardCount?: number;
  /** Who asks, such as one wizard: `giveUpExamPlans` with the same name ends what is still being worked out for it. */
  askedBy?: string;
}

/** By the day, as `toDateString` writes it. A day without a count has no entry. */
export type CountsPerDay = Record<string, number>;

/** How an exam is prepared for, day by day. All counts are of answers unless they say otherwise. */
export interface ExamScheduleInfo {
  /** The day on which it was worked out, by its date bucket: on another day it is worth nothing. */
  dateBucket: string;
  totalCardsPerDay: CountsPerDay;
  /** First answers of cards that were made to be learnt first, and all others. */
  newCardsPerDay: CountsPerDay;
  reviewCardsPerDay: CountsPerDay;
  /** In the last review; of cards that were not known well enough in it; of others that came back in it. */
  repetitionPeriodCardsPerDay: CountsPerDay;
  masteryCardsPerDay: CountsPerDay;
  retrievabilityMasteryCardsPerDay: CountsPerDay;
  /** Answers on the day on which the card came due, and later. */
  practicedDueSameDayPerDay: CountsPerDay;
  practicedDeferredPerDay: CountsPerDay;
  /** For each day, how many cards are practised for the first, second, … time. */
  practiceCountPerDay: Record<string, Record<number, number>>;
  /** Cards of the exam that were last practised on each of the days before today. */
  pastPracticeCardsPerDay: CountsPerDay;
  /** Days on which more would have to be practised than the range of the daily goal allows. */
  daysOutOfRange: string[];
  /** Answers after the card had probably been forgotten, and the cards. */
  simulatedRepsPracticedAfterStale: number;
  cardIdsPracticedAfterStale: string[];
  /** Cards that would not be practised before the exam. */
  invalidCardIds: string[];
  totalNumInvalidCards: number;
  /** Cards that would come back only after the exam get a day in the last review. */
  nextDateToStorePerCard: Record<string, StoredNextDate>;
  /** How many cards have their next date in the last review once these are stored. */
  alreadyScheduledCardsForRetrievabilityPeriod: number;
  retrievabilityPeriodStartDate: Date;
  /** Cards that were made to be learnt first and are by then. */
  newScheduledCards: number;
  totalInteractions: number;
  totalInteractionsForNewCards: number;
  totalCards: number;
  /** Without those that are still to be learnt. */
  numCardsWithExistingHistory: number;
  /** Not rounded. */
  practiceTimesPerCard: number;
}

export interface StoredNextDate {
  /** From today. */
  dayNumber: number;
  explanation?: NextTimeExplanation;
  reason: "currently_after_exam_date";
}

/** A range of cards a day, as it is proposed for an exam. */
export interface DailyGoalRangePlan {
  examDateTime: number;
  expectedNewCards: number;
  min: number;
  max: number;
  /** The most that could make sense: all cards on one day. */
  customMax: number;
  /** They can't be practised in time, whatever the goal. */
  cardIdsLeftOut: string[];
  noGoalFitsPlan: boolean;
}

/** More cards a day for some days, then fewer than without them. */
export interface CatchUpOption {
  days: number;
  catchUp: CatchUpPeriod;
  /** The smallest daily goal that is enough after it. */
  afterMin: number;
}

/** A daily goal to choose. */
export interface DailyGoalChoice {
  /** "smoothed" is the smallest that fits. The others leave room for missed days. */
  choice: "smoothed" | "missed_day" | "missed_weekend";
  minCards: number;
  maxCards: number;
}

import type { NextTimeExplanation, RepetitionInteraction } from "#client/records/card_fields.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";

/** What is asked of a scheduler. */
export interface ScheduleRequest {
  scheduler: SchedulerConfig;
  /** For a card without answers. Now when not given. */
  fallbackTime?: number;
  history: readonly RepetitionInteraction[];
  /** Spreads long intervals a little, so that cards learnt together don't come back together for ever. */
  fuzz?: boolean;
  args?: NextSpacingDateArgs;
}

export interface NextDate {
  nextDate: number;
  explanation?: NextTimeExplanation;
  /** What a plugin's scheduler wants to find again at the next answer. */
  pluginData?: unknown;
}

/** The exams that a card is learnt for. */
export interface NextSpacingDateArgs {
  examsThisCardIsIn: readonly (ExamOfCard | null | undefined)[];
  dontTriggerDayBeforeExamMode: boolean;
  /** The simulation of an exam collects here how days were chosen. */
  simulateDebugInfo?: unknown[];
}

export interface ExamOfCard {
  /** The exam deck's Zib. */
  _id: string;
  /** From then on every card of the exam is asked once more. */
  retrievabilityPeriodStartDate: number;
  alreadyScheduledCardsForRetreivabilityPeriod: number;
  /** The beginning of the exam's learning day. */
  examDate: number;
  /** The hour at which its learning days begin. */
  dayStartsAt: number;
  totalCards: number;
  examConfig: Partial<
    Pick<ExamConfig, "enableRetrievabilityPeriod" | "enableMasteryGuarantee" | "prioritizedStudyDays">
  >;
  retrievabilityPeriodPracticableDayStartsNewestFirst?: readonly number[];
}

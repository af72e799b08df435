import { type CatchUpPeriod, type ExamConfig, normalizeExamConfig } from "#client/records/exam_config.ts";
import type { WeekdayKey } from "#client/records/weekdays.ts";

/** What the user has answered while setting up an exam. Nothing of it is written before the last slide. */
export interface ExamAnswers {
  /** Documents of the folder that the exam is on. All of it when not given. */
  documentIds?: readonly string[];
  /** Of an exam on some documents. */
  name: string;
  examDate?: Date;
  hasFinalReview: boolean;
  hasMastery: boolean;
  /** Of an exam that exists, until an answer changes that it follows from. */
  goal?: ChosenGoal;
  /** Which of the proposed goals. The recommended one when not given. */
  goalKey?: string;
  studyDays: readonly WeekdayKey[];
}

export interface ChosenGoal {
  min: number;
  max: number;
  catchUpPeriod?: CatchUpPeriod;
}

/** In the order in which they are shown. The names are stored with the usage of the application. */
export const examSchedulerSlides = [
  "welcome",
  "content",
  "content-select",
  "deck-name",
  "exam-date",
  "how-it-works",
  "catch-up",
  "retrievability",
  "daily-goal",
  "daily-goal-preview",
  "study-days",
  "mastery",
  "confirm",
] as const;
export type ExamSlide = (typeof examSchedulerSlides)[number];

export interface SetupState {
  /** The exam exists: the user begins with what is set, and goes from there to single questions. */
  isExisting: boolean;
  /** Cards that were left undone. */
  overdueCards: number;
  /** How many documents with cards there are to choose from. */
  documentCount: number;
}

/** They are done within a day or two, and need no catching up. */
export const FEW_CARDS = 20;

export function slidesOf({ documentIds, hasFinalReview }: ExamAnswers, state: SetupState): ExamSlide[] {
  const { documentCount, isExisting, overdueCards } = state;
  const left = new Set<ExamSlide>();
  if (isExisting || documentCount < 2) left.add("content");
  if (isExisting || !documentIds) for (const slide of ["content-select", "deck-name"] as const) left.add(slide);
  if (isExisting)
    for (const slide of ["welcome", "how-it-works", "catch-up", "daily-goal-preview"] as const) left.add(slide);
  if (overdueCards <= FEW_CARDS) left.add("catch-up");
  // A card can be asked until it is known only in the last review.
  if (!hasFinalReview) left.add("mastery");
  return examSchedulerSlides.filter((slide) => !left.has(slide));
}

export function answersOf(config: ExamConfig | undefined): ExamAnswers {
  if (!config) return { name: "", hasFinalReview: true, hasMastery: true, studyDays: [] };
  return {
    name: "",
    examDate: config.examDate,
    hasFinalReview: config.enableRetrievabilityPeriod,
    hasMastery: config.enableMasteryGuarantee,
    goal: { min: config.dailyGoalRangeMin, max: config.dailyGoalRangeMax, catchUpPeriod: config.catchUpPeriod },
    studyDays: config.prioritizedStudyDays,
  };
}

/** For previews and for saving. What the exam had beside the answers, such as its learning plan, stays. */
export function configOf(
  { examDate, goal, hasFinalReview, hasMastery, studyDays }: ExamAnswers,
  existing?: ExamConfig,
): ExamConfig | undefined {
  if (!examDate) return undefined;
  const range = goal && { dailyGoalRangeMin: goal.min, dailyGoalRangeMax: goal.max };
  const config = {
    ...existing,
    ...range,
    catchUpPeriod: goal?.catchUpPeriod,
    enableRetrievabilityPeriod: hasFinalReview,
    enableMasteryGuarantee: hasFinalReview && hasMastery,
    prioritizedStudyDays: studyDays,
  };
  return normalizeExamConfig(config, examDate);
}

import { toWeekdayKey, type WeekdayKey } from "./weekdays.ts";

/** How a deck is learnt for its exam. Stored as one JSON text; fields that stand nowhere here are kept. */
export interface ExamConfig {
  version: number;
  /** Follows the deck's exam date, whatever is stored. */
  examDate: Date;
  /** Cards a day. */
  dailyGoalRangeMin: number;
  dailyGoalRangeMax: number;
  /** Every card is asked once more in the last days. */
  enableRetrievabilityPeriod: boolean;
  /** A card that is not known well then comes back soon. */
  enableMasteryGuarantee: boolean;
  /** The days on which the user studies. Every day counts when there are none. */
  prioritizedStudyDays: readonly WeekdayKey[];
  /** More cards a day for a while, to catch up. */
  catchUpPeriod?: CatchUpPeriod;
  /** In milliseconds. */
  firstConfiguredAt?: number;
  /** From 0 to 360. */
  eventColorHue?: number;
  /** Where it is not that of the deck: the exam of a whole folder. */
  examName?: string;

  /** The plan for cards that are still to be learnt. */
  learningPlan?: LearningPlan;
  /** As "2026-03-09", like the next one. */
  learningStartDate?: string;
  learningEndDate?: string;
  /** The plan as the user has set it, in cards by the Monday of the week. */
  learningCardUnitsPerWeek?: Readonly<Record<string, number>>;
  /** Whether new content comes with a class, or the user sets the pace. */
  learningScheduleType?: "class_schedule" | "self_studying_exam";
  /** How many new cards the user expects to add. The values together are for a week. */
  newAmountAddedDaily?: Readonly<Record<string, number>>;

  /** For previews only, never stored: cards without an answer are learnt by the plan. */
  treatNewStateCardsAsNeedToLearnForPreview?: boolean;
  /** For previews only, never stored: days on which nothing is practised, as `toDateString` writes them. */
  suppressedPracticeDateStringsForPreview?: readonly string[];
  [field: string]: unknown;
}

export interface CatchUpPeriod {
  dailyGoalMin: number;
  dailyGoalMax: number;
  /** The last day of it, as `toDateString` writes it. */
  untilDateString: string;
}

/** How many cards are to be learnt in each week until shortly before the exam. */
export interface LearningPlan {
  /** A plan with another value than 1 is none. */
  unitsVersion: number;
  /** By the Monday of the week, such as "2026-03-09". With the cards learnt in it, and with those expected for it. */
  cardsPerWeek: Readonly<Record<string, number>>;
  /** Cards that are still to be added, counted in `cardsPerWeek`. */
  expectedNewCards: number;
  /** The cards that there were when the plan was made. */
  baselineCards: number;
}

const EXAM_CONFIG_VERSION = 2;
const DEFAULT_DAILY_GOAL = 20;

export function getDailyGoalRangeMaxForMin(min: number): number {
  return min + Math.max(5, Math.ceil(min / 2));
}

/** How many cards may be asked for on a day: more while the user catches up. */
export function dailyGoalRangeOn(
  { catchUpPeriod, dailyGoalRangeMax: max, dailyGoalRangeMin: min }: ExamConfig,
  day: Date,
): { min: number; max: number } {
  const isCatchingUp = !!catchUpPeriod && day <= new Date(catchUpPeriod.untilDateString);
  return isCatchingUp ? { min: catchUpPeriod.dailyGoalMin, max: catchUpPeriod.dailyGoalMax } : { min, max };
}

/** A configuration of any version as one of the present, with defaults for what is absent or unusable. */
export function normalizeExamConfig(stored: Record<string, unknown>, examDate: Date): ExamConfig {
  const min = positiveNumber(stored.dailyGoalRangeMin) ?? DEFAULT_DAILY_GOAL;
  const max = positiveNumber(stored.dailyGoalRangeMax) ?? getDailyGoalRangeMaxForMin(min);
  const days = stored.prioritizedStudyDays;
  return {
    ...stored,
    version: EXAM_CONFIG_VERSION,
    examDate,
    dailyGoalRangeMin: Math.min(min, max),
    dailyGoalRangeMax: Math.max(min, max),
    enableRetrievabilityPeriod: stored.enableRetrievabilityPeriod !== false,
    enableMasteryGuarantee: stored.enableMasteryGuarantee !== false,
    prioritizedStudyDays: Array.isArray(days) ? days.flatMap((day) => toWeekdayKey(String(day)) ?? []) : [],
    firstConfiguredAt: positiveNumber(stored.firstConfiguredAt),
  };
}

function positiveNumber(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined;
}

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
  /** The first three letters of English weekdays. Every day counts when there are none. */
  prioritizedStudyDays: readonly string[];
  /** In milliseconds. */
  firstConfiguredAt?: number;
  [field: string]: unknown;
}

const EXAM_CONFIG_VERSION = 2;
const DEFAULT_DAILY_GOAL = 20;

export function getDailyGoalRangeMaxForMin(min: number): number {
  return min + Math.max(5, Math.ceil(min / 2));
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
    prioritizedStudyDays: Array.isArray(days) ? days.filter((day) => typeof day === "string") : [],
    firstConfiguredAt: positiveNumber(stored.firstConfiguredAt),
  };
}

function positiveNumber(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined;
}

import type { NestedEntries } from "#client/settings/setting_definition.ts";
import { parseNestedCounterKey } from "./day_keys.ts";
import type { ExamGoalMark } from "./goal_settings.ts";

/** The part of a day's goal that an answer counts for, as it is stored: "active", "other" or the id of an exam deck. */
export type PracticeScopeKey = string;

/** How many cards to practise on a day, as one device has worked it out. */
export interface DailyGoalRecord {
  /** Older records have only this and `streakGoal`. */
  totalGoal: number;
  totalGoalWithDueCount?: { totalGoal: number; numCurrentlyDue: number };
  computedAt?: number;
  /** The first positive one of the day. */
  firstTotalGoal?: number;
  /** Enough to keep the streak. 0 while it is not set. */
  streakGoal?: number;
  /** The part for cards of active decks. */
  activeGoal?: number;
  /** The part for all other cards but those of exams. */
  nonActiveGoal?: number;
  examGoalsByExamId?: Record<string, number>;
  examCardCountsByExamId?: Record<string, number>;
  calculationDetails?: DailyGoalCalculationDetails;
}

export interface DailyGoalCalculationDetails {
  activeDailyTargetMode: string;
  includeAllCardsInDailyGoal: boolean;
  activeCards: GoalPartDetails & { dueToday: number; dueOverPeriod: number };
  nonActiveCards: GoalPartDetails & { dailyTarget?: number; goalFromExamsAndActive: number };
  examGoalsByExamId: Record<string, ExamGoalDetails>;
}

export interface GoalPartDetails {
  cap?: number;
  capKind?: "shared" | "row";
  finalGoal: number;
  numCurrentlyDue: number;
  interactionsOverPeriod: number;
  periodDays: number;
  smoothedDailyGoal: number;
}

export interface ExamGoalDetails extends GoalPartDetails {
  source?: string;
  staleCardsCount?: number;
  stalePeriodDays?: number;
}

export interface DailyGoalProgress {
  /** Cards credited to "active", "other" and each exam deck. */
  perScope: Record<string, number>;
  progress: number;
  totalGoal: number;
  /** Credited to exams that were done without practising their whole part. */
  satisfiedExamCredit: number;
}

type Entries<V> = NestedEntries<V> | undefined;

export function sumCounterByDateBucket(entries: Entries<number>): Map<string, number> {
  const sums = new Map<string, number>();
  forEachDay(entries, (dateBucket, count) => sums.set(dateBucket, (sums.get(dateBucket) ?? 0) + count));
  return sums;
}

export function sumScopeCountsByDateBucket(
  entries: Entries<Record<string, number>>,
): Map<string, Record<string, number>> {
  const sums = new Map<string, Record<string, number>>();
  forEachDay(entries, (dateBucket, counts) => {
    const sum = sums.get(dateBucket) ?? {};
    for (const [scope, count] of Object.entries(counts)) sum[scope] = (sum[scope] ?? 0) + count;
    sums.set(dateBucket, sum);
  });
  return sums;
}

/** Of several devices the one with the smallest positive goal decides; among equal ones the latest. */
export function pickDailyGoalRecordsByDateBucket(entries: Entries<DailyGoalRecord>): Map<string, DailyGoalRecord> {
  const chosen = new Map<string, DailyGoalRecord>();
  forEachDay(entries, (dateBucket, record) => {
    const other = chosen.get(dateBucket);
    if (!other || isBetter(record, other)) chosen.set(dateBucket, record);
  });
  return chosen;
}

/** Without those that were left for the day: their parts are not done. */
export const satisfiedExamIdsByDateBucket = (entries: Entries<ExamGoalMark>): Map<string, Set<string>> =>
  examIdsByDateBucket(entries, ({ reason }) => reason !== "left");

export const leftExamIdsByDateBucket = (entries: Entries<ExamGoalMark>): Map<string, Set<string>> =>
  examIdsByDateBucket(entries, ({ reason }) => reason === "left");

function examIdsByDateBucket(
  entries: Entries<ExamGoalMark>,
  test: (mark: ExamGoalMark) => boolean,
): Map<string, Set<string>> {
  const ids = new Map<string, Set<string>>();
  forEachDay(entries, (dateBucket, mark, examId) => {
    if (test(mark)) ids.set(dateBucket, (ids.get(dateBucket) ?? new Set()).add(examId));
  });
  return ids;
}

/** What the day asks for once the user has left some exams for the next one. The streak wants no more than that. */
export function goalWithoutExams(record: DailyGoalRecord, examIds: ReadonlySet<string> = new Set()): DailyGoalRecord {
  const parts = Object.entries(record.examGoalsByExamId ?? {});
  const left = parts.filter(([examId]) => examIds.has(examId));
  if (left.length === 0) return record;
  const totalGoal = Math.max(0, record.totalGoal - left.reduce((sum, [, part]) => sum + part, 0));
  return {
    ...record,
    totalGoal,
    streakGoal: Math.min(record.streakGoal ?? 0, Math.ceil(totalGoal)),
    examGoalsByExamId: Object.fromEntries(parts.filter(([examId]) => !examIds.has(examId))),
  };
}

/**
 * Only an exam's part is tied to its own cards. Whatever else was practised fills the part of the active decks, then the
 * other one.
 */
export function computeDailyGoalProgress(
  record: DailyGoalRecord,
  scopeCounts: Readonly<Record<string, number>>,
  practiced: number,
  satisfiedExamIds: ReadonlySet<string> = new Set(),
): DailyGoalProgress {
  const totalGoal = Math.ceil(record.totalGoal);
  const { examGoalsByExamId, activeGoal, nonActiveGoal } = record;
  if (!examGoalsByExamId && activeGoal === undefined && nonActiveGoal === undefined) {
    return { perScope: {}, progress: Math.min(practiced, totalGoal), totalGoal, satisfiedExamCredit: 0 };
  }
  const sumOfScopes = Object.values(scopeCounts).reduce((sum, count) => sum + count, 0);
  let pool = Math.max(practiced, sumOfScopes);
  let satisfiedExamCredit = 0;
  const perScope: Record<string, number> = {};
  for (const [examId, part] of Object.entries(examGoalsByExamId ?? {})) {
    const goal = Math.ceil(part);
    const done = Math.min(scopeCounts[examId] ?? 0, goal);
    perScope[examId] = satisfiedExamIds.has(examId) ? goal : done;
    satisfiedExamCredit += perScope[examId] - done;
    pool -= done;
  }
  for (const [scope, goal] of [
    ["active", activeGoal],
    ["other", nonActiveGoal],
  ] as const) {
    perScope[scope] = Math.min(Math.max(0, pool), Math.ceil(goal ?? 0));
    pool -= perScope[scope];
  }
  const progress = Object.values(perScope).reduce((sum, count) => sum + count, 0);
  return { perScope, progress, totalGoal, satisfiedExamCredit };
}

function isBetter(record: DailyGoalRecord, than: DailyGoalRecord): boolean {
  if (!(record.totalGoal > 0)) return false;
  if (than.totalGoal === 0 || record.totalGoal < than.totalGoal) return true;
  return record.totalGoal === than.totalGoal && (record.computedAt ?? 0) > (than.computedAt ?? 0);
}

/** Keys from elsewhere and entries without a value don't count. */
function forEachDay<V>(entries: Entries<V>, visit: (dateBucket: string, value: V, subKey: string) => void): void {
  for (const [key, entry] of Object.entries(entries ?? {})) {
    const parsed = parseNestedCounterKey(key);
    const value = entry?.v;
    if (parsed && value !== undefined && value !== null) visit(parsed.dateBucket, value, parsed.subKey);
  }
}

import type { NestedEntries } from "#client/settings/setting_definition.ts";
import {
  computeDailyGoalProgress,
  type DailyGoalRecord,
  goalWithoutExams,
  leftExamIdsByDateBucket,
  pickDailyGoalRecordsByDateBucket,
  satisfiedExamIdsByDateBucket,
  sumCounterByDateBucket,
  sumScopeCountsByDateBucket,
} from "../goals/daily_goal_record.ts";
import type { ExamGoalMark } from "../goals/goal_settings.ts";

/**
 * A streak is a run of days on which the user practised enough. It is worked out anew from the stored days, so that all
 * devices agree. Days are named by their date buckets.
 */

export interface StreakState {
  /** Freezes that are left: each saves a run from one missed day. */
  remaining: number;
  frozenDays: Set<string>;
  streakDays: number;
  longestStreakDays: number;
}

/** The stored entries that streaks follow from. */
export interface StreakChainInfo {
  creditedDays?: NestedEntries<boolean>;
  goals?: NestedEntries<DailyGoalRecord>;
  actions?: NestedEntries<number>;
  needToLearnCardsLearned?: NestedEntries<number>;
  practicedByScope?: NestedEntries<Record<string, number>>;
  satisfiedExams?: NestedEntries<ExamGoalMark>;
}

export interface PractisedDay {
  /** Answers, all devices together. */
  count: number;
  goalCountingCount: number;
  needToLearnCardsLearned: number;
  isCredited: boolean;
  streakGoal: number;
  dailyGoal: number;
  /** Whether so many answers reach the day's goal. */
  reachesDailyGoal(count: number): boolean;
  hasSatisfiedExam: boolean;
}

export const MAX_FREEZES = 2;
export const DAYS_PER_FREEZE = 6;
const LONGEST_WALK_DAYS = 1830;

export class StreakDays {
  private readonly creditedDays: ReadonlySet<string>;
  private readonly goals: Map<string, DailyGoalRecord>;
  private readonly counts: Map<string, number>;
  private readonly needToLearnCounts: Map<string, number>;
  private readonly scopeCounts: Map<string, Record<string, number>>;
  private readonly satisfiedExams: Map<string, Set<string>>;
  private readonly leftExams: Map<string, Set<string>>;
  private readonly fallbackGoal: number;

  constructor(info: StreakChainInfo, maxDailyTarget: number | null | undefined) {
    this.creditedDays = getCreditedStreakDays(info.creditedDays);
    this.goals = pickDailyGoalRecordsByDateBucket(info.goals);
    this.counts = sumCounterByDateBucket(info.actions);
    this.needToLearnCounts = sumCounterByDateBucket(info.needToLearnCardsLearned);
    this.scopeCounts = sumScopeCountsByDateBucket(info.practicedByScope);
    this.satisfiedExams = satisfiedExamIdsByDateBucket(info.satisfiedExams);
    this.leftExams = leftExamIdsByDateBucket(info.satisfiedExams);
    this.fallbackGoal = Math.max(1, maxDailyTarget ?? 30);
  }

  /** The days with answers. */
  get practisedDays(): string[] {
    return [...this.counts.keys()];
  }

  day(dateBucket: string): PractisedDay {
    const stored = this.goals.get(dateBucket);
    const record = stored && goalWithoutExams(stored, this.leftExams.get(dateBucket));
    const count = this.counts.get(dateBucket) ?? 0;
    const needToLearnCardsLearned = this.needToLearnCounts.get(dateBucket) ?? 0;
    const satisfied = this.satisfiedExams.get(dateBucket);
    const dailyGoal = Math.max(1, record ? record.totalGoal : this.fallbackGoal);
    const scopeCounts = this.scopeCounts.get(dateBucket) ?? {};
    const progressOf = (answers: number) =>
      record ? computeDailyGoalProgress(record, scopeCounts, answers, satisfied).progress : answers;
    return {
      count,
      goalCountingCount: Math.max(0, count - needToLearnCardsLearned),
      needToLearnCardsLearned,
      isCredited: this.creditedDays.has(dateBucket),
      streakGoal: Math.max(1, record ? (record.streakGoal ?? 0) : this.fallbackGoal),
      dailyGoal,
      reachesDailyGoal: (answers) => progressOf(answers) >= dailyGoal,
      hasSatisfiedExam: !!satisfied,
    };
  }

  isStreakDay(dateBucket: string): boolean {
    const { isCredited, count, streakGoal } = this.day(dateBucket);
    return isCredited || count >= streakGoal;
  }

  isDailyGoalMet(dateBucket: string): boolean {
    const { goalCountingCount, hasSatisfiedExam, reachesDailyGoal } = this.day(dateBucket);
    return (goalCountingCount > 0 || hasSatisfiedExam) && reachesDailyGoal(goalCountingCount);
  }

  /**
   * Up to and including `today`, which breaks no run while it does not count yet. The next day belongs to the run if it
   * counts already: for a device further east, or before the clock was set back.
   */
  streakUntil(today: string): StreakState {
    const state: StreakState = { remaining: 0, frozenDays: new Set(), streakDays: 0, longestStreakDays: 0 };
    const tomorrow = new Date(today);
    tomorrow.setDate(tomorrow.getDate() + 1);
    const last = this.isStreakDay(tomorrow.toDateString()) ? tomorrow : new Date(today);
    // Not midnight: where the clocks skip that hour, the walk goes on an hour later.
    const end = last.setHours(12);
    for (const day = this.firstDayOfWalk(today); day.getTime() <= end; day.setDate(day.getDate() + 1)) {
      const dateBucket = day.toDateString();
      if (this.isStreakDay(dateBucket)) {
        state.streakDays++;
        state.longestStreakDays = Math.max(state.longestStreakDays, state.streakDays);
        const earnsFreeze = state.streakDays % DAYS_PER_FREEZE === 0;
        if (earnsFreeze) state.remaining = Math.min(MAX_FREEZES, state.remaining + 1);
      } else if (dateBucket !== today && state.streakDays > 0) {
        if (state.remaining > 0) {
          state.remaining--;
          state.frozenDays.add(dateBucket);
        } else state.streakDays = 0;
      }
    }
    return state;
  }

  private firstDayOfWalk(today: string): Date {
    const earliest = new Date(today);
    earliest.setDate(earliest.getDate() - LONGEST_WALK_DAYS);
    const known = [...this.counts.keys(), ...this.goals.keys(), ...this.creditedDays].map((day) => Date.parse(day));
    const first = Math.min(Date.parse(today), ...known.filter((time) => !Number.isNaN(time)));
    return new Date(Math.max(first, earliest.getTime()));
  }
}

/** Older entries name the day by a time in milliseconds. */
function getCreditedStreakDays(entries: NestedEntries<boolean> | undefined): Set<string> {
  const days = Object.entries(entries ?? {}).filter(([, entry]) => entry?.v);
  return new Set(days.map(([day]) => (/^\d+$/.test(day) ? new Date(Number(day)).toDateString() : day)));
}

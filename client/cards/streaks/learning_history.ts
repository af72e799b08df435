/*
 * Works out, for a row of consecutive dates, what was practised on each and which goals that
 * reached. StreakDays gives the figures of single days, while the frozen ones come from one walk
 * over the streak up to today, so a window that ends earlier shows the same freezes. Without chain
 * info the days still appear, with no goal met.
 */
import { type StreakChainInfo, StreakDays } from "./streak_state.ts";

export interface LearningHistoryDay {
  date: string;
  /** Answers, all devices together. */
  count: number;
  streakGoal: number;
  dailyGoal: number;
  needToLearnCardsLearnedForFirstTime: number;
  metStreakGoal: boolean;
  metDailyGoal: boolean;
  /** How many times over the goal was met. */
  stretchMultiplier: number;
  autoKeptStreakNoCardsDue: boolean;
  frozen: boolean;
}

interface LearningHistoryOptions {
  endDateString: string;
  days: number;
  chainInfo: StreakChainInfo | undefined;
  /**
   * The goal of days that have no goal record of their own; null or nothing means 30.
   */
  maxDailyTarget?: number | null;
  /** Frozen days follow from the streak up to today. */
  today: string;
}

/** The last days up to a date, oldest first. */
export function buildLearningHistoryDays(options: LearningHistoryOptions): LearningHistoryDay[] {
  const { chainInfo, maxDailyTarget, today } = options;
  const streakDays = new StreakDays(chainInfo ?? {}, maxDailyTarget);
  const { frozenDays } = streakDays.streakUntil(today);
  const history: LearningHistoryDay[] = [];
  const day = new Date(options.endDateString);
  for (let left = options.days; left > 0; left--, day.setDate(day.getDate() - 1)) {
    const date = day.toDateString();
    const { count, dailyGoal, isCredited, needToLearnCardsLearned, reachesDailyGoal, streakGoal } =
      streakDays.day(date);
    const frozen = frozenDays.has(date);
    // All answers count here, also those that StreakDays.isDailyGoalMet takes off for cards learnt
    // for the first time. A day without answers never meets the goal, even when it is credited.
    const metDailyGoal = !!chainInfo && count > 0 && reachesDailyGoal(count);
    history.unshift({
      date,
      count,
      streakGoal,
      dailyGoal,
      needToLearnCardsLearnedForFirstTime: needToLearnCardsLearned,
      metStreakGoal: !!chainInfo && (isCredited || count >= streakGoal),
      metDailyGoal,
      stretchMultiplier: metDailyGoal ? Math.floor(count / dailyGoal) : 0,
      autoKeptStreakNoCardsDue: count === 0 && isCredited && !frozen,
      frozen,
    });
  }
  return history;
}

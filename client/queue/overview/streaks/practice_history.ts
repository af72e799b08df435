import { getActionsInQueueCounter } from "#client/cards/goals/daily_goal.ts";
import { getDateBucket, getStartOfDay } from "#client/cards/learning_days.ts";
import { buildLearningHistoryDays, type LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";
import { countDaysDailyGoalMet, getStreakChainInfo } from "#client/cards/streaks/streak_credit.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** How much was practised on which days, for views. Days are named by their date buckets. */

/** The last days up to a date, oldest first. Reactive. */
export const getLearningHistoryDays = (endDateString: string, days: number): LearningHistoryDay[] =>
  buildLearningHistoryDays({
    endDateString,
    days,
    chainInfo: getStreakChainInfo(),
    maxDailyTarget: coreUserSettings.maxDailyTarget.get(),
    today: getDateBucket(),
  });

export function useLearningHistoryDays(endDateString: string, days: number): LearningHistoryDay[] {
  return useReactive(() => getLearningHistoryDays(endDateString, days), [days, endDateString], "learningHistory");
}

export function useDaysHitDailyGoal(): number {
  return useReactive(() => countDaysDailyGoalMet(), [], "daysHitDailyGoal");
}

/** The learning days of the week that ends today, oldest first, each by its midnight. Reactive. */
export function getLastSevenDays(): Date[] {
  return [6, 5, 4, 3, 2, 1, 0].map((daysAgo) => {
    const day = getStartOfDay();
    day.setDate(day.getDate() - daysAgo);
    return day;
  });
}

/** The answers of each day, all devices together. */
export function useCardsPracticedCounts(days: readonly Date[]): number[] {
  const names = days.map((day) => day.toDateString());
  return useReactive(
    () => names.map((name) => getActionsInQueueCounter(currentKnowledgeBaseId()).getForBucket(name)),
    [names.join()],
    "cardsPracticedCounts",
  );
}

import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getActionsInQueueCounter, getStreakGoalForToday, getTodaysDailyGoalProgress } from "../goals/daily_goal.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { getDateBucket } from "../learning_days.ts";
import { type StreakChainInfo, StreakDays, type StreakState } from "./streak_state.ts";

/** Reactive, like everything here that does not write. */
export function getStreakChainInfo(owner = currentKnowledgeBaseId()): StreakChainInfo {
  return {
    creditedDays: goalSettings.dailyDontBreakTheChainNested.getNestedDict({ owner }),
    goals: goalSettings.dailyGoalNested.getNestedDict({ owner }),
    actions: goalSettings.numberOfActionsInQueueByDevice.getNestedDict({ owner }),
    needToLearnCardsLearned: goalSettings.needToLearnCardsLearnedForFirstTimeByDevice.getNestedDict({ owner }),
    practicedByScope: goalSettings.practicedByScopeNested.getNestedDict({ owner }),
    satisfiedExams: goalSettings.examGoalSatisfiedNested.getNestedDict({ owner }),
  };
}

/** The running streak and the longest one, and the freezes that are left. */
export function getCurrentStreakState(owner = currentKnowledgeBaseId()): StreakState {
  return streakDaysOf(owner).streakUntil(getDateBucket(undefined, owner));
}

/** The length of the running streak. */
export function getCurrentStreakDays(owner = currentKnowledgeBaseId()): number {
  return getCurrentStreakState(owner).streakDays;
}

// For people who look into a window from its console.
Object.assign(globalThis, {
  getDailyTargetDontBreakTheChainRunningDaysForCurrentUser: () => Tracker.nonreactive(() => getCurrentStreakDays()),
});

export function isStreakCreditedOn(dateBucket: string, owner = currentKnowledgeBaseId()): boolean {
  return streakDaysOf(owner).isStreakDay(dateBucket);
}

export function isDailyGoalMetOn(dateBucket: string, owner = currentKnowledgeBaseId()): boolean {
  return streakDaysOf(owner).isDailyGoalMet(dateBucket);
}

export function countDaysDailyGoalMet(owner = currentKnowledgeBaseId()): number {
  const days = streakDaysOf(owner);
  return days.practisedDays.filter((day) => days.isDailyGoalMet(day)).length;
}

/** Today counts once its practice reaches the streak goal, or the whole goal, which exams can make smaller. */
export async function maybeRecordStreakCredit(owner = currentKnowledgeBaseId()): Promise<void> {
  const isEarned = Tracker.nonreactive(() => {
    const isCredited = goalSettings.dailyDontBreakTheChainNested.getNested(getDateBucket(undefined, owner), { owner });
    const streakGoal = getStreakGoalForToday(owner);
    if (isCredited || !streakGoal) return false;
    if (getActionsInQueueCounter(owner).getForToday() >= streakGoal) return true;
    const progress = getTodaysDailyGoalProgress(owner);
    return !!progress && progress.totalGoal > 0 && progress.progress >= progress.totalGoal;
  });
  if (isEarned) await recordStreakCreditForToday(owner);
}

export async function recordStreakCreditForToday(owner = currentKnowledgeBaseId()): Promise<void> {
  await recordStreakCredit(getDateBucket(undefined, owner), owner);
  await goalSettings.lastStreakCreditTime.set(currentTimeMs(), { owner, ...NOT_FOR_UNDO });
}

/**
 * Whoever flies over the date line may leave on a Sunday and land on a Tuesday. By the calendar of the new place, Sunday's
 * practice was on Monday: that day counts too.
 */
export async function creditDayLeftOutByTravel(owner: string): Promise<void> {
  const time = goalSettings.lastStreakCreditTime.getNonReactive({ owner });
  const day = Tracker.nonreactive(() => getDateBucket(time, owner));
  if (time > 0 && !Tracker.nonreactive(() => isStreakCreditedOn(day, owner))) await recordStreakCredit(day, owner);
}

async function recordStreakCredit(dateBucket: string, owner: string): Promise<void> {
  await goalSettings.dailyDontBreakTheChainNested.setNested(dateBucket, true, { owner, ...NOT_FOR_UNDO });
}

function streakDaysOf(owner: string): StreakDays {
  return new StreakDays(getStreakChainInfo(owner), goalSettings.maxDailyTarget.get({ owner }));
}

/** The next length of a streak that is celebrated: 7, 30, 100, 365, 1000, then every further year. */
export function nextStreakRewardMilestone(streakDays: number): number {
  const milestone = [7, 30, 100, 365, 1000].find((days) => days > streakDays);
  return milestone ?? 365 * Math.ceil((streakDays + 1) / 365);
}

export type StreakReward = "first_day" | "continued" | "milestone" | "daily_goal" | "saved_by_freeze";

/** What a day that counts has brought, the rarest first. */
export function streakRewardOf(today: {
  streakDays: number;
  isDailyGoalMet: boolean;
  wasSavedYesterday: boolean;
}): StreakReward {
  const { isDailyGoalMet, streakDays, wasSavedYesterday } = today;
  if (nextStreakRewardMilestone(streakDays - 1) === streakDays) return "milestone";
  if (wasSavedYesterday) return "saved_by_freeze";
  if (streakDays === 1) return "first_day";
  return isDailyGoalMet ? "daily_goal" : "continued";
}

/** Of right answers in a row: 5, 15, 30, 50, 75, each step longer by five. 0 before the first. */
function runMilestoneAtOrBelow(length: number): number {
  let milestone = 0;
  for (let step = 5; milestone + step <= length; step += 5) milestone += step;
  return milestone;
}

/** A run of right answers after one more answer, and the milestone that it has just reached. */
export function advanceRunStreak(
  previous: number,
  isSuccess: boolean,
  step = 1,
): { streak: number; milestone?: number } {
  if (!isSuccess) return { streak: 0 };
  const streak = previous + step;
  const milestone = runMilestoneAtOrBelow(streak);
  return milestone > runMilestoneAtOrBelow(previous) ? { streak, milestone } : { streak };
}

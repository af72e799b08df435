import type { LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";

/** Mixed from the theme's colours, so that the strongest one stands out on dark ground too. */
const GoalColors = {
  streak: "bg-(--content-accent)/45",
  daily: "bg-(--content-accent)",
  stretch: "bg-[color-mix(in_oklab,var(--content-accent)_55%,var(--content-primary))]",
};

/** The ground of a day of practice: the more was done, the stronger. */
export function practiceDayLook(
  day: Pick<LearningHistoryDay, "count" | "frozen" | "metDailyGoal" | "metStreakGoal" | "stretchMultiplier">,
): string {
  if (day.stretchMultiplier >= 2) return GoalColors.stretch;
  if (day.metDailyGoal) return GoalColors.daily;
  if (day.metStreakGoal) return GoalColors.streak;
  if (day.count > 0) return "bg-(--border-strong)";
  return day.frozen ? "bg-(--hue-blue)/25" : "zq-clr-background-tertiary";
}

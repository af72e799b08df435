/*
 * Shows a line about the streak, with a mascot, once today has been credited to it, and renders
 * nothing before that. A reactive computation turns the streak's state into one kind of reward and
 * a number of days. The kind then picks both the pose and the title, and the days fill in the
 * title and the next milestone.
 */
import type { ReactElement } from "react";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { nextStreakRewardMilestone, type StreakReward, streakRewardOf } from "#client/cards/streaks/milestones.ts";
import { getCurrentStreakState, isDailyGoalMetOn, isStreakCreditedOn } from "#client/cards/streaks/streak_credit.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { GraduationCapMascot, type MascotPose } from "#client/ui/mascot/graduation_cap_mascot.tsx";

/**
 * The Record type makes the compiler ask for a pose as soon as a new kind of reward is added.
 */
const poses: Record<StreakReward, MascotPose> = {
  first_day: "streak-coin",
  continued: "wink",
  milestone: "coin-cheer",
  daily_goal: "goal-hit",
  saved_by_freeze: "streak-freeze",
};

/**
 * The object is built anew at each call, so the titles follow the language of the moment. All five
 * are translated and one is taken; only the milestone's names the days.
 */
const titleOf = (reward: StreakReward, days: number): string =>
  ({
    first_day: translate("Your streak begins"),
    continued: translate("Your streak goes on"),
    milestone: translate("A milestone: a streak of {{days, number}} days", { days }),
    daily_goal: translate("Goal reached, and your streak goes on"),
    saved_by_freeze: translate("A freeze has saved your streak"),
  })[reward];

/** From the moment at which today counts for the streak. */
export function StreakRewardLine({ knowledgeBaseId }: { knowledgeBaseId: string }): ReactElement | null {
  const today = useReactive(
    () => {
      // Undefined stands for a day not credited yet, which the component turns into no output at
      // all.
      if (!isStreakCreditedOn(getDateBucket(), knowledgeBaseId)) return undefined;
      const { frozenDays, streakDays } = getCurrentStreakState(knowledgeBaseId);
      // Yesterday's bucket comes from the moment one day back, put through the same getDateBucket
      // as today's, so both days are cut at the same boundary before the frozen days are searched.
      const reward = streakRewardOf({
        streakDays,
        isDailyGoalMet: isDailyGoalMetOn(getDateBucket(), knowledgeBaseId),
        wasSavedYesterday: frozenDays.has(getDateBucket(currentTimeMs() - ONE_DAY_MS)),
      });
      return { reward, streakDays };
    },
    [knowledgeBaseId],
    "streakReward",
  );
  // The hook has to run before this return, since React needs the same hooks in the same order at
  // each render.
  if (!today) return null;
  const { reward, streakDays } = today;
  return (
    <div className="mt-6 flex animate-appear items-center gap-3 text-start" data-test="Streak Reward">
      <GraduationCapMascot pose={poses[reward]} size={56} decorative />
      <div className="text-ui">
        <div className="font-semibold">{titleOf(reward, streakDays)}</div>
        <div className="zq-clr-content-tertiary">
          {translate("Next milestone: {{next, number}} days", { next: nextStreakRewardMilestone(streakDays) })}
        </div>
      </div>
    </div>
  );
}

import { dequal } from "dequal";
import { getDailyGoalChoices } from "#client/cards/exams/goal_choices.ts";
import type { CatchUpOption, DailyGoalChoice, DailyGoalRangePlan } from "#client/cards/exams/schedule_info.ts";
import type { ExamFixAction } from "#client/cards/exams/warning_fixes.ts";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import { getDailyGoalRangeMaxForMin } from "#client/records/exam_config.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ChosenGoal } from "./exam_answers.ts";

/** A daily goal that the user can choose, with what it costs. */
export interface GoalOption {
  key: string;
  title: string;
  goal: ChosenGoal;
  /** The most cards on a day, now and after a catch-up. */
  maxCards: number;
  laterMaxCards?: number;
  isRecommended: boolean;
}

const titles: Record<DailyGoalChoice["choice"], string> = {
  smoothed: "As few as it takes",
  missed_day: "Room for a missed day",
  missed_weekend: "Room for a missed weekend",
};

/** Who has left cards undone is offered to catch up first, and then has less to do each day. */
export function goalOptions(range: DailyGoalRangePlan, catchUps: readonly CatchUpOption[]): GoalOption[] {
  const steady = getDailyGoalChoices(range).map(steadyOption);
  const catching = catchUps.map(catchUpOption);
  // Of several ways to catch up, the one that asks for least on a day.
  const gentlest = catching.toSorted((one, other) => one.maxCards - other.maxCards)[0];
  const recommended = gentlest ?? steady[0];
  return [...catching, ...steady].map((option) => ({ ...option, isRecommended: option === recommended }));
}

/** Beside those that are proposed, the goal that the exam has is always one to stay with. */
export function withPresentGoal(
  proposed: readonly GoalOption[],
  present: ChosenGoal,
): { options: readonly GoalOption[]; chosen: GoalOption } {
  const { catchUpPeriod, max } = present;
  const isCatchingUp = !!catchUpPeriod && getToday() <= new Date(catchUpPeriod.untilDateString);
  const goal = isCatchingUp ? present : { ...present, catchUpPeriod: undefined };
  const same = proposed.find((option) => dequal({ catchUpPeriod: undefined, ...option.goal }, goal));
  if (same) return { options: proposed, chosen: same };
  const chosen: GoalOption = {
    key: "present",
    title: translate("As it is now"),
    goal: present,
    maxCards: isCatchingUp ? catchUpPeriod.dailyGoalMax : max,
    laterMaxCards: isCatchingUp ? max : undefined,
    isRecommended: false,
  };
  return { options: [chosen, ...proposed], chosen };
}

/** The same for an exam that has fallen behind. */
export function optionOfFix(action: ExamFixAction, isRecommended: boolean): GoalOption {
  const option = action.kind === "catchUp" ? catchUpOption(action.option) : steadyOption(action.option);
  return { ...option, key: action.key, isRecommended };
}

function steadyOption({ choice, maxCards, minCards }: DailyGoalChoice): Omit<GoalOption, "isRecommended"> {
  return { key: choice, title: translate(titles[choice]), goal: { min: minCards, max: maxCards }, maxCards };
}

function catchUpOption({ afterMin, catchUp, days }: CatchUpOption): Omit<GoalOption, "isRecommended"> {
  const laterMaxCards = getDailyGoalRangeMaxForMin(afterMin);
  return {
    key: `catchup_${days}`,
    title: translate("Catch up within {{days, number}} days", { days }),
    goal: { min: afterMin, max: laterMaxCards, catchUpPeriod: catchUp },
    maxCards: catchUp.dailyGoalMax,
    laterMaxCards,
  };
}

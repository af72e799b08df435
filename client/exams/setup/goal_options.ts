import { getDailyGoalChoices } from "#client/cards/exams/goal_choices.ts";
import type { CatchUpOption, DailyGoalChoice, DailyGoalRangePlan } from "#client/cards/exams/schedule_info.ts";
import type { ExamFixAction } from "#client/cards/exams/warning_fixes.ts";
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

import { translate } from "#client/runtime/translate.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";

/** One step of what there is to reach. */
export interface GoalLadderRow {
  /** Stable: "streak", "goal", "stretch-0", "scope-goal", "cards-to-learn-here", "due-here", "total-cards". */
  id: string;
  label: string;
  labelSuffix?: string;
  target: number;
  done: boolean;
  /** How much of the target has been practised. Without it there is nothing to open. */
  studied?: number;
}

export interface GlobalFigures {
  streakGoal: number;
  isStreakCredited: boolean;
  streakDays: number;
  /** Answers of today, of any kind. */
  answered: number;
  goal: GoalDisplayInfo;
}

/** The day's goals: the one that keeps the streak, the day's own, and those beyond it. */
export function globalLadder({
  answered,
  goal,
  isStreakCredited,
  streakDays,
  streakGoal,
}: GlobalFigures): GoalLadderRow[] {
  const rows: GoalLadderRow[] = [];
  if (streakGoal > 0) {
    rows.push({
      id: "streak",
      label: translate("Streak"),
      labelSuffix: streakDays > 0 ? daysOf(streakDays) : undefined,
      target: streakGoal,
      done: isStreakCredited,
      studied: answered,
    });
  }
  if (goal.firstGoalTarget > 0) {
    rows.push({
      id: "goal",
      label: translate("Today's Goal"),
      target: goal.firstGoalTarget,
      done: goal.isFirstGoalDone,
      studied: goal.studiedToday,
    });
  }
  goal.stretchTargets.forEach((target, index) => {
    rows.push({
      id: `stretch-${index}`,
      label: index === 0 ? translate("Stretch Goal") : translate("{{n, number}}x Stretch Goal", { n: index + 1 }),
      target,
      done: answered >= target,
      studied: answered,
    });
  });
  return rows;
}

export interface LocalFigures {
  goal: GoalDisplayInfo;
  /** Of this practice's deck; nothing until they are counted. */
  totalCards?: number;
  studiedHere: number;
  needToLearn: number;
}

/** What one document, folder or exam asks for. */
export function localLadder({ goal, needToLearn, studiedHere, totalCards }: LocalFigures): GoalLadderRow[] {
  const isExam = goal.goalKind === "exam";
  const rows: GoalLadderRow[] = [];
  if (isExam && goal.firstGoalTarget > 0) {
    rows.push({
      id: "scope-goal",
      label: translate("Due Reviews"),
      labelSuffix: goal.examName,
      target: goal.firstGoalTarget,
      done: goal.isFirstGoalDone,
      studied: goal.studiedToday,
    });
  }
  if (needToLearn > 0) {
    rows.push({
      id: "cards-to-learn-here",
      label: translate("Cards to Learn"),
      target: needToLearn,
      done: false,
      studied: 0,
    });
  }
  const rest = totalCards === undefined ? undefined : Math.max(0, totalCards - needToLearn);
  if (rest !== 0) {
    rows.push({
      id: "due-here",
      label: isExam ? translate("Due") : translate("Due Today"),
      target: studiedHere + goal.totalDue,
      done: goal.totalDue === 0,
      studied: isExam ? undefined : studiedHere,
    });
  }
  if (rest !== undefined) {
    rows.push({ id: "total-cards", label: translate("Total"), target: isExam ? totalCards! : rest, done: false });
  }
  return rows;
}

export const daysOf = (count: number) =>
  count === 1 ? translate("1 day") : translate("{{dayCount, number}} days", { dayCount: count });

import { translate } from "#client/runtime/translate.ts";
import { type GoalDisplayInfo, getReachableTarget } from "../../goal/goal_display.ts";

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
  /** Why it is done. */
  note?: string;
}

export interface GlobalFigures {
  streakGoal: number;
  isStreakCredited: boolean;
  streakDays: number;
  /** Answers of today, of any kind. */
  answered: number;
  goal: GoalDisplayInfo;
  /** Cards that count for exams without having been practised today, and why. */
  examCredit?: { cards: number; isShort: boolean; wasRaised: boolean };
}

/** The day's goals: the one that keeps the streak, the day's own, and those beyond it. */
export function globalLadder({
  answered,
  examCredit,
  goal,
  isStreakCredited,
  streakDays,
  streakGoal,
}: GlobalFigures): GoalLadderRow[] {
  const rows: GoalLadderRow[] = [];
  // Whoever has practised all that is due keeps the streak.
  const streakTarget = isStreakCredited ? streakGoal : Math.min(streakGoal, answered + goal.totalDue);
  if (streakTarget > 0) {
    rows.push({
      id: "streak",
      label: translate("Streak"),
      labelSuffix: streakDays > 0 ? daysOf(streakDays) : undefined,
      target: streakTarget,
      done: isStreakCredited,
      studied: answered,
    });
  }
  if (firstTargetOf(goal) > 0) {
    rows.push({
      id: "goal",
      label: translate("Today's Goal"),
      target: firstTargetOf(goal),
      done: goal.isFirstGoalDone,
      studied: goal.studiedToday,
      note: goal.isFirstGoalDone ? noteOf(examCredit, goal) : undefined,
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

/** Never more than can be practised, as it stands above the queue. */
const firstTargetOf = (goal: GoalDisplayInfo): number =>
  goal.isFirstGoalDone ? goal.firstGoalTarget : Math.min(goal.firstGoalTarget, getReachableTarget(goal));

/** The number of cards is less than the goal: people would count again. */
function noteOf(credit: GlobalFigures["examCredit"], { studiedToday }: GoalDisplayInfo): string | undefined {
  if (!credit?.cards) return undefined;
  const cardCount = studiedToday - credit.cards;
  if (credit.isShort) {
    return translate(
      "You've completed {{cardCount, number}} cards. Some of the remaining cards in your daily goal are not ready to study yet or were studied before planning this exam, so we've marked your daily goal as done.",
      { cardCount },
    );
  }
  if (!credit.wasRaised) return undefined;
  return translate(
    "You've completed {{cardCount, number}} cards. More cards were added to your exams after you reached your daily goal, so we've kept it marked as done.",
    { cardCount },
  );
}

/** Learning for an exam: today's part of its plan, and all that is left of it. */
export function learnNewLadder(today: { completed: number; total: number } | undefined, left: number): GoalLadderRow[] {
  const target = today ? Math.max(today.total, today.completed) : 0;
  const total: GoalLadderRow = { id: "learn-new-total", label: translate("Total to Learn"), target: left, done: false };
  if (target === 0) return [total];
  const { completed } = today!;
  const label = translate("To Learn Today");
  return [{ id: "learn-new-today", label, target, done: completed >= target, studied: completed }, total];
}

export interface LocalFigures {
  goal: GoalDisplayInfo;
  /** Of this practice's deck; nothing until they are counted. */
  totalCards?: number;
  studiedHere: number;
  needToLearn: number;
  /** All cards are practised, due or not. */
  isOfAll?: boolean;
}

/** What one document, folder or exam asks for. */
export function localLadder({ goal, isOfAll, needToLearn, studiedHere, totalCards }: LocalFigures): GoalLadderRow[] {
  const isExam = goal.goalKind === "exam";
  const rows: GoalLadderRow[] = [];
  if (isExam && firstTargetOf(goal) > 0) {
    rows.push({
      id: "scope-goal",
      label: translate("Due Reviews"),
      labelSuffix: goal.examName,
      target: firstTargetOf(goal),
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
      label: isExam || isOfAll ? translate("Due") : translate("Due Today"),
      target: studiedHere + goal.totalDue,
      done: goal.totalDue === 0,
      studied: isExam ? undefined : studiedHere,
    });
  }
  if (rest !== undefined && !isOfAll) {
    rows.push({ id: "total-cards", label: translate("Total"), target: isExam ? totalCards! : rest, done: false });
  }
  return rows;
}

export const daysOf = (count: number) =>
  count === 1 ? translate("1 day") : translate("{{dayCount, number}} days", { dayCount: count });

/*
 * Writes the computed goal to the persisted log, together with the figures it came from. The exams
 * are spread over several entries when there are too many for one.
 */
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import type { DailyGoalRecord } from "../goals/daily_goal_record.ts";
import type { GoalFigures } from "./goal_plan.ts";

/** Long entries are cut by the log. */
const EXAMS_IN_AN_ENTRY = 10;

/** For finding out later why a goal was what it was. */
export function logGoal(event: string, data: object): void {
  addPersistedLog("daily_goal", event, data);
}

export function logComputedGoal(
  { reason, ...where }: { knowledgeBaseId: string; goalKey: string; reason: string },
  figures: GoalFigures,
  { activeGoal, calculationDetails: details, nonActiveGoal, streakGoal, totalGoal }: DailyGoalRecord,
): void {
  // A record without calculation details is logged all the same, with an empty list of exams.
  const exams = Object.entries(details?.examGoalsByExamId ?? {});
  logGoal("goal_computed", {
    ...where,
    reason,
    previousTotalGoal: figures.stored?.totalGoal,
    totalGoal,
    streakGoal,
    activeGoal,
    nonActiveGoal,
    dueTodayCount: figures.dueToday,
    dailyGoalActionsToday: figures.actionsToday,
    maxDailyTarget: figures.maxDailyTarget,
    activeDailyTargetMode: figures.activeDailyTargetMode,
    includeAllCards: figures.includeAllCards,
    activeCalculation: details?.activeCards,
    nonActiveCalculation: details?.nonActiveCards,
    exams: exams.slice(0, EXAMS_IN_AN_ENTRY),
  });
  // 25 exams make three entries: 10 in the main one, then 10 at offset 10 and 5 at offset 20. Each
  // repeats the knowledge base and goal key, by which they can be matched.
  for (let offset = EXAMS_IN_AN_ENTRY; offset < exams.length; offset += EXAMS_IN_AN_ENTRY) {
    logGoal("goal_computed_exams", { ...where, offset, exams: exams.slice(offset, offset + EXAMS_IN_AN_ENTRY) });
  }
}

import { getDailyGoalRangeMaxForMin } from "#client/records/exam_config.ts";
import { getDaysFromToday } from "../learning_days.ts";
import type { DailyGoalChoice, DailyGoalRangePlan } from "./schedule_info.ts";

/** With how many days may be missed. */
const choices = [
  ["smoothed", 1, 0],
  ["missed_day", 1.25, 1],
  ["missed_weekend", 1.5, 2],
] as const;

/** The smallest goal that is enough, and two with room for missed days, if the exam leaves any. */
export function getDailyGoalChoices(
  range: Pick<DailyGoalRangePlan, "examDateTime" | "min" | "max">,
): DailyGoalChoice[] {
  const { examDateTime, max, min } = range;
  const daysLeft = Math.max(1, getDaysFromToday(examDateTime));
  const seen = new Set<number>();
  return choices.flatMap(([choice, factor, missedDays]) => {
    const minCards = Math.min(max, Math.ceil(min * factor));
    if (seen.has(minCards) || missedDays >= daysLeft) return [];
    seen.add(minCards);
    return { choice, minCards, maxCards: getDailyGoalRangeMaxForMin(minCards) };
  });
}

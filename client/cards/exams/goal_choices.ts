import { getDailyGoalRangeMaxForMin } from "#client/records/exam_config.ts";
import type { DailyGoalChoice, DailyGoalRangePlan } from "./schedule_info.ts";

const choices = [
  ["smoothed", 1],
  ["missed_day", 1.25],
  ["missed_weekend", 1.5],
] as const;

/** The smallest goal that is enough, and two with room for missed days. */
export function getDailyGoalChoices({ max, min }: Pick<DailyGoalRangePlan, "min" | "max">): DailyGoalChoice[] {
  const seen = new Set<number>();
  return choices.flatMap(([choice, factor]) => {
    const minCards = Math.min(max, Math.ceil(min * factor));
    if (seen.has(minCards)) return [];
    seen.add(minCards);
    return { choice, minCards, maxCards: getDailyGoalRangeMaxForMin(minCards) };
  });
}

/*
 * Adds up answers, practice time and grades over the last 1, 7 or 30 learning days. The period
 * becomes a list of day names, which serve as keys into both counters; the counts by device found
 * there are filtered by platform and summed. Grade counts are kept by day but not by device, so
 * they are given for all devices and left undefined for a single platform.
 */
import { getActionsInQueueCounter, getTimeInQueueCounter } from "#client/cards/goals/daily_goal.ts";
import { getDeviceLabel } from "#client/cards/goals/device_names.ts";
import { goalSettings } from "#client/cards/goals/goal_settings.ts";
import { getStartOfDay } from "#client/cards/learning_days.ts";
import { grades } from "#client/records/grades.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

const statisticsPeriods = { lastDay: 1, lastWeek: 7, lastMonth: 30 } as const;
export type StatisticsPeriod = keyof typeof statisticsPeriods;
export type StatisticsPlatform = "all" | "desktop" | "mobile";

export interface PracticeFigures {
  answers: number;
  milliseconds: number;
  /** By grade. Nobody counts them by device. */
  scores?: ReadonlyMap<Grade, number>;
}

/** What was practised from so many days ago until now, on devices of one sort or on all. Reactive. */
export function getPracticeFigures(period: StatisticsPeriod, platform: StatisticsPlatform): PracticeFigures {
  const days = Array.from({ length: statisticsPeriods[period] }, (_, daysAgo) => {
    // The date is asked for anew at each step, since setDate changes it in place. Offsets for a
    // week run from 0 to 6, so today is included.
    const day = getStartOfDay();
    day.setDate(day.getDate() - daysAgo);
    return day.toDateString();
  });
  // For desktop, a device passes when its label matches none of the mobile words, so an unfamiliar
  // label counts as desktop.
  const isCounted = ([deviceId]: [string, number]) =>
    platform === "all" || isMobile(deviceId) === (platform === "mobile");
  const sumOf = (counter: ReturnType<typeof getActionsInQueueCounter>) =>
    days
      .flatMap((day) => counter.getByDevice(day))
      .filter(isCounted)
      .reduce((sum, [, count]) => sum + count, 0);
  return {
    answers: sumOf(getActionsInQueueCounter(currentKnowledgeBaseId())),
    milliseconds: sumOf(getTimeInQueueCounter(currentKnowledgeBaseId())),
    scores: platform === "all" ? scoresOn(days) : undefined,
  };
}

function scoresOn(days: readonly string[]): ReadonlyMap<Grade, number> {
  const byDay = goalSettings.scoreCountsPerDay.getNestedDict({ owner: currentKnowledgeBaseId() }) ?? {};
  // A day or grade without an entry adds 0, so gaps need no special care.
  const countOf = (score: Grade) => days.reduce((sum, day) => sum + (byDay[day]?.v?.[score] ?? 0), 0);
  return new Map(grades.map(({ score }) => [score, countOf(score)]));
}

const isMobile = (deviceId: string): boolean => /iPhone|iPad|Android/.test(getDeviceLabel(deviceId));

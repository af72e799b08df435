import { rcompare, valid } from "semver";
import { z } from "zod";
import { count, countsByName, flag, optionalNumber, optionalText, tolerantList, tolerantMap } from "../answer_forms.ts";
import { percentOf } from "../cells/percents.ts";

const keyStatistic = z.object({
  name: z.string(),
  format: z.enum(["percent", "ratio"]).catch("ratio"),
  isTop: flag,
});
type KeyStatistic = z.output<typeof keyStatistic>;
const nobody = { numerator: 0, denominator: 0 };

const thresholdEntry = z.object({
  /** Users who have used the feature often enough to know it. */
  count,
  averageCountPerUserOverLastWeek: optionalNumber,
  medianCountPerUserOverLastWeek: optionalNumber,
  p25CountPerUserOverLastWeek: optionalNumber,
  p75CountPerUserOverLastWeek: optionalNumber,
});
export type ThresholdEntry = z.output<typeof thresholdEntry>;

const usageSeries = z.object({
  /** The event that is counted. */
  trackable: z.string(),
  name: z.string(),
  descriptionMarkdown: optionalText,
  isExperimental: flag,
  /** One of each for a day, the oldest first. */
  dayLabels: tolerantList(z.string()),
  values: z.array(count).catch([]),
  windowTotal: optionalNumber,
  metricMode: z.enum(["uses", "users"]).catch("uses"),
});
export type UsageSeries = z.output<typeof usageSeries>;

const ratedItem = z.object({ _id: z.string(), views: count, completions: count, upvote: count, downvote: count });
export type RatedItem = z.output<typeof ratedItem>;

const historicalActivity = z.object({
  computedAtMs: z.number(),
  totalUsersProcessed: count,
  /** How many users were active for at least so many minutes of a week. */
  weeks: tolerantList(
    z.object({
      label: z.string(),
      thresholds: tolerantList(z.object({ minMinutes: z.number(), users: count })),
    }),
  ),
});
export type HistoricalActivity = z.output<typeof historicalActivity>;

/** What the stored statistics of a backend say about the use of the product. */
export const usageRecord = z.object({
  keyStatistics: tolerantList(keyStatistic),
  /** In the order of the statistics. */
  keyStatisticCounts: z.array(z.object({ numerator: count, denominator: count }).catch(nobody)).catch([]),
  usageSeries: tolerantList(usageSeries),
  /** By event. */
  thresholds: tolerantMap(thresholdEntry),
  thresholdUsers: count,
  helpSearchQueriesOrganized: countsByName,
  osSignedUpOn: countsByName,
  mostRecentVersionUsed: countsByName,
  upvoteDownvoteFeedback: tolerantList(ratedItem),
  historicalActivity: historicalActivity.optional().catch(undefined),
});
export type UsageRecord = z.output<typeof usageRecord>;

type CountsByName = Readonly<Record<string, number>>;

const sumOf = (counts: CountsByName) => Object.values(counts).reduce((sum, each) => sum + each, 0);

/** A count with its whole percent of all, as the tables of usage write it. */
export function withPercent(users: number, total: number): string {
  return `${Math.round(percentOf(users, total) ?? 0)}% (${users})`;
}

const platforms = ["tablet", "phone", "web", "desktop"] as const;

/** The platform stands at the end of each key: "student_phone". Keys without one count in the total only. */
export function platformsAtSignUp(counts: CountsByName) {
  const entries = Object.entries(counts);
  const usersOn = (platform: string) => {
    const onIt = entries.filter(([key]) => key.split("_").at(-1) === platform);
    return sumOf(Object.fromEntries(onIt));
  };
  return {
    total: sumOf(counts),
    summary: platforms.map((platform) => ({ platform, users: usersOn(platform) })),
    all: entries.map(([key, users]) => ({ key, users })).sort((a, b) => a.users - b.users),
  };
}

export interface VersionRow {
  version: string;
  users: number;
  /** On this version or a lower one. Nothing for an entry that is no version: nothing is lower. */
  usersUpToIt: number | undefined;
}

/** The highest version first, then what is none, such as "unknown". */
export function versionsInUse(counts: CountsByName): VersionRow[] {
  const names = Object.keys(counts);
  const versions = names.filter((name) => valid(name)).sort(rcompare);
  const others = names.filter((name) => !valid(name)).sort();
  const usersFrom = (index: number) => versions.slice(index).reduce((sum, version) => sum + counts[version], 0);
  return [
    ...versions.map((version, i) => ({ version, users: counts[version], usersUpToIt: usersFrom(i) })),
    ...others.map((version) => ({ version, users: counts[version], usersUpToIt: undefined })),
  ];
}

/** The texts are those of the tutorials: title, description and keywords. */
export function hasMatchingTutorial(query: string, tutorialTexts: readonly string[]): boolean {
  const words = query.trim().toLowerCase();
  return tutorialTexts.some((text) => text.toLowerCase().includes(words));
}

export function thresholdMetricValues(entry: ThresholdEntry | undefined, total: number) {
  return {
    percentHitThreshold: percentOf(entry?.count ?? 0, total),
    average: entry?.averageCountPerUserOverLastWeek,
    median: entry?.medianCountPerUserOverLastWeek,
    p25: entry?.p25CountPerUserOverLastWeek,
    p75: entry?.p75CountPerUserOverLastWeek,
  };
}

export interface KeyStatisticCard extends KeyStatistic {
  value: string;
  numerator: number;
  denominator: number;
}

/** Each with its counts, which come in the same order. Those that matter most come first. */
export function keyStatisticCards(
  statistics: readonly KeyStatistic[],
  counts: readonly { numerator: number; denominator: number }[],
): KeyStatisticCard[] {
  const cards = statistics.map((statistic, i) => {
    const { numerator, denominator } = counts[i] ?? nobody;
    return { ...statistic, numerator, denominator, value: ratioText(numerator, denominator, statistic.format) };
  });
  return cards.sort((a, b) => Number(b.isTop) - Number(a.isTop));
}

function ratioText(numerator: number, denominator: number, format: KeyStatistic["format"]): string {
  if (denominator === 0) return "–";
  const ratio = numerator / denominator;
  return format === "percent" ? `${Math.round(ratio * 100)}%` : ratio.toFixed(1);
}

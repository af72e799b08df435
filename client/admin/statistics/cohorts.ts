import { z } from "zod";
import { count, countsByName, flag, optionalNumber, tolerantList, tolerantMap } from "../answer_forms.ts";
import { formatCount, formatPercent } from "../cells/percents.ts";
import { landingPages } from "./funnel.ts";
import { revenueRows } from "./revenue.ts";

/** People who signed up in the same day or week. Each history counts them by the periods that followed, from the first on. */
const activationCohort = z.object({
  startDateString: z.string(),
  signups: count,
  firstDayActivated: optionalNumber,
  firstDayConverted: optionalNumber,
  retentionHistory: z.array(count).catch([]),
  payingHistory: z.array(count).catch([]),
});
export type ActivationCohort = z.output<typeof activationCohort>;
/** By the time at which they begin. */
const activationCohorts = tolerantMap(activationCohort);

export interface ActivationPoint {
  activatedOrConverted: number;
  label: string;
  percent: number;
  signups: number;
}

export function newestCohortsFirst(cohorts: Readonly<Record<string, ActivationCohort>>): ActivationCohort[] {
  const entries = Object.entries(cohorts).sort(([a], [b]) => Number(b) - Number(a));
  return entries.map(([, cohort]) => cohort);
}

/** From the newest cohort back. */
export function activationSeries(
  cohorts: Readonly<Record<string, ActivationCohort>>,
  kind: "activation" | "conversion",
  granularity: "daily" | "weekly",
): ActivationPoint[] {
  return newestCohortsFirst(cohorts).flatMap((cohort) => {
    const { startDateString: label, signups } = cohort;
    const isActivation = kind === "activation";
    const ofFirstDay = isActivation ? cohort.firstDayActivated : cohort.firstDayConverted;
    const history = isActivation ? cohort.retentionHistory : cohort.payingHistory;
    const value = ofFirstDay ?? (granularity === "daily" ? history[0] : undefined);
    if (value === undefined || signups === 0) return [];
    return [{ activatedOrConverted: value, label, percent: (value / signups) * 100, signups }];
  });
}

export interface RetentionSquare {
  count: number;
  /** Of the sign-ups, from 0 to 1. */
  share: number;
  label: string;
}

/** A square for each period in which people came back, with the first day before them where it was counted. */
export function retentionSquares({
  firstDay,
  history,
  periods,
  period,
  signups,
}: {
  firstDay: number | undefined;
  history: readonly number[];
  /** Which of the history are shown. */
  periods: readonly number[];
  period: "day" | "week";
  signups: number;
}): RetentionSquare[] {
  const square = (value: number, label: string) => ({ count: value, share: signups > 0 ? value / signups : 0, label });
  const first = firstDay === undefined ? [] : [square(firstDay, "Within the first 24 hours after signup")];
  const labelOf = (index: number) =>
    period === "day" ? `${index} days after signup` : `During days ${7 * index}–${7 * index + 6} after signup`;
  // The first day has its own square, or none.
  const shown = periods.filter((index) => period === "week" || index !== 0);
  return [...first, ...shown.map((index) => square(history[index] ?? 0, labelOf(index)))];
}

export interface WeekComparison {
  note: string;
  title: string;
  /** Behind the cell: the larger the change, the stronger. */
  shade?: { isGood: boolean; opacity: number };
}

/** The sign-ups of a week beside those of the week before, where there was one. */
export function compareWeeks(current: number, previous: number | undefined): WeekComparison {
  const count = formatCount(current);
  if (previous === undefined) return { note: "No prior week", title: `${count} signups` };
  const title = `${count} signups vs ${formatCount(previous)} prior week`;
  if (previous === 0 && current > 0) return { note: "New vs prior week", title };
  const change = previous === 0 ? 0 : ((current - previous) / previous) * 100;
  if (change === 0) return { note: "0.0% vs prior week", title };
  const opacity = 0.12 + (Math.min(Math.abs(change), 150) / 150) * 0.4;
  return { note: `${formatPercent(change)}% vs prior week`, title, shade: { isGood: change > 0, opacity } };
}

const userTypes: Record<string, string> = {
  high_school_student: "High School Student",
  college_university_student: "College/University Student",
  med_student: "Med Student",
  graduate_student: "Graduate Student",
  professional: "Professional",
  other: "Other",
};

/** Also for answers that a later survey brings. */
export function userTypeLabel(type: string): string {
  if (Object.hasOwn(userTypes, type)) return userTypes[type];
  const words = type.split(/[_-]+/).filter((word) => word !== "");
  return words.map((word) => word[0].toUpperCase() + word.slice(1)).join(" ");
}

/** Who gave one answer in the first survey, and how far they came. */
const surveyCohort = z.object({
  /** The answer stands after a point: "user_type.med_student". */
  cohortName: z.string(),
  countsByStage: countsByName,
  totalSignupsOverall: count,
  /** Of all who answered the same question. */
  signupsSecondaryTotal: count,
  dontIncludeStats: flag,
});

export const answerOfCohort = (cohortName: string): string => cohortName.split(".")[1] ?? cohortName;

const cancellation = z.object({ name: z.string(), canceled: optionalNumber, eligible: optionalNumber });
export type Cancellation = z.output<typeof cancellation>;

/** What the stored statistics say of new users: where they come from, whether they stay, what they pay. */
export const signUpRecord = z.object({
  /** The periods for which landing pages are counted. */
  funnelWindows: tolerantList(z.object({ key: z.string(), name: z.string() })),
  landingPages,
  /** "all" is everybody. */
  cohortsByUserType: tolerantMap(z.object({ daily: activationCohorts, weekly: activationCohorts })),
  revenueCohorts: revenueRows,
  /** The oldest first. */
  weeklySignUps: tolerantList(z.object({ label: z.string(), signups: count })),
  cancellations: tolerantList(cancellation),
  cohortHistory: z
    .object({
      granularCohortData: tolerantList(surveyCohort),
      /** The stages in their order. */
      usersToConsiderCohortPeriods: tolerantList(z.string()),
    })
    .catch({ granularCohortData: [], usersToConsiderCohortPeriods: [] }),
  signUpsByCountry: countsByName,
  daysUntilFirstPayment: countsByName,
  interactionsByHour: countsByName,
});
export type SignUpRecord = z.output<typeof signUpRecord>;

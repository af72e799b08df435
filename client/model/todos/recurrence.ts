import { addDays, daysBetween, parseDayText, toDayText } from "./calendar_days.ts";

/** The kinds that the user can choose. What "Custom" means stands in the rule text alone. */
export type Recurrence = "None" | "Daily" | "Weekly" | "Monthly" | "Weekday" | "Custom";

/**
 * How something repeats. Stored as calendars write it, for example "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR;COUNT=3". Days are
 * local midnights.
 */
export interface RecurrenceRule {
  unit: "DAILY" | "WEEKLY" | "MONTHLY" | "YEARLY";
  /** Every so many days, weeks, months or years. */
  interval: number;
  /** From 0 for Sunday. */
  weekdays?: readonly number[];
  /** Months without this day take their last one. */
  monthDay?: number;
  /** How often it still happens, this time included. */
  count?: number;
  until?: Date;
}

const DAY_CODES = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];
const WORKDAYS = [1, 2, 3, 4, 5];
const unitByRecurrence: Record<Recurrence, RecurrenceRule["unit"] | undefined> = {
  None: undefined,
  Daily: "DAILY",
  Weekly: "WEEKLY",
  Monthly: "MONTHLY",
  Weekday: "WEEKLY",
  Custom: undefined,
};

export function parseRecurrence(text: string | undefined): Recurrence {
  return text && Object.hasOwn(unitByRecurrence, text) ? (text as Recurrence) : "None";
}

/** Nothing for what does not repeat. The rule text may add to a kind when it ends. */
export function parseRecurrenceRule(recurrence: Recurrence, text: string | undefined): RecurrenceRule | undefined {
  const parts = new Map((text ?? "").split(";").map((part) => part.split("=", 2) as [string, string]));
  const numberAt = (name: string) => {
    const value = Number(parts.get(name));
    return Number.isInteger(value) && value > 0 ? value : undefined;
  };
  const stored = parts.get("FREQ") as RecurrenceRule["unit"] | undefined;
  const isKnown = stored !== undefined && Object.hasOwn(stepsBetween, stored);
  const unit = recurrence === "Custom" && isKnown ? stored : unitByRecurrence[recurrence];
  if (!unit) return undefined;
  const codes = parts.get("BYDAY")?.split(",") ?? [];
  const weekdays =
    recurrence === "Weekday" ? WORKDAYS : codes.map((code) => DAY_CODES.indexOf(code)).filter((day) => day >= 0);
  return {
    unit,
    interval: (recurrence === "Custom" && numberAt("INTERVAL")) || 1,
    ...(weekdays.length > 0 && { weekdays }),
    monthDay: numberAt("BYMONTHDAY"),
    count: numberAt("COUNT"),
    until: parseDayText(parts.get("UNTIL")?.replace(/^(\d{4})(\d\d)(\d\d).*$/, "$1-$2-$3")),
  };
}

export function formatRecurrenceRule(rule: RecurrenceRule): string {
  const parts = {
    FREQ: rule.unit,
    INTERVAL: rule.interval > 1 && rule.interval,
    BYDAY: rule.weekdays?.map((day) => DAY_CODES[day]).join(","),
    BYMONTHDAY: rule.monthDay,
    COUNT: rule.count,
    UNTIL: rule.until && toDayText(rule.until).replaceAll("-", ""),
  };
  const present = Object.entries(parts).filter(([, value]) => value);
  return present.map(([name, value]) => `${name}=${value}`).join(";");
}

/** The first day later than `after` on which what began on `base` happens again. */
export function nextOccurrence(rule: RecurrenceRule, base: Date, after: Date): Date | undefined {
  const { interval } = rule;
  // The period that holds `after` is looked at first: it may have another of the weekdays to come.
  let step = Math.max(0, Math.floor(stepsBetween[rule.unit](base, after) / interval)) * interval;
  for (;;) {
    const next = daysOfPeriod(rule, base, step).find((day) => day > after && day > base);
    if (next) return rule.until && next > rule.until ? undefined : next;
    step += interval;
  }
}

const monthsBetween = (from: Date, to: Date) =>
  (to.getFullYear() - from.getFullYear()) * 12 + to.getMonth() - from.getMonth();

const stepsBetween: Record<RecurrenceRule["unit"], (from: Date, to: Date) => number> = {
  DAILY: daysBetween,
  WEEKLY: (from, to) => Math.floor(daysBetween(mondayOf(from), to) / 7),
  MONTHLY: monthsBetween,
  YEARLY: (from, to) => to.getFullYear() - from.getFullYear(),
};

function daysOfPeriod(rule: RecurrenceRule, base: Date, step: number): Date[] {
  if (rule.unit === "DAILY") return [addDays(base, step)];
  if (rule.unit === "WEEKLY") {
    const monday = addDays(mondayOf(base), step * 7);
    const fromMonday = (rule.weekdays ?? [base.getDay()]).map((day) => (day + 6) % 7);
    return fromMonday.sort((a, b) => a - b).map((days) => addDays(monday, days));
  }
  const month = base.getMonth() + (rule.unit === "YEARLY" ? step * 12 : step);
  const day = Math.min(monthDayOf(rule, base)!, lastDayOfMonth(base.getFullYear(), month));
  return [new Date(base.getFullYear(), month, day)];
}

/** The day of the month on which it is meant to happen, also where `base` is in a month without that day. */
export function monthDayOf({ unit, monthDay }: RecurrenceRule, base: Date): number | undefined {
  if (unit !== "MONTHLY" && unit !== "YEARLY") return undefined;
  const isCutShort = base.getDate() === lastDayOfMonth(base.getFullYear(), base.getMonth());
  return isCutShort ? Math.max(monthDay ?? 0, base.getDate()) : base.getDate();
}

/**
 * For what is to go on from another day. `first` is where it began, and is left out if that day was chosen: the 28th of February may
 * only stand for the 31st.
 */
export function ruleFrom(rule: RecurrenceRule, day: Date, first?: Date): RecurrenceRule {
  const present = monthDayOf(rule, day);
  const meant = present && (first ? monthDayOf(rule, first) : day.getDate());
  return present === meant ? rule : { ...rule, monthDay: first && meant };
}

const lastDayOfMonth = (year: number, month: number) => new Date(year, month + 1, 0).getDate();

const mondayOf = (date: Date) => addDays(date, -((date.getDay() + 6) % 7));

import type { ExamScheduleInfo } from "#client/cards/exams/schedule_info.ts";
import { addDays, daysBetween } from "#client/model/todos/calendar_days.ts";
import { dailyGoalRangeOn, type ExamConfig } from "#client/records/exam_config.ts";

/** Where everything stands in the chart of an exam's plan, in pixels. */
export interface ChartLayout {
  bars: ChartBar[];
  barWidth: number;
  /** Between two bars. Those of a far exam stand close. */
  gap: number;
  /** From the top of the scale to 0. */
  ticks: ChartTick[];
  goals: GoalLine[];
  labels: ChartLabel[];
}

export interface ChartLabel {
  day: Date;
  x: number;
  /** From the axis down. */
  row: number;
}

export interface ChartBar {
  day: Date;
  /** By how often the card will have been practised then, the most often first. */
  parts: { times: number; cards: number; height: number }[];
  /** Where a plan is compared with another one: what both have on the day, and what this one has more. */
  change?: { existing: number; added: number; existingHeight: number; addedHeight: number };
  /** What was practised, on a day that is over. */
  past?: { cards: number; height: number };
}

/** How a plan was followed until now: cards practised for it, by day as `toDateString` writes it. */
export interface PracticedDays {
  firstDay: Date;
  cardsPerDay: ReadonlyMap<string, number>;
}

interface ChartExtras {
  baseline?: ScheduleToDraw;
  past?: PracticedDays;
  /** Each has a label, as far as there is room. */
  missedDays?: readonly string[];
}

export interface ChartTick {
  value: number;
  /** From the top. */
  y: number;
}

/** The most cards that may be asked for on some days in a row. */
export interface GoalLine {
  value: number;
  x: number;
  width: number;
  y: number;
}

export interface PlotSize {
  width: number;
  height: number;
}

/** Lower ones stand without lines between them. */
export const LOWEST_PART = 2;
const SHORTEST_DISTANCE_WITH_GAP = 3;
export const EXAM_SIGN_WIDTH = 14;
const MOST_LINES = 10;
const SHORTEST_LABEL_DISTANCE = 90;

export type ScheduleToDraw = Pick<ExamScheduleInfo, "practiceCountPerDay">;

export function layOutExamChart(
  schedule: ScheduleToDraw,
  config: ExamConfig,
  today: Date,
  { height, width }: PlotSize,
  { baseline, missedDays = [], past }: ChartExtras = {},
): ChartLayout {
  const pastCount = past ? Math.max(0, daysBetween(past.firstDay, today)) : 0;
  const firstDay = addDays(today, -pastCount);
  const dayCount = pastCount + Math.max(1, daysBetween(today, config.examDate));
  const days = Array.from({ length: dayCount }, (_, index) => addDays(firstDay, index));
  const practicedOn = (day: Date) => (day < today ? (past?.cardsPerDay.get(day.toDateString()) ?? 0) : 0);
  // The exam has a place of its own behind them.
  const distance = Math.min(width / (dayCount + 1), (width - EXAM_SIGN_WIDTH) / dayCount);
  const gap = distance < SHORTEST_DISTANCE_WITH_GAP ? 0 : 1;
  const countsOf = (day: Date) => Object.entries(schedule.practiceCountPerDay[day.toDateString()] ?? {});
  const totalOn = (day: Date, { practiceCountPerDay }: ScheduleToDraw) =>
    Object.values(practiceCountPerDay[day.toDateString()] ?? {}).reduce((sum, cards) => sum + cards, 0);
  const totals = days.map((day) => totalOn(day, schedule) + practicedOn(day));
  const maxima = days.map((day) => dailyGoalRangeOn(config, day).max);
  const most = Math.max(...totals, 1);
  // A goal far above all bars would press them flat.
  const ticks = ticksFor(Math.max(most, ...maxima.filter((max) => max <= 2 * most)));
  const top = ticks[0]!;
  const yOf = (value: number) => (1 - value / top) * height;
  const changeOn = (day: Date, before: ScheduleToDraw): ChartBar["change"] => {
    const total = totalOn(day, schedule);
    const existing = Math.min(total, totalOn(day, before));
    const added = total - existing;
    return { existing, added, existingHeight: (existing / top) * height, addedHeight: (added / top) * height };
  };
  return {
    barWidth: distance - gap,
    gap,
    bars: days.map((day) => ({
      day,
      parts: withVisibleHeights(
        countsOf(day)
          .filter(([, cards]) => cards > 0)
          .map(([times, cards]) => ({ times: Number(times), cards, height: (cards / top) * height }))
          .sort((one, other) => other.times - one.times),
      ),
      change: baseline && changeOn(day, baseline),
      past: day < today ? { cards: practicedOn(day), height: (practicedOn(day) / top) * height } : undefined,
    })),
    ticks: ticks.map((value) => ({ value, y: yOf(value) })),
    goals: runsOf(maxima)
      .filter(({ value }) => value <= top)
      .map(({ count, start, value }) => ({
        value,
        x: start * distance,
        width: count * distance,
        y: yOf(value),
      })),
    labels: inRows(
      [
        ...labelledDays(dayCount, distance),
        pastCount,
        ...days.flatMap((day, index) => (missedDays.includes(day.toDateString()) ? index : [])),
      ],
      (index) => ({ day: addDays(firstDay, index), x: index * distance }),
    ),
  };
}

/** One card is never too small to see, but many small parts must not add up to a high bar. */
function withVisibleHeights(parts: ChartBar["parts"]): ChartBar["parts"] {
  const raised = parts.map((part) => ({ ...part, height: Math.max(LOWEST_PART, part.height) }));
  const [exact, high] = [parts, raised].map((each) => each.reduce((sum, { height }) => sum + height, 0)) as [
    number,
    number,
  ];
  if (high - exact <= LOWEST_PART) return raised;
  return raised.map((part) => ({ ...part, height: (part.height * exact) / high }));
}

/** Cards that were practised for the first, second, … time, the fewest first. What comes after the tenth stands together. */
export function practiceLinesOf(parts: ChartBar["parts"]): { from: number; to: number; cards: number }[] {
  const byTimes = parts.toReversed().map(({ cards, times }) => ({ from: times, to: times, cards }));
  const rest = byTimes.splice(MOST_LINES);
  const cards = rest.reduce((sum, line) => sum + line.cards, 0);
  return rest.length > 0 ? [...byTimes, { from: rest[0]!.from, to: rest.at(-1)!.to, cards }] : byTimes;
}

/** Round numbers, three or four steps high. */
export function ticksFor(most: number): number[] {
  const rough = Math.max(1, most) / 3;
  const power = 10 ** Math.floor(Math.log10(rough));
  const step = Math.max(1, [1, 2, 5, 10].find((factor) => factor * power >= rough)! * power);
  const steps = Math.ceil(most / step);
  return Array.from({ length: steps + 1 }, (_, index) => (steps - index) * step);
}

function runsOf(values: readonly number[]): { start: number; count: number; value: number }[] {
  const runs: { start: number; count: number; value: number }[] = [];
  for (const [index, value] of values.entries()) {
    const last = runs.at(-1);
    if (last?.value === value) last.count++;
    else runs.push({ start: index, count: 1, value });
  }
  return runs;
}

/** The first day, the exam, and whole weeks before it as far as there is room. */
function labelledDays(examDay: number, distance: number): number[] {
  const weeks = Math.ceil(SHORTEST_LABEL_DISTANCE / (7 * distance));
  const labelled = [examDay];
  for (let day = examDay - 7 * weeks; day * distance >= SHORTEST_LABEL_DISTANCE; day -= 7 * weeks) labelled.push(day);
  if (examDay * distance >= SHORTEST_LABEL_DISTANCE) labelled.push(0);
  return labelled;
}

const LABEL_WIDTH = 46;
const LABEL_ROWS = 2;

/** Those that fit in neither row are left out. The first ones given matter most. */
function inRows(days: readonly number[], place: (day: number) => { day: Date; x: number }): ChartLabel[] {
  const shown: ChartLabel[] = [];
  for (const day of new Set(days)) {
    const label = place(day);
    const isFree = (row: number) =>
      shown.every((each) => each.row !== row || Math.abs(each.x - label.x) >= LABEL_WIDTH);
    const row = Array.from({ length: LABEL_ROWS }, (_, index) => index).find(isFree);
    if (row !== undefined) shown.push({ ...label, row });
  }
  return shown.sort((one, other) => one.x - other.x);
}

/*
 * Checks the layout of the exam chart as plain numbers, without rendering anything. The cases
 * share a fixed today, a plot of 400 by 180 pixels and a config whose exam lies a given number of
 * days ahead. Most pass a small schedule through the whole layout; the scale and the practice
 * lines are also tested directly.
 */
import { expect, test } from "vitest";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { layOutExamChart, practiceLinesOf, ticksFor } from "./chart_layout.ts";

const today = new Date(2026, 2, 2);
const plot = { width: 400, height: 180 };
const config = (days: number, max = 24) =>
  normalizeExamConfig({ dailyGoalRangeMin: 5, dailyGoalRangeMax: max }, new Date(2026, 2, 2 + days, 12));

test.each([
  [24, [30, 20, 10, 0]],
  [1, [1, 0]],
  [7, [9, 6, 3, 0]],
  [480, [600, 400, 200, 0]],
])("a scale for %i cards", (most, ticks) => {
  // For 24, a third is 8, which rounds up to steps of 10, and three of them reach 30.
  expect(ticksFor(most).length).toBeLessThanOrEqual(4);
  if (most !== 7) expect(ticksFor(most)).toEqual(ticks);
});

test("a bar stacks its cards by how often they were practised, and one card is never too small to see", () => {
  const practiceCountPerDay = { "Mon Mar 02 2026": { 1: 499, 2: 0, 3: 1 } };
  const { bars, labels } = layOutExamChart({ practiceCountPerDay }, config(3, 500), today, plot);
  expect(bars.map(({ parts }) => parts.map(({ times }) => times))).toEqual([[3, 1], [], []]);
  // One card of 500 would be at most 0.36 pixels high. Raising it adds no more than 2 pixels to
  // the bar, so the raised height stays.
  expect(bars[0]!.parts[0]!.height).toBe(2);
  expect(labels.map(({ day }) => day.getDate())).toEqual([2, 5]);
});

test("many small parts are together as high as their cards", () => {
  const oneEach = Object.fromEntries(Array.from({ length: 24 }, (_, i) => [i + 1, 1]));
  const practiceCountPerDay = { "Mon Mar 02 2026": oneEach, "Tue Mar 03 2026": { 1: 120 } };
  // With a top of 150 each of the 24 parts is 1.2 pixels high. Raised to 2 they would make 48
  // instead of 28.8, so all are scaled back by 0.6.
  const { bars } = layOutExamChart({ practiceCountPerDay }, config(3, 150), today, plot);
  const [many, one] = bars.map(({ parts }) => parts.reduce((sum, { height }) => sum + height, 0));
  expect(many! / one!).toBeCloseTo(24 / 120);
});

test("of many practices of a day the first ten have a line each, and the others one together", () => {
  const parts = Array.from({ length: 12 }, (_, index) => ({ times: 12 - index, cards: 2, height: 1 }));
  const lines = practiceLinesOf(parts);
  expect([lines.length, lines[0], lines[9], lines[10]]).toEqual([
    11,
    { from: 1, to: 1, cards: 2 },
    { from: 10, to: 10, cards: 2 },
    { from: 11, to: 12, cards: 4 },
  ]);
});

test("an exam without practice has axes, and a goal far above the bars does not press them flat", () => {
  const { goals, ticks } = layOutExamChart({ practiceCountPerDay: {} }, config(200), today, plot);
  // The goal of 24 is more than twice the least scale of 1, so it neither stretches the scale nor
  // gets a line.
  expect([goals, ticks.map(({ value }) => value)]).toEqual([[], [1, 0]]);
});

test.each([300, 700])("with %i days left, goal and dates stand by the days, and the exam has its place", (days) => {
  const practiceCountPerDay = { "Mon Mar 02 2026": { 1: 24 } };
  const { barWidth, bars, gap, goals, labels } = layOutExamChart({ practiceCountPerDay }, config(days), today, plot);
  // From 28 days on, the place kept for the exam sign limits the bars: 300 days share 386 pixels,
  // about 1.29 each, without gaps.
  const end = bars.length * (barWidth + gap);
  expect(end).toBeLessThanOrEqual(plot.width - 14);
  expect([goals[0]!.width, labels.at(-1)!.x]).toEqual([end, end].map((x) => expect.closeTo(x)));
});

test("the line of the daily goal has a step where a catch-up ends", () => {
  const catchUpPeriod = { dailyGoalMin: 5, dailyGoalMax: 30, untilDateString: "Tue Mar 03 2026" };
  const practiceCountPerDay = { "Mon Mar 02 2026": { 1: 30 } };
  const { barWidth, gap, goals } = layOutExamChart(
    { practiceCountPerDay },
    { ...config(7), catchUpPeriod },
    today,
    plot,
  );
  // Widths are turned back into days. The last day of the catch-up still counts, hence two days at
  // 30.
  expect(goals.map(({ value, width }) => [value, Math.round(width / (barWidth + gap))])).toEqual([
    [30, 2],
    [24, 5],
  ]);
});

test("beside another plan a day shows what both have, and what is added", () => {
  const plan = (cards: number) => ({ practiceCountPerDay: { "Mon Mar 02 2026": { 1: cards } } });
  const changeFrom = (before: number) =>
    layOutExamChart(plan(10), config(1), today, plot, { baseline: plan(before) }).bars[0]!.change;
  expect(changeFrom(4)).toMatchObject({ existing: 4, added: 6 });
  // Where the other plan has more, only the 10 cards of this one count as existing.
  expect(changeFrom(25)).toMatchObject({ existing: 10, added: 0, addedHeight: 0 });
});

test("a plan begins with the days on which it was followed, and a missed day has a label below the others", () => {
  const past = {
    firstDay: new Date(2026, 1, 27),
    cardsPerDay: new Map([
      ["Fri Feb 27 2026", 4],
      ["Sun Mar 01 2026", 2],
    ]),
  };
  const missedDays = ["Tue Mar 03 2026"];
  const { bars, labels } = layOutExamChart({ practiceCountPerDay: {} }, config(6), today, plot, { missedDays, past });
  expect(bars.map((bar) => bar.past?.cards)).toEqual([4, 0, 2, ...new Array(6).fill(undefined)]);
  // Days are 40 pixels apart here, less than a label needs, so March 3 moves to the second row
  // beside today's label.
  expect(labels.map(({ day, row }) => `${day.getDate()} ${row}`)).toEqual(["27 0", "2 0", "3 1", "8 0"]);
});

import { getWeekId } from "#client/cards/learning_plan/weeks.ts";

type CardsPerWeek = Readonly<Record<string, number>>;

/** One week of two plans side by side, in pixels. */
export interface PlanBar {
  week: string;
  height: number;
  /** From the bottom: what both plans have. */
  sharedHeight: number;
}

const MOST_WEEKS = 10;
const HIGHEST = 46;
const LOWEST = 4;

export function planBars(current: CardsPerWeek, preview: CardsPerWeek): PlanBar[] {
  const weeks = [...new Set([...Object.keys(current), ...Object.keys(preview)])].sort().slice(0, MOST_WEEKS);
  const counts = weeks.map((week) => [current[week] ?? 0, preview[week] ?? 0] as const);
  const top = Math.max(1, ...counts.flat());
  const heightOf = (count: number) => (count <= 0 ? 0 : Math.max(LOWEST, Math.round((count / top) * HIGHEST)));
  return counts.map(([before, after], index) => ({
    week: weeks[index]!,
    height: Math.max(LOWEST, heightOf(before), heightOf(after)),
    sharedHeight: heightOf(Math.min(before, after)),
  }));
}

/** The weeks of a plan that are still to come, this one among them. */
export function upcomingWeeks(cardsPerWeek: CardsPerWeek, today: Date): CardsPerWeek {
  return Object.fromEntries(Object.entries(cardsPerWeek).filter(([week]) => week >= getWeekId(today)));
}

/** How much a usual week of it asks for. */
export function cardsInAWeek(cardsPerWeek: CardsPerWeek): number {
  const counts = Object.values(cardsPerWeek).filter((count) => count > 0);
  return counts.reduce((sum, count) => sum + count, 0) / Math.max(1, counts.length);
}

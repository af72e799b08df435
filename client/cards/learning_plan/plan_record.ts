import { parseDayText, startOfDay } from "#client/model/todos/calendar_days.ts";
import type { ExamConfig, LearningPlan } from "#client/records/exam_config.ts";
import { getToday } from "./weeks.ts";

/** Cards by the Monday of the week. */
export type CardsPerWeek = Readonly<Record<string, number>>;
type PlanFields = Pick<ExamConfig, "learningPlan" | "learningEndDate">;

const UNITS_VERSION = 1;

/** Nothing for a plan that counts in other units. */
export function getLearningPlan({ learningPlan }: PlanFields): LearningPlan | undefined {
  return learningPlan?.unitsVersion === UNITS_VERSION ? learningPlan : undefined;
}

export function getLearningPlanCardsPerWeek(config: PlanFields): CardsPerWeek {
  return getLearningPlan(config)?.cardsPerWeek ?? {};
}

export function makeLearningPlan(
  cardsPerWeek: CardsPerWeek,
  expectedNewCards: number,
  learningCardCount: number,
): LearningPlan {
  return { unitsVersion: UNITS_VERSION, cardsPerWeek, expectedNewCards, baselineCards: learningCardCount };
}

/** Warnings about new content count only for the plan that they were made for. */
export function getLearningPlanStamp({ learningPlan, learningEndDate }: PlanFields): string {
  return JSON.stringify([learningPlan ?? null, learningEndDate ?? null]);
}

/** Cards that the plan counts on and that nobody has added so far. */
export function getExpectedNewCardsLeft(
  config: PlanFields,
  learningCardCount: number,
  { today = getToday(), ignoreLearningEndDate = false }: { today?: Date; ignoreLearningEndDate?: boolean } = {},
): number {
  const plan = getLearningPlan(config);
  const end = parseDayText(config.learningEndDate);
  if (!plan || (end && !ignoreLearningEndDate && startOfDay(today) > end)) return 0;
  const arrived = learningCardCount - plan.baselineCards;
  return Math.min(plan.expectedNewCards, Math.max(0, plan.expectedNewCards - arrived));
}

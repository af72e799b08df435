/*
 * Decides whether a deck's weekly learning plan still matches its cards, and by how many cards it
 * is off. The deck's figures are gathered first and handed to a comparison that works on plain
 * numbers and returns at most one state. A found change is then wrapped with the exam's details
 * and an adjustment per week. No plan, no status or no change gives null.
 */
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { computeLearningProjectStatus } from "../learning_plan/pace.ts";
import {
  type CardsPerWeek,
  getExpectedNewCardsLeft,
  getLearningPlan,
  getLearningPlanStamp,
} from "../learning_plan/plan_record.ts";
import { countLearnedCardsByWeek, sum } from "../learning_plan/spreading.ts";
import { getToday, getWeekId } from "../learning_plan/weeks.ts";
import type { NewContentChange, NewContentWarning } from "./exam_warnings.ts";

/** Compares the weekly plan for new content with the cards that there are and those that are learnt. */
export async function computeExamNewContentWarning(deck: ZibObject): Promise<NewContentWarning | null> {
  if (deck.representsPowerup(BuiltInPowerupCode.MCAT)) return null;
  const config = deck.getExamConfig();
  const plan = config && getLearningPlan(config);
  const status = plan && (await computeLearningProjectStatus(deck));
  if (!status) return null;
  const today = getToday(deck.owner);
  const currentWeek = getWeekId(today);
  const learningEnd = parseDayText(config.learningEndDate);
  // Later weeks are filtered out below; week ids compare as text in date order.
  const completed = Object.entries(countLearnedCardsByWeek(status.learnedCards));
  const change = compareWithPlan({
    cardsPerWeek: plan.cardsPerWeek,
    plannedNewCards: plan.expectedNewCards,
    currentWeek,
    all: status.allCards.length,
    learned: status.learnedCards.length,
    expected: getExpectedNewCardsLeft(config, status.allCards.length, { today }),
    added: Math.max(0, status.allCards.length - plan.baselineCards),
    completedByWeek: Object.fromEntries(completed.filter(([week]) => week <= currentWeek)),
    hasLearningEnded: !!learningEnd && today > learningEnd,
  });
  if (!change) return null;
  const { upcomingWeekCount } = getExamNewContentWarningPlanTotals(plan.cardsPerWeek, currentWeek);
  // The adjustment is rounded up: 25 cards over 4 remaining weeks, the current one included, make
  // 7 a week.
  return {
    type: "learn_new_content",
    examId: deck._id,
    examName: deck.getExamName(),
    ...change,
    sectionsPerWeekAdjustment: Math.ceil(change.sections / upcomingWeekCount),
    currentWeekStartDate: currentWeek,
    planStamp: getLearningPlanStamp(config),
  };
}

/**
 * Negative counts become 0 and fractions are rounded before summing. The number of upcoming weeks
 * is at least 1, since the caller divides by it.
 */
function getExamNewContentWarningPlanTotals(cardsPerWeek: CardsPerWeek, currentWeek: string) {
  const weeks = Object.entries(cardsPerWeek).map(([week, count]) => ({ week, count: Math.max(0, Math.round(count)) }));
  const past = weeks.filter(({ week }) => week < currentWeek);
  return {
    plannedTotal: sum(weeks.map(({ count }) => count)),
    plannedBeforeCurrentWeek: sum(past.map(({ count }) => count)),
    upcomingWeekCount: Math.max(1, weeks.length - past.length),
  };
}

export interface ContentFigures {
  cardsPerWeek: CardsPerWeek;
  /** How many of them were expected to be added, and how many were. */
  plannedNewCards: number;
  added: number;
  /** Still to be added. */
  expected: number;
  all: number;
  learned: number;
  currentWeek: string;
  /** Up to the current week. */
  completedByWeek: Record<string, number>;
  hasLearningEnded: boolean;
}

/**
 * The order of the checks decides which state wins: a mismatch in the total comes before being
 * behind, and being behind before being ahead.
 */
export function compareWithPlan(figures: ContentFigures): NewContentChange | undefined {
  const { added, all, cardsPerWeek, completedByWeek, currentWeek, expected, hasLearningEnded, learned } = figures;
  const { plannedNewCards } = figures;
  const { plannedBeforeCurrentWeek, plannedTotal } = getExamNewContentWarningPlanTotals(cardsPerWeek, currentWeek);
  const completedCardsByWeek = completedByWeek;
  // With 32 cards, 3 still expected and 30 planned, 5 have no place in the plan.
  const difference = all + expected - plannedTotal;
  if (difference > 0) {
    return { state: "new_content", sections: difference, expectedNewCards: plannedNewCards, addedCards: added };
  }
  const isFinished = learned === all && expected === 0;
  // Stands before the check for being finished, so missing cards are reported even when all
  // present ones are learnt.
  if (difference < 0 && hasLearningEnded && plannedNewCards > added) {
    const counts = { expectedNewCards: plannedNewCards, addedCards: added, completedCardsByWeek };
    return { state: "expected_cards_missing", sections: -difference, ...counts };
  }
  if (isFinished) return undefined;
  if (difference < 0 && !hasLearningEnded) {
    return { state: "content_removed", sections: -difference, completedCardsByWeek };
  }
  if (hasLearningEnded) {
    // Learning can end in the middle of a week, so what that week still holds is not yet late.
    // With 30 cards, 20 learnt, and 4 of this week's 10 done, 6 are still planned and 4 are
    // behind.
    const stillPlanned = Object.entries(cardsPerWeek)
      .filter(([week]) => week >= currentWeek)
      .map(([week, count]) => Math.max(0, Math.round(count) - (completedByWeek[week] ?? 0)));
    const sections = all - learned - sum(stillPlanned);
    if (sections > 0) return { state: "behind", sections, completedCardsByWeek, learningEndDatePassed: true };
  } else {
    // Cards that do not exist yet cannot be learnt, so they are kept apart: with 20 planned before
    // this week, 15 present and 12 learnt, 5 are late to arrive and 3 are behind.
    const lateExpectedCards = Math.max(0, plannedBeforeCurrentWeek - all);
    const sections = plannedBeforeCurrentWeek - lateExpectedCards - learned;
    if (sections > 0) return { state: "behind", sections, lateExpectedCards };
  }
  // The current week is left out on both sides, so cards learnt this week do not count as a lead
  // yet. With 24 learnt in earlier weeks and 20 planned for them, the lead is 4.
  const before = Object.entries(completedByWeek).filter(([week]) => week < currentWeek);
  const sections = sum(before.map(([, count]) => count)) - plannedBeforeCurrentWeek;
  return sections > 0 ? { state: "ahead_of_schedule", sections, completedCardsByWeek } : undefined;
}

/*
 * Rates how a project keeps up with its plan. computeLearningProjectStatus loads the cards, or
 * takes those the caller already has, hands them to the scheduler and splits them into learnt and
 * unlearnt. ratePace then compares the weekly load the plan still asks for with the load the
 * schedule now needs.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getLearningProjectCards, type LearningProjectCard } from "./project_cards.ts";
import { computeLearningProjectSchedule, type LearningProjectSchedule } from "./schedule.ts";
import { sum } from "./spreading.ts";

/** How a project stands against its plan. */
export type LearningProjectRating =
  "SignificantlyBehind" | "SlightlyBehind" | "OnTrack" | "Ahead" | "FinishTodaysGoal" | "Done";

export interface LearningProjectStatus {
  allCards: readonly LearningProjectCard[];
  learnedCards: LearningProjectCard[];
  remainingCards: LearningProjectCard[];
  scheduleInfo: LearningProjectSchedule;
  finishLearningDate: Date;
  estimate: LearningPace;
}

export interface LearningPace {
  rating: LearningProjectRating;
  /** What the plan still asks for, and what there is to do now. */
  configuredCardsPerWeek: number;
  currentCardsPerWeek: number;
}

/** Nothing for a project without an exam date. */
export async function computeLearningProjectStatus(
  project: ZibObject,
  { precomputedAllCards }: { precomputedAllCards?: readonly LearningProjectCard[] } = {},
): Promise<LearningProjectStatus | null> {
  // Checked first, so that a project without an exam costs no loading of cards.
  if (!project.getExamDate()) return null;
  const allCards = precomputedAllCards ?? (await getLearningProjectCards(project, { includeLearnedCards: true }));
  const scheduleInfo = await computeLearningProjectSchedule(project, { allCards });
  const { finishLearningDate } = scheduleInfo;
  if (!finishLearningDate) return null;
  return {
    allCards,
    learnedCards: allCards.filter((card) => card.isLearned),
    remainingCards: allCards.filter((card) => !card.isLearned),
    scheduleInfo,
    finishLearningDate,
    estimate: ratePace(scheduleInfo),
  };
}

export const isBehindPace = (rating: LearningProjectRating): boolean =>
  rating === "SignificantlyBehind" || rating === "SlightlyBehind";

function ratePace(schedule: LearningProjectSchedule): LearningPace {
  const { cardsPerWeek: currentCardsPerWeek, currentWeek, todaySchedule, weeklySchedule } = schedule;
  const upcoming = currentWeek ? weeklySchedule.slice(weeklySchedule.indexOf(currentWeek)) : weeklySchedule;
  // A week in which more was learnt than planned counts as 0, so its surplus does not lower what
  // other weeks ask for.
  const planned = upcoming.map((week) => Math.max(0, week.configuredCardsGoal - week.learnedCards));
  const configuredCardsPerWeek = sum(planned) / Math.max(1, upcoming.length);
  // Negative when more is needed per week than planned. A plan of 5 against a need of 6.5 gives
  // -1.5, "SlightlyBehind"; exactly -1 is not behind yet, and exactly -2 is still slight.
  const difference = configuredCardsPerWeek - currentCardsPerWeek;
  const rate = (): LearningProjectRating => {
    // Has to come first: with no cards left the need can drop below the plan and would read as
    // "Ahead".
    if (schedule.totalUnlearnedCards === 0) return "Done";
    if (difference > 1) return "Ahead";
    if (difference < -2) return "SignificantlyBehind";
    if (difference < -1) return "SlightlyBehind";
    return todaySchedule && todaySchedule.cards.length > 0 ? "FinishTodaysGoal" : "OnTrack";
  };
  return { rating: rate(), configuredCardsPerWeek, currentCardsPerWeek };
}

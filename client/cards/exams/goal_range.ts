/*
 * Finds the smallest daily goal that gets a deck through its exam by testing trial configs. The
 * first search covers all cards; if even the largest goal fails, the cards failing under it are
 * exempted and the search runs again. The resulting range is the input for the catch-up options,
 * which look for a few heavier days that let the goal shrink afterwards. Both go through one
 * shared test, so a change there shifts the range and the options together.
 */
import { addDays } from "#client/model/todos/calendar_days.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type ExamConfig, getDailyGoalRangeMaxForMin } from "#client/records/exam_config.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
import { getDaysFromToday, getStartOfDay } from "../learning_days.ts";
import { getExpectedNewCardsLeft } from "../learning_plan/plan_record.ts";
import { getToday } from "../learning_plan/weeks.ts";
import { computeExamSchedulerScheduleReturnInfo, doesExamPlanFit } from "./exam_plans.ts";
import type { CatchUpOption, DailyGoalRangePlan, ExamPlanOptions } from "./schedule_info.ts";
import { findSmallest, searchFromEstimate } from "./searching.ts";
import { estimateExamDailyGoal } from "./todays_exam_goal.ts";

/** Finds out how many cards a day are enough for an exam, by trying plans. In the heavy worker. */

type Plan = [deckId: string, owner: string, config: ExamConfig, options?: ExamPlanOptions];

const SMALLEST_GOAL = 5;
const LARGEST_PROPOSED_MAX = 500;

export async function planCardsPerDay(...[deckId, owner, config, options = {}]: Plan): Promise<DailyGoalRangePlan> {
  const deck = await getZibCollection(owner).findOneAsync(deckId);
  const sources = options.sourceIds?.length ? await getZibCollection(owner).findManyAsync([...options.sourceIds]) : [];
  const counts = (sources.length > 0 ? sources : deck ? [deck] : []).map((each) =>
    each.allCramItemsCount({ onlyDueCards: false, includeNeedToLearnCards: true }),
  );
  // At least 1, so that a missing or empty deck still leaves a card to plan for.
  const cards = Math.max(
    1,
    (await Promise.all(counts)).reduce((sum, count) => sum + count, 0),
  );
  const expectedNewCards = getExpectedNewCardsLeft(config, options.learningScheduleCardCount ?? 0, {
    today: getToday(owner),
  });
  const upper = cards + expectedNewCards;
  const {
    cardIdsLeftOut,
    min: fit,
    noGoalFitsPlan,
  } = await findSmallestFittingDailyMin(upper, deckId, owner, config, options);
  // Raised to the smallest goal, but not above the number of cards: a fit of 2 becomes 5 with 40
  // cards, and 3 with only 3 cards.
  const min = Math.min(upper, Math.max(fit, SMALLEST_GOAL));
  // The proposed maximum stops at 500 unless the minimum is higher: with 2000 cards and a minimum
  // of 600 it is 600. The custom maximum is not capped that way.
  return {
    examDateTime: config.examDate.getTime(),
    expectedNewCards,
    min,
    max: Math.max(min, Math.min(upper, LARGEST_PROPOSED_MAX)),
    customMax: upper,
    cardIdsLeftOut,
    noGoalFitsPlan,
  };
}

async function findSmallestFittingDailyMin(
  upper: number,
  ...[deckId, owner, config, options = {}]: Plan
): Promise<Pick<DailyGoalRangePlan, "min" | "cardIdsLeftOut" | "noGoalFitsPlan">> {
  const days = getDaysFromToday(config.examDate, undefined, owner);
  // Without a day left there is nothing to try, and the estimate below would divide by zero.
  if (days <= 0) return { min: 1, cardIdsLeftOut: [], noGoalFitsPlan: false };
  // Starts at twice the even share, so 300 cards over 30 days begin at 20. An undefined result
  // means that no goal up to the upper bound was enough.
  const search = (exemptCardIds?: readonly string[]) =>
    searchFromEstimate((2 * upper) / days, upper, (min) =>
      isEnough(deckId, owner, withDailyGoal(config, min), { ...options, exemptCardIds }),
    );
  const fit = await search();
  if (fit !== undefined) return { min: fit, cardIdsLeftOut: [], noGoalFitsPlan: false };
  // Even the largest goal failed, so the plan made with it tells which cards cannot be saved by
  // working more. A card may be in both lists, hence the set.
  const all = await computeExamSchedulerScheduleReturnInfo(deckId, owner, withDailyGoal(config, upper), options);
  const cardIdsLeftOut = [...new Set([...all.invalidCardIds, ...all.cardIdsPracticedAfterStale])];
  // With no such cards a second search would only repeat the first, so it is skipped and the upper
  // bound is reported as not fitting.
  const withoutThem = cardIdsLeftOut.length > 0 ? await search(cardIdsLeftOut) : undefined;
  return { min: withoutThem ?? upper, cardIdsLeftOut, noGoalFitsPlan: withoutThem === undefined };
}

const CATCH_UP_DAYS = [3, 7, 14];
/** Of the daily goal: one that is a card smaller afterwards is no reason to hurry. */
const WORTH_CATCHING_UP = 0.9;

/** Those that let the daily goal be smaller afterwards. None for who has left nothing undone. */
export async function getExamCatchUpOptions(
  deckId: string,
  owner: string,
  config: ExamConfig,
  range: DailyGoalRangePlan,
  options: ExamPlanOptions = {},
): Promise<CatchUpOption[]> {
  const daysLeft = getDaysFromToday(config.examDate, undefined, owner);
  const found: CatchUpOption[] = [];
  // The search below starts at this goal, so nothing smaller could be found.
  if (range.min <= SMALLEST_GOAL) return found;
  // One that lasts until the exam is none.
  for (const days of CATCH_UP_DAYS.filter((each) => each < daysLeft)) {
    // Today counts as the first day: a period of 3 days ends the day after tomorrow.
    const untilDateString = addDays(getStartOfDay(undefined, owner), days - 1).toDateString();
    // The period's minimum is capped by its maximum, so that a tried maximum below the later goal
    // cannot turn the range around.
    const fits = (min: number, dailyGoalMax: number) => {
      const catchUpPeriod = { dailyGoalMin: Math.min(dailyGoalMax, min), dailyGoalMax, untilDateString };
      return isEnough(deckId, owner, { ...withDailyGoal(config, min), catchUpPeriod }, options);
    };
    // First the later goal is lowered with catch-up days as heavy as allowed, then the catch-up
    // maximum is lowered with that goal held fixed. The second search depends on the result of the
    // first.
    const afterMin = await findSmallest(SMALLEST_GOAL, range.min, (min) => fits(min, range.customMax));
    const lowest = getDailyGoalRangeMaxForMin(afterMin);
    // If the daily maximum is 50 now, one of 46 afterwards is skipped and one of 45 is kept.
    if (lowest > WORTH_CATCHING_UP * getDailyGoalRangeMaxForMin(range.min)) continue;
    const dailyGoalMax = await findSmallest(lowest, Math.max(lowest, range.customMax), (max) => fits(afterMin, max));
    // More time that makes nothing easier is no choice.
    if (found.some((option) => option.afterMin <= afterMin && option.catchUp.dailyGoalMax <= dailyGoalMax)) continue;
    found.push({ days, afterMin, catchUp: { dailyGoalMin: afterMin, dailyGoalMax, untilDateString } });
  }
  return found;
}

/** By the plan, and by what today's goal warns of: whoever has put off most cards can be late for the one and not for the other. */
async function isEnough(...[deckId, owner, config, options = {}]: Plan): Promise<boolean> {
  // With source ids no deck is loaded, so the plan alone decides.
  const exam = options.sourceIds?.length ? undefined : await getZibCollection(owner).findOneAsync(deckId);
  const isBehind =
    !!exam &&
    isUpcomingExamDeck(exam) &&
    estimateExamDailyGoal(exam, await getTinyGraphAsync(owner), 0, config).isOutOfRange;
  return !isBehind && doesExamPlanFit(deckId, owner, config, options);
}

/**
 * Drops a saved catch-up period, which would otherwise colour every trial; the catch-up search
 * adds its own afterwards.
 */
function withDailyGoal({ catchUpPeriod: _, ...config }: ExamConfig, min: number): ExamConfig {
  return {
    ...config,
    dailyGoalRangeMin: min,
    dailyGoalRangeMax: getDailyGoalRangeMaxForMin(min),
  } as ExamConfig;
}

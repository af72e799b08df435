import { isGradeScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import type { DayLimits } from "#client/storage/tinygraph/queries/queue.ts";
import type { Card } from "../card/card_object.ts";
import { getDateBucket } from "../learning_days.ts";
import { maybeRecordStreakCredit } from "../streaks/streak_credit.ts";
import { markExamGoalSatisfied } from "./daily_goal.ts";

const LONGEST_COUNTED_MS = 60_000;
const SECONDS_BEFORE_ENOUGH_ANSWERS = 15;
const ENOUGH_ANSWERS = 50;

/** How many new and stale cards were practised today. One that was forgotten and asked again counts once. Reactive. */
function getLimitedCardsToday(owner?: string): DayLimits {
  const settings = coreUserSettings;
  const today = getDateBucket(undefined, owner);
  const ofToday = (count: Count, day: Day) => (day.get() === today ? count.get() : 0);
  return {
    fresh: ofToday(settings.newCardsPracticedToday, settings.newCardsPracticedTodayDate),
    stale: ofToday(settings.staleCardsPracticedToday, settings.staleCardsPracticedTodayDate),
  };
}

/** How many more the day has room for. None of a sort that the user wants none of, or has had enough of. Reactive. */
export function getDayLimits(owner?: string): DayLimits {
  const { extraCardsWantedToday, newCardsPerDay, staleCardsPerDay } = coreUserSettings;
  const done = getLimitedCardsToday(owner);
  const wanted = extraCardsWantedToday.get();
  const leftOf = (sort: keyof DayLimits, perDay: number) => {
    if (isSwitchedOff(sort)) return 0;
    const extra = (wanted?.day === getDateBucket(undefined, owner) && wanted[sort]) || 0;
    // The limit of a day may have been raised since.
    return Math.max(0, Math.max(extra, hasDeclinedExtraCards(sort, owner) ? 0 : perDay) - done[sort]);
  };
  return { fresh: leftOf("fresh", newCardsPerDay.get({ owner })), stale: leftOf("stale", staleCardsPerDay.get()) };
}

/** Its cards come again tomorrow. What is left of today's goal may be reached already. */
export async function leaveExamForToday(examId: string, owner?: string): Promise<void> {
  await markExamGoalSatisfied(examId, "left", owner);
  await maybeRecordStreakCredit(owner);
}

const modeOf = (sort: keyof DayLimits) =>
  sort === "fresh" ? coreUserSettings.newCardsMode : coreUserSettings.staleCardsMode;
const isSwitchedOff = (sort: keyof DayLimits): boolean => modeOf(sort).get() === "excluded";

const declinedDayOf = (sort: keyof DayLimits) =>
  sort === "fresh" ? coreUserSettings.declinedExtraNewCardsDate : coreUserSettings.declinedExtraStaleCardsDate;
const hasDeclinedExtraCards = (sort: keyof DayLimits, owner?: string): boolean =>
  declinedDayOf(sort).get() === getDateBucket(undefined, owner);

/** Whether the user may want more of them than the day has room for. Reactive. */
export const isAskedAbout = (sort: keyof DayLimits, owner?: string): boolean =>
  !isSwitchedOff(sort) && !hasDeclinedExtraCards(sort, owner);

/** The user wants so many more of them today, or none. Known at once. */
export async function answerAboutExtraCards(sort: keyof DayLimits, count: number): Promise<void> {
  const { extraCardsWantedToday } = coreUserSettings;
  const day = getDateBucket();
  const wanted = extraCardsWantedToday.getNonReactive();
  const total = count > 0 ? Tracker.nonreactive(() => getLimitedCardsToday())[sort] + count : undefined;
  await Promise.all([
    extraCardsWantedToday.set({ ...(wanted?.day === day && wanted), day, [sort]: total }, NOT_FOR_UNDO),
    count === 0 && declinedDayOf(sort).set(day, NOT_FOR_UNDO),
  ]);
}

/**
 * Today's new and stale cards, which the user may want few of. Call it while the card is as it was before its answer. One that
 * was forgotten and asked again counts once.
 */
export async function deltaCardsPracticedTodayCounts(card: Card, delta: 1 | -1): Promise<void> {
  const settings = coreUserSettings;
  const today = getDateBucket(undefined, card.owner);
  if (card.history.some(({ date, score }) => isGradeScore(score) && getDateBucket(date, card.owner) === today)) return;
  if (card.isNew()) await change(settings.newCardsPracticedToday, settings.newCardsPracticedTodayDate, today, delta);
  else if (card.isStale())
    await change(settings.staleCardsPracticedToday, settings.staleCardsPracticedTodayDate, today, delta);
}

export async function addToUserAverageTimePerCard(milliseconds: number): Promise<void> {
  const { estimatedTimePerCardCount2, estimatedTimePerCardSumMs2 } = coreUserSettings;
  const counted = Math.min(milliseconds, LONGEST_COUNTED_MS);
  await Promise.all([
    estimatedTimePerCardCount2.set((count) => count + 1, NOT_FOR_UNDO),
    estimatedTimePerCardSumMs2.set((sum) => sum + counted, NOT_FOR_UNDO),
  ]);
}

/** How long an answer takes this user. Reactive. */
export function userAverageTimePerCardSeconds(): number {
  const count = coreUserSettings.estimatedTimePerCardCount2.get();
  if (count < ENOUGH_ANSWERS) return SECONDS_BEFORE_ENOUGH_ANSWERS;
  return coreUserSettings.estimatedTimePerCardSumMs2.get() / 1000 / count;
}

type Count = typeof coreUserSettings.newCardsPracticedToday;
type Day = typeof coreUserSettings.newCardsPracticedTodayDate;

async function change(count: Count, day: Day, today: string, delta: number): Promise<void> {
  if (day.getNonReactive() !== today) {
    // Both at the same moment: the next answer may be counted before this one is written.
    await Promise.all([count.set(0, NOT_FOR_UNDO), day.set(today, NOT_FOR_UNDO)]);
  }
  await count.set((current) => Math.max(0, current + delta), NOT_FOR_UNDO);
}

import { isGradeScore } from "#client/records/repetition_scores.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import type { DayLimits } from "#client/storage/tinygraph/queries/queue.ts";
import type { Card } from "../card/card_object.ts";
import { getDateBucket } from "../learning_days.ts";

const LONGEST_COUNTED_MS = 60_000;
const SECONDS_BEFORE_ENOUGH_ANSWERS = 15;
const ENOUGH_ANSWERS = 50;

/** How many new and stale cards were practised today. One that was forgotten and asked again counts once. Reactive. */
export function getLimitedCardsToday(): DayLimits {
  const settings = coreUserSettings;
  const ofToday = (count: Count, day: Day) => (day.get() === getDateBucket() ? count.get() : 0);
  return {
    fresh: ofToday(settings.newCardsPracticedToday, settings.newCardsPracticedTodayDate),
    stale: ofToday(settings.staleCardsPracticedToday, settings.staleCardsPracticedTodayDate),
  };
}

/**
 * How many more the day has room for. None of a sort that the user has had enough of, unless `wanted` names the number for the
 * whole day that was asked for since. Reactive.
 */
export function getDayLimits(owner?: string, wanted: Partial<DayLimits> = {}): DayLimits {
  const { newCardsPerDay, staleCardsPerDay } = coreUserSettings;
  const done = getLimitedCardsToday();
  const leftOf = (sort: keyof DayLimits, limit: number) =>
    Math.max(0, (wanted[sort] ?? (hasDeclinedExtraCards(sort) ? 0 : limit)) - done[sort]);
  return { fresh: leftOf("fresh", newCardsPerDay.get({ owner })), stale: leftOf("stale", staleCardsPerDay.get()) };
}

/** Reactive. */
export function getExamIdsLeftForToday(owner?: string): readonly string[] {
  const { day, examIds } = coreUserSettings.examsLeftForToday.get({ owner }) ?? {};
  return day === getDateBucket() ? (examIds ?? []) : [];
}

/** Its cards come again tomorrow. */
export async function leaveExamForToday(examId: string, owner?: string): Promise<void> {
  const examIds = [...getExamIdsLeftForToday(owner), examId];
  await coreUserSettings.examsLeftForToday.set({ day: getDateBucket(), examIds }, { owner, ...NOT_FOR_UNDO });
}

const declinedDayOf = (sort: keyof DayLimits) =>
  sort === "fresh" ? coreUserSettings.declinedExtraNewCardsDate : coreUserSettings.declinedExtraStaleCardsDate;

/** Reactive. */
export const hasDeclinedExtraCards = (sort: keyof DayLimits): boolean => declinedDayOf(sort).get() === getDateBucket();

/** The user wants no more of them today. */
export const declineExtraCards = (sort: keyof DayLimits): Promise<void> =>
  declinedDayOf(sort).set(getDateBucket(), NOT_FOR_UNDO);

/**
 * Today's new and stale cards, which the user may want few of. Call it while the card is as it was before its answer. One that
 * was forgotten and asked again counts once.
 */
export async function deltaCardsPracticedTodayCounts(card: Card, delta: 1 | -1): Promise<void> {
  const settings = coreUserSettings;
  const today = getDateBucket();
  if (card.history.some(({ date, score }) => isGradeScore(score) && getDateBucket(date) === today)) return;
  if (card.isNew()) await change(settings.newCardsPracticedToday, settings.newCardsPracticedTodayDate, delta);
  else if (card.isStale())
    await change(settings.staleCardsPracticedToday, settings.staleCardsPracticedTodayDate, delta);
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

async function change(count: Count, day: Day, delta: number): Promise<void> {
  const today = getDateBucket();
  const isOfToday = day.getNonReactive() === today;
  if (!isOfToday) await day.set(today, NOT_FOR_UNDO);
  await count.set((current) => Math.max(0, (isOfToday ? current : 0) + delta), NOT_FOR_UNDO);
}

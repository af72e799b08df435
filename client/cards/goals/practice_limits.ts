import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import type { Card } from "../card/card_object.ts";
import { getDateBucket } from "../learning_days.ts";

const LONGEST_COUNTED_MS = 60_000;
const SECONDS_BEFORE_ENOUGH_ANSWERS = 15;
const ENOUGH_ANSWERS = 50;

/** Today's new and stale cards, which the user may want few of. Call it while the card is as it was before its answer. */
export async function deltaCardsPracticedTodayCounts(card: Card, delta: 1 | -1): Promise<void> {
  const settings = coreUserSettings;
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

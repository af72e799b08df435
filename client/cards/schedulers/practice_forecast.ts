import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Cards } from "../card/card_collection.ts";
import { getDateBucket } from "../learning_days.ts";
import { computeCardBurden } from "../scheduling/card_burden.ts";
import { allCardIds } from "./scheduler_training.ts";

const DAYS = 30;
/** So many tell about all. */
const SAMPLE = 2000;

/**
 * How many cards there will be to practise on each of the next days, today first, if the scheduler is this one. Of cards that
 * were answered before; new ones come as the user takes them. In the heavy worker.
 */
export async function forecastPractice(
  owner: string,
  scheduler: SchedulerConfig,
  documentId: string | undefined,
): Promise<number[]> {
  const document = documentId && (await getZibCollection(owner).findOneAsync(documentId));
  const ids = document ? await document.allCardIdsInDeck({ onlyDueCards: false }) : await allCardIds(owner);
  const step = Math.ceil(ids.length / SAMPLE);
  const cards = await Cards(owner).findManyAsync(ids.filter((_, index) => index % step === 0));
  const practised = cards.filter((card) => card.activeNextTime && !card.isNew());
  const now = currentTimeMs();
  const end = new Date(now + (DAYS - 1) * ONE_DAY_MS);
  const args = { examsThisCardIsIn: [], dontTriggerDayBeforeExamMode: false };
  const options = { pushStartDatesAfterToday: true };
  const { totalCardsPerDay } = await computeCardBurden(scheduler, practised, end, args, owner, options);
  return Array.from({ length: DAYS }, (_, day) => {
    return Math.round((totalCardsPerDay[getDateBucket(now + day * ONE_DAY_MS, owner)] ?? 0) * Math.max(1, step));
  });
}

/*
 * Records which decks were practised, as a synced list of ids and a time on the deck itself, and
 * refreshes a deck's count of due cards after a run.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const MOST_RECENT = 100;

/** The last one first. */
export const recentlyPracticedFolders = createSetting<readonly string[]>({
  key: "recentlyPracticedFolders",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/** A card of the deck was remembered. */
export async function noteDeckPractice(deckId: string, knowledgeBaseId: string): Promise<void> {
  await writeGuarantee("recordFinishedSubQueueCard", { pauseUndoRedo: true }, async () => {
    // If the deck already leads the list, only its time is written.
    const isFirst = recentlyPracticedFolders.getNonReactive()[0] === deckId;
    // Practising "a" turns ["b", "a", "c"] into ["a", "b", "c"]. The old entry is taken out, so no
    // id is doubled, and the oldest falls off beyond a hundred.
    const withDeckFirst = (ids: readonly string[]) =>
      [deckId, ...ids.filter((id) => id !== deckId)].slice(0, MOST_RECENT);
    if (!isFirst) await recentlyPracticedFolders.set(withDeckFirst);
    const deck = getZibCollection(knowledgeBaseId).findOne(deckId, { reactive: false });
    // A deck that can't be found gets no time, but stays in the list.
    await deck?.update({ [ZibFieldKeys.LAST_PRACTICED]: currentTimeMs() });
  });
}

/** After a run: the deck keeps how many of its cards are due. Never call it inside a write. */
export async function recountDeck(deckId: string, knowledgeBaseId: string): Promise<void> {
  // The recount waits for these jobs, so that it includes what they change.
  await waitUntilFinishedAllConsumerJobs();
  await getZibCollection(knowledgeBaseId).findOne(deckId)?.countOfActiveAndDueCardsRecomputeAndCache();
}

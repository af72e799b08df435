import { dequal } from "dequal/lite";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import type { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface DeckCounts {
  activeCardsCount: number;
  dueCardsCount: number;
  /** Levels without cards are left out. */
  masteryLevelCounts: Record<string, number>;
}

/**
 * Counts that decks keep of themselves, so that lists of decks show at once. They are right when they have just been
 * computed and drift until the next time: whoever needs exact ones asks the graph index.
 */
export interface CachedCounts {
  countOfActiveCardsInDeckCached(): number;
  countOfActiveCardsInDeckAndInQueue(): number;
  /** When the next card is due, if none is now. In milliseconds. */
  deckNextPracticeTimeCached(): number | undefined;
  deckMasteryLevelCounts(): Record<string, number>;
  /** Writes nothing when nothing has changed. Nothing for a Zib that the graph index has not met. */
  countOfActiveAndDueCardsRecomputeAndCache(): Promise<DeckCounts | undefined>;
  /** They keep all of the counts and answer one. */
  countOfActiveCardsRecomputeAndCache(): Promise<number | undefined>;
  countOfDueCardsInQueueRecomputeAndCache(): Promise<number | undefined>;

  /** What the decks around the Zib made of its cards when it was last worked out. */
  cachedDeckActiveStatusRecursive(): DeckActiveStatus | undefined;
  _recomputeAndCacheDeckActiveStatusRecursiveSlowInWorker(): Promise<DeckActiveStatus>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CachedCounts {}
}

const {
  ACTIVE_CARDS_IN_DECK,
  CARDS_IN_QUEUE_IN_DECK,
  DECK_ACTIVE_STATUS_CACHE,
  DECK_MASTERY_LEVEL_COUNTS,
  DECK_NEXT_PRACTICE_TIME,
} = ZibFieldKeys;

defineZibMethods<CachedCounts>(
  {
    worker: ["countOfActiveAndDueCardsRecomputeAndCache", "_recomputeAndCacheDeckActiveStatusRecursiveSlowInWorker"],
  },
  {
    countOfActiveCardsInDeckCached() {
      dependOnFields(this, ACTIVE_CARDS_IN_DECK);
      return this[ACTIVE_CARDS_IN_DECK] ?? 0;
    },
    countOfActiveCardsInDeckAndInQueue() {
      dependOnFields(this, CARDS_IN_QUEUE_IN_DECK);
      return this[CARDS_IN_QUEUE_IN_DECK] ?? 0;
    },
    deckNextPracticeTimeCached() {
      dependOnFields(this, DECK_NEXT_PRACTICE_TIME);
      return this[DECK_NEXT_PRACTICE_TIME] ?? undefined;
    },
    deckMasteryLevelCounts() {
      dependOnFields(this, DECK_MASTERY_LEVEL_COUNTS);
      return this[DECK_MASTERY_LEVEL_COUNTS] ?? {};
    },
    countOfActiveAndDueCardsRecomputeAndCache() {
      return withLock(`deckCounts:${this.owner}:${this._id}`, () => recompute(this));
    },
    async countOfActiveCardsRecomputeAndCache() {
      return (await this.countOfActiveAndDueCardsRecomputeAndCache())?.activeCardsCount;
    },
    async countOfDueCardsInQueueRecomputeAndCache() {
      return (await this.countOfActiveAndDueCardsRecomputeAndCache())?.dueCardsCount;
    },

    cachedDeckActiveStatusRecursive() {
      dependOnFields(this, DECK_ACTIVE_STATUS_CACHE);
      return (this[DECK_ACTIVE_STATUS_CACHE] as DeckActiveStatus | undefined) ?? undefined;
    },
    async _recomputeAndCacheDeckActiveStatusRecursiveSlowInWorker() {
      await this.getTinyGraphAsync();
      const status = this.getDeckActiveStatusRecursiveSlow();
      const isStored = this[DECK_ACTIVE_STATUS_CACHE] === status;
      if (!isStored) await this.update({ [DECK_ACTIVE_STATUS_CACHE]: status }, { dontAddToUndoRedo: true });
      return status;
    },
  },
);

async function recompute(deck: ZibObject): Promise<DeckCounts | undefined> {
  const graph = await deck.getTinyGraphAsync();
  const numberId = deck[X_NUMBER_ID];
  if (!numberId) return undefined;
  const { masteryLevelCounts, ...counts } = graph.computeActiveDueAndMasteryCountsForDeck(numberId);
  const levels = Object.fromEntries(Object.entries(masteryLevelCounts).filter(([, count]) => count > 0));
  const values: ChangeSet = {
    [ACTIVE_CARDS_IN_DECK]: counts.activeCardsCount,
    [CARDS_IN_QUEUE_IN_DECK]: counts.dueCardsCount,
    [DECK_NEXT_PRACTICE_TIME]: counts.dueCardsCount === 0 ? graph.deckNextPracticeTime(numberId, 0) : undefined,
    [DECK_MASTERY_LEVEL_COUNTS]: levels,
  };
  const isStored = (field: string) => dequal((deck as Record<string, any>)[field] ?? undefined, values[field]);
  const changed = Object.keys(values).filter((field) => !isStored(field));
  if (changed.length > 0) {
    const changes = Object.fromEntries(changed.map((field) => [field, values[field]]));
    await deck.update(changes, { dontAddToUndoRedo: true });
  }
  return { ...counts, masteryLevelCounts: levels };
}

/*
 * Prepares cached cards for the first few decks with due cards, in the order the caller gives, and
 * marks each card with its deck. A deck that fails is reported and the others still get their
 * turn. Cancelling makes the runs under way give up their result.
 */
import { loadQueueCards } from "#client/cards/answer_cards.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { CardCacheOptions, NativeQueueCardCacheInfo } from "../practice/needs.ts";
import { cachedCard } from "./cached_card.ts";

const MOST_DECKS = 3;
/**
 * With three decks at most, a run makes no more than nine cards.
 */
const CARDS_OF_DECK = 3;

/**
 * Grows with each cancel. A run compares it with the value it began with, so runs started later
 * are not affected.
 */
let generation = 0;

/** Runs under way answer nothing then. */
export function cancelCardsToCache(): void {
  generation++;
}

/** Runs in the heavy worker: the first cards of the first decks that have due ones. */
export async function getCardsToCache(
  knowledgeBaseId: string,
  decks: readonly { id: string; dueCards: number }[],
  options: CardCacheOptions,
): Promise<NativeQueueCardCacheInfo[] | undefined> {
  const ownGeneration = generation;
  const made: NativeQueueCardCacheInfo[] = [];
  for (const { id } of decks.filter(({ dueCards }) => dueCards > 0).slice(0, MOST_DECKS)) {
    try {
      const cards = await cardsOfDeck(knowledgeBaseId, id, options);
      made.push(...cards.map((card) => ({ ...card, deckId: id })));
    } catch (error) {
      reportErrorToSentry("Caching the cards of a deck failed", { extra: { deckId: id, error: String(error) } });
    }
    // Looked at after each deck, so a cancel takes hold once the deck at hand is done, failed or
    // not.
    if (generation !== ownGeneration) return undefined;
  }
  return made;
}

async function cardsOfDeck(knowledgeBaseId: string, deckId: string, options: CardCacheOptions) {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const [deck] = await graph.zibIdToNumberIdMapper.getPresentNumberIdsAsync([deckId]);
  if (deck === undefined) return [];
  const ids = await graph.getQueueCardsInDeckLimitForNativeQueueSkipsUncachableCards(deck, CARDS_OF_DECK);
  const items = await loadQueueCards(
    ids.filter((id) => id !== undefined),
    knowledgeBaseId,
  );
  // Cards that can't be cached drop out and are not replaced, but a single one that throws fails
  // the whole deck.
  const cards = await Promise.all(items.map((item) => cachedCard(item, options)));
  return cards.filter((card) => card !== undefined);
}

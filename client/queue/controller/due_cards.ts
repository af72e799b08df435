/*
 * Loads the next cards of a practice scope and gives each one the ids that relate it to other
 * notes. A scope with a list or a deck is fetched without a batch limit and then filtered; one
 * with neither takes a batch of today's cards and works out how many are left. Both ways end in
 * withClusters, which turns the loaded cards into queue items.
 */
import { countTodaysCards, loadQueueCards, loadTodaysCards, type QueueCardData } from "#client/cards/practice.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Env } from "#libs/shared/env.ts";
import type { CardItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import type { LoadResult } from "./queue_ports.ts";

/** What is practised. Without a deck or a list of cards, everything that is due. */
export interface PracticeScope {
  knowledgeBaseId: string;
  /** Any note with what belongs to it. */
  subQueueId?: string;
  cardIds?: readonly string[];
  /** Also what is not due. */
  subQueueAllMode?: boolean;
  /** In the order of the notes. */
  showInOrder?: boolean;
  /** Answers change nothing. */
  noSRS?: boolean;
}

const BATCH_SIZE = Env.mobile.mode.isPhone || Env.mobile.mode.isTablet ? 100 : 250;

export async function loadCardsOfScope(scope: PracticeScope, ignoredCardIds: readonly string[]): Promise<LoadResult> {
  const { cardIds, knowledgeBaseId, subQueueId } = scope;
  // An empty cardIds still counts as a list, so it does not fall through to everything that is
  // due. When both are set, cardIds wins over the deck.
  if (!subQueueId && !cardIds) return loadGlobalQueue(knowledgeBaseId, ignoredCardIds);
  const chosen = cardIds ? await loadQueueCards(cardIds, knowledgeBaseId) : await cardsOfDeck(scope, subQueueId!);
  const ignored = new Set(ignoredCardIds);
  // Being due is checked here only for a list, as cardsOfDeck has already asked its deck for due
  // cards.
  const isWanted = ({ card, cardId }: QueueCardData) =>
    !ignored.has(cardId) && (!cardIds || scope.subQueueAllMode || card.isDue());
  return { cards: await withClusters(chosen.filter(isWanted)), extraExternalCardsToFetch: 0 };
}

async function loadGlobalQueue(knowledgeBaseId: string, ignoredCardIds: readonly string[]): Promise<LoadResult> {
  const cards = await loadTodaysCards(knowledgeBaseId, { limit: BATCH_SIZE, ignoredCardIds });
  // A batch that is not full means nothing is left, which spares the count.
  const isAll = cards.length < BATCH_SIZE;
  // With 250 loaded and 400 counted, 150 are still to fetch; with 240 counted, the result is 1.
  const numDue = isAll ? 0 : await countTodaysCards(knowledgeBaseId);
  // At least one more look, as answers change the count meanwhile.
  const extraExternalCardsToFetch = isAll ? 0 : Math.max(1, numDue - cards.length);
  return { cards: await withClusters(cards), extraExternalCardsToFetch };
}

async function cardsOfDeck(scope: PracticeScope, subQueueId: string): Promise<QueueCardData[]> {
  const deck = await getZibCollection(scope.knowledgeBaseId).findOneAsync(subQueueId);
  // A deck that is not found gives no cards instead of an error.
  if (!deck) return [];
  const onlyDueCards = !scope.subQueueAllMode;
  if (scope.showInOrder) return deck.allCramItemsInOrder({ filterByIsDue: onlyDueCards });
  return deck.allCramItems({ onlyDueCards, includePaused: true });
}

async function withClusters(cards: readonly QueueCardData[]): Promise<CardItem[]> {
  // Read once, so that all cards of one load are grouped by the same settings.
  const isOn = {
    references: queueSettings.clusterReferences.getNonReactive(),
    tags: queueSettings.clusterTypeParents.getNonReactive(),
    documents: queueSettings.clusterDocuments.getNonReactive(),
    dependencies: queueSettings.injectDependenciesFirstInQueue.getNonReactive(),
  };
  return Promise.all(
    cards.map(async (card) => {
      const { q } = card;
      const numberId = q[X_NUMBER_ID];
      const documents = isOn.documents && numberId ? await placesOf(q, numberId) : [];
      const named = q.zibsBeingReferencedIds();
      const tags = isOn.tags ? q.typeParentIds() : [];
      // Sources can overlap: references a and b with tag b give a and b once each.
      const clusterIds = [...new Set([...(isOn.references ? named : []), ...tags, ...documents])];
      return { ...card, clusterIds, ...(isOn.dependencies && { dependencyIds: named }) };
    }),
  );
}

/** The documents and portals that show the note. */
async function placesOf(zib: QueueCardData["q"], numberId: number): Promise<string[]> {
  return (await zib.getTinyGraphAsync()).allPortalsAndDocumentsVisibleInIds(numberId);
}

/*
 * Collects the cards of a deck for practice, as plain cards or together with their notes. The
 * graph index supplies the ids, and what it cannot decide is filtered here by the card types that
 * each note has now. allCramItems is the base: the ordered list takes from it what the document's
 * own order did not reach, and the question about the coming hour compares two of its answers.
 */
import type { DeckCardsOptions } from "#client/model/decks/deck_cards.ts";
import { defineZibMethods } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { cardTypesInZib } from "../card_set/card_types.ts";
import { loadQueueCards, mapCardInterfaceToQueueCardData, type QueueCardData } from "../card_set/queue_card_data.ts";
import { getQueueCutoffSeconds } from "../learning_days.ts";

/** The cards of a deck, ready to be practised. Any Zib can be asked as a deck. */
export interface DeckPractice {
  allCardsInDeck(options?: DeckCardsOptions & { includeDisabled?: boolean }): Promise<Card[]>;
  /** Those due, unless `onlyDueCards` is false. */
  allCramItems(options?: DeckCardsOptions & { includePaused?: boolean }): Promise<QueueCardData[]>;
  /** In the order of the document; what only belongs to the deck in other ways follows. */
  allCramItemsInOrder(options?: {
    filterByIsDue?: boolean;
    includePaused?: boolean;
    dontIncludeReferences?: boolean;
    includeNeedToLearnCards?: boolean;
  }): Promise<QueueCardData[]>;
  cardsThatWillBecomeDueInAnHour(): Promise<QueueCardData[]>;
}

declare module "#client/model/zib/zib_object.ts" {
  interface ZibObject extends DeckPractice {}
}

defineZibMethods<DeckPractice>(
  {},
  {
    async allCardsInDeck(options) {
      return Cards(this.owner).findManyAsync(await this.allCardIdsInDeck(options));
    },
    async allCramItems(options = {}) {
      const { includeNeedToLearnCards, includePaused, onlyDueCards = true } = options;
      // The graph index takes paused cards for disabled ones, which are never due.
      const asked = includePaused ? { onlyDueCards: false, includeDisabled: true } : { onlyDueCards };
      // What was worked out above stands last, so it wins over the caller's own onlyDueCards.
      const items = await loadQueueCards(await this.allCardIdsInDeck({ ...options, ...asked }), this.owner);
      // With paused cards the index was asked for everything, so whether a card is due is decided
      // here. The cutoff is in seconds and nextTime in milliseconds, hence the factor. Otherwise
      // the index has already chosen the due ones.
      return items.filter(
        ({ card, cardType, q }) =>
          cardTypesInZib(q, { ignorePausing: includePaused }).includes(cardType) &&
          (includeNeedToLearnCards || !card.notYetLearned) &&
          (!includePaused || !onlyDueCards || card.nextTime <= getQueueCutoffSeconds() * 1000),
      );
    },
    async allCramItemsInOrder(options = {}) {
      const { filterByIsDue = false, dontIncludeReferences, includeNeedToLearnCards, includePaused } = options;
      const ordered: QueueCardData[] = [];
      const zibs = await this.allZibInFolderQueue({ dontIncludeReferences });
      // In one request: one for each note would take seconds in a long document.
      const graph = await this.getTinyGraphAsync();
      // A note without a number id is unknown to the graph and adds no cards.
      const numberIds = zibs.flatMap(({ [X_NUMBER_ID]: id }) => (id ? graph.cardNumberIdsInZib(id) : []));
      const cardsOf = new Map<string, Card[]>();
      for (const card of await Cards(this.owner).findManyFromNumberIdsAsync(numberIds)) {
        cardsOf.set(card.zibId, [...(cardsOf.get(card.zibId) ?? []), card]);
      }
      for (const zib of zibs) {
        const cards = cardsOf.get(zib._id);
        if (!cards) continue;
        // The list serves twice: it says which cards take part, and its order is the order of the
        // cards within a note.
        const types = cardTypesInZib(zib, { ignorePausing: includePaused });
        const takesPart = (card: Card) =>
          types.includes(card.cardType) &&
          (!filterByIsDue || card.isDue()) &&
          (includeNeedToLearnCards || !card.notYetLearned);
        const inOrder = cards.filter(takesPart).sort((a, b) => types.indexOf(a.cardType) - types.indexOf(b.cardType));
        ordered.push(...inOrder.map((card) => mapCardInterfaceToQueueCardData(card, zib)));
      }
      // Whatever is added below is not in the document's own order, so a caller without references
      // gets the ordered part alone.
      if (dontIncludeReferences) return ordered;
      const known = new Set(ordered.map(({ cardId }) => cardId));
      const others = await this.allCramItems({ onlyDueCards: filterByIsDue, includeNeedToLearnCards, includePaused });
      // A card that was found in the document is not repeated, so it keeps its place there.
      return [...ordered, ...others.filter(({ cardId }) => !known.has(cardId))];
    },
    async cardsThatWillBecomeDueInAnHour() {
      // The index takes the cutoff in milliseconds and the present in seconds. Both are moved
      // together, as if the question were asked at that time.
      const dueAt = (time: number) => this.allCramItems({ queueCutoffDate: time, nowSeconds: time / 1000 });
      const now = currentTimeMs();
      const dueNow = new Set((await dueAt(now)).map(({ cardId }) => cardId));
      // Cards that are due already would be due in an hour as well. With a due now and a, b due
      // then, only b is returned.
      return (await dueAt(now + ONE_HOUR_MS)).filter(({ cardId }) => !dueNow.has(cardId));
    },
  },
);

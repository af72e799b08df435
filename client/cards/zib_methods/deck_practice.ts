import type { DeckCardsOptions } from "#client/model/decks/deck_cards.ts";
import { defineZibMethods } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { cardTypesInZib } from "../card_set/card_types.ts";
import { allCardsOf } from "../card_set/ensure_cards.ts";
import { loadQueueCards, mapCardInterfaceToQueueCardData, type QueueCardData } from "../card_set/queue_card_data.ts";

/** The cards of a deck, ready to be practised. Any Zib can be asked as a deck. */
export interface DeckPractice {
  allCardsInDeck(options?: DeckCardsOptions & { includeDisabled?: boolean }): Promise<Card[]>;
  /** Those due, unless `onlyDueCards` is false. */
  allCramItems(options?: DeckCardsOptions & { includePaused?: boolean }): Promise<QueueCardData[]>;
  /** In the order of the document; what only belongs to the deck in other ways follows. */
  allCramItemsInOrder(options?: {
    filterByIsDue?: boolean;
    dontIncludeReferences?: boolean;
    includeNeedToLearnCards?: boolean;
  }): Promise<QueueCardData[]>;
  cardsThatWillBecomeDueInAnHour(): Promise<QueueCardData[]>;
}

declare module "#client/model/zib/zib_object.ts" {
  interface ZibObject extends DeckPractice {}
}

const HOUR_MS = 3_600_000;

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
      const items = await loadQueueCards(await this.allCardIdsInDeck({ ...options, ...asked }), this.owner);
      return items.filter(
        ({ card, cardType, q }) =>
          cardTypesInZib(q, { ignorePausing: includePaused }).includes(cardType) &&
          (includeNeedToLearnCards || !card.notYetLearned) &&
          (!includePaused || !onlyDueCards || card.nextTime <= currentTimeMs()),
      );
    },
    async allCramItemsInOrder({ filterByIsDue = false, dontIncludeReferences, includeNeedToLearnCards } = {}) {
      const ordered: QueueCardData[] = [];
      for (const zib of await this.allZibInFolderQueue({ dontIncludeReferences })) {
        const types = zib.cardTypesInZibForActiveNextTime();
        const cards = types.length > 0 ? await allCardsOf(zib) : [];
        const takesPart = (card: Card) =>
          types.includes(card.cardType) &&
          (!filterByIsDue || card.isDue()) &&
          (includeNeedToLearnCards || !card.notYetLearned);
        const inOrder = cards.filter(takesPart).sort((a, b) => types.indexOf(a.cardType) - types.indexOf(b.cardType));
        ordered.push(...inOrder.map((card) => mapCardInterfaceToQueueCardData(card, zib)));
      }
      if (dontIncludeReferences) return ordered;
      const known = new Set(ordered.map(({ cardId }) => cardId));
      const others = await this.allCramItems({ onlyDueCards: filterByIsDue, includeNeedToLearnCards });
      return [...ordered, ...others.filter(({ cardId }) => !known.has(cardId))];
    },
    async cardsThatWillBecomeDueInAnHour() {
      const dueAt = (time: number) => this.allCramItems({ queueCutoffDate: time, nowSeconds: time / 1000 });
      const now = currentTimeMs();
      const dueNow = new Set((await dueAt(now)).map(({ cardId }) => cardId));
      return (await dueAt(now + HOUR_MS)).filter(({ cardId }) => !dueNow.has(cardId));
    },
  },
);

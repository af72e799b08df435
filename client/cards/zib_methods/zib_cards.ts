/*
 * Gives each note the methods for its own cards: finding them, making them, starting them anew and
 * learning what schedules them. Most methods hand the note to a function of the card set or the
 * schedulers. Cards come from three sources: allCardsOf, which is waited for, the collection in
 * memory for reactive callers, and the graph for bare ids.
 */
import { defineZibMethods, type ZibObject } from "#client/model/zib/zib_object.ts";
import { CardFieldKeys, type CardType } from "#client/records/card_fields.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { Cards } from "../card/card_collection.ts";
import { resetRepetitionHistory } from "../card/card_history.ts";
import type { Card } from "../card/card_object.ts";
import {
  canGenerateCards,
  cardTypesInZib,
  cardTypesInZibForActiveNextTime,
  cardTypesInZibThatShouldExist,
} from "../card_set/card_types.ts";
import { allCardsOf, ensureCardsExistForZib } from "../card_set/ensure_cards.ts";
import { examOfCards } from "../decks/exam_decks.ts";
import {
  nextSpacingDateArgsFor,
  type SchedulingContext,
  schedulerOf,
  schedulerSourceOf,
  schedulingContextOf,
} from "../schedulers/scheduling_context.ts";
import type { ExamOfCard, NextSpacingDateArgs } from "../scheduling/schedule_request.ts";

/** A note's own cards, and what schedules them. */
export interface ZibCards {
  /** Those of the types that are switched on; with `includeDisabled` every card there is. */
  getCards(options?: { ignorePausing?: boolean; includeDisabled?: boolean }): Promise<Card[]>;
  /** From memory, and reactive. */
  getCardsLazy(): Card[];
  /**
   * Searches memory alone, so undefined can also mean that the card is not loaded. The async one
   * below waits for the cards of the note.
   */
  getCardByCardType(type: CardType): Card | undefined;
  getCardByCardTypeAsync(type: CardType): Promise<Card | undefined>;
  ensureCardsExistForZib(): Promise<void>;
  /** All cards of the note begin anew. Their histories stay. */
  resetRepetitionHistory(): Promise<void>;

  canGenerateCards(): boolean;
  cardTypesInZibForActiveNextTime(): CardType[];
  cardTypesInZibThatShouldExist(): CardType[];
  /**
   * Returns card types, not ids of cards, whatever the name says.
   */
  getAllCardIdsIgnorePauseAndEditLater(): CardType[];

  getCardIdsForAllLinkedCardObjects(): Promise<string[]>;
  getActiveCardsIds(): Promise<string[]>;
  getActiveCardsIdsThatRequireInternet(): Promise<string[]>;

  getSpacedRepetitionScheduler(): Promise<SchedulerConfig>;
  getSpacedRepetitionSchedulerSourceZib(): Promise<ZibObject | undefined>;
  getNextSpacingDateArgs(decks?: readonly ZibObject[]): Promise<NextSpacingDateArgs>;
  getNextSpacingDateInteractionInfoScheduler(): Promise<SchedulingContext>;
  /** For a deck with an exam. */
  getExamNextSpacingDateArgsForDeck(): ExamOfCard | undefined;
}

declare module "#client/model/zib/zib_object.ts" {
  interface ZibObject extends ZibCards {}
}

defineZibMethods<ZibCards>(
  {},
  {
    async getCards(options = {}) {
      const cards = await allCardsOf(this);
      // Returns before the types are looked at, so ignorePausing makes no difference here.
      if (options.includeDisabled) return cards;
      // A card outlives its type: when a direction is switched off, the card may still be stored
      // and is left out by this list.
      const types = cardTypesInZib(this, options);
      return cards.filter((card) => types.includes(card.cardType));
    },
    getCardsLazy() {
      return Cards(this.owner)
        .find({ [CardFieldKeys.ZIB_ID]: this._id }, { useIndex: CardFieldKeys.ZIB_ID })
        .fetch();
    },
    getCardByCardType(type) {
      return this.getCardsLazy().find((card) => card.cardType === type);
    },
    async getCardByCardTypeAsync(type) {
      return (await allCardsOf(this)).find((card) => card.cardType === type);
    },
    ensureCardsExistForZib() {
      // Inside the method this name means the imported function, so it does not call itself. The
      // same holds for the other methods that share a name with an import.
      return ensureCardsExistForZib(this);
    },
    async resetRepetitionHistory() {
      // The resets run side by side, and the promise is fulfilled once all of them are. If one
      // fails, it rejects while others may have been written.
      await Promise.all((await allCardsOf(this)).map(resetRepetitionHistory));
    },

    canGenerateCards() {
      return canGenerateCards(this);
    },
    cardTypesInZibForActiveNextTime() {
      return cardTypesInZibForActiveNextTime(this);
    },
    cardTypesInZibThatShouldExist() {
      return cardTypesInZibThatShouldExist(this);
    },
    getAllCardIdsIgnorePauseAndEditLater() {
      return cardTypesInZib(this, { ignorePausing: true, ignoreEditLater: true });
    },

    async getCardIdsForAllLinkedCardObjects() {
      // Asks for every card that the graph links to the note, where the next two ask for active
      // ones.
      return idsFromGraph(this, (graph, id) => graph.getCardsInZib(id));
    },
    async getActiveCardsIds() {
      return idsFromGraph(this, (graph, id) => graph.getActiveCardsInZib(id));
    },
    async getActiveCardsIdsThatRequireInternet() {
      return idsFromGraph(this, (graph, id) => graph.getActiveCardsIdsThatRequireInternet(id));
    },

    getSpacedRepetitionScheduler() {
      return schedulerOf(this);
    },
    getSpacedRepetitionSchedulerSourceZib() {
      return schedulerSourceOf(this);
    },
    async getNextSpacingDateArgs(decks) {
      // An empty list counts as an answer and is passed on. Only without a list are the decks of
      // the note looked up, which a caller who has them already can spare.
      return nextSpacingDateArgsFor(decks ?? (await this.getDecksInSlowAsync()));
    },
    getNextSpacingDateInteractionInfoScheduler() {
      return schedulingContextOf(this);
    },
    getExamNextSpacingDateArgsForDeck() {
      return examOfCards(this);
    },
  },
);

type Graph = ReturnType<ZibObject["getTinyGraph"]>;

/**
 * Turns the note into the number by which the graph knows it. The caller says which question to
 * ask with it.
 */
async function idsFromGraph(zib: ZibObject, ask: (graph: Graph, id: number) => Promise<string[]>): Promise<string[]> {
  const graph = await zib.getTinyGraphAsync();
  const numberId = zib[X_NUMBER_ID];
  // Without a number id the graph cannot know the note, so there are no ids rather than an error.
  return numberId ? ask(graph, numberId) : [];
}

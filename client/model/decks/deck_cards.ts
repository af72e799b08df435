import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { practiceTimes } from "#client/storage/tinygraph/needs.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface DeckCardsOptions {
  onlyDueCards?: boolean;
  /** Also cards that are still to be learnt. */
  includeNeedToLearnCards?: boolean;
  /** What is due until then, in milliseconds. Without it, until the end of the learning day. */
  queueCutoffDate?: number;
  /** The time, in seconds, at which cards are judged. Without it, now and what may be practised early. */
  nowSeconds?: number;
}

/**
 * The cards that a deck holds, from the graph index. Any Zib can be asked as a deck. Counts over large decks run in the
 * heavy worker. A Zib that the graph index has not met has no cards.
 */
export interface DeckCards {
  allCardIdsInDeck(options?: DeckCardsOptions & { includeDisabled?: boolean }): Promise<string[]>;
  /** Those due, unless `onlyDueCards` is false. */
  allCramItemsCount(options?: DeckCardsOptions & { ignoreNewCards?: boolean }): Promise<number>;
  cardsThatWillBecomeDueInAnHourCount(): Promise<number>;
  notYetLearnedCardIdsInDeck(): Promise<string[]>;
  notYetLearnedCardCountInDeck(): Promise<number>;
  /** Between two times in milliseconds. */
  countCardsScheduledInDeckBetween(from: number, to: number): Promise<number>;
  countOfActiveCardsInDeckFromTinyGraphIncludePausedCards(): Promise<number>;
  countEditLaterItemsInDeck(): Promise<number>;
  /** In milliseconds. */
  deckNextPracticeTime(): Promise<number | undefined>;
  practicedTodayCounts(): Promise<{ practiced: number; total: number } | null>;
  /** What the Zib refers to and where cards are due, the deepest first. */
  getOrderedDueCardDependenciesAsync(): Promise<ZibObject[]>;

  getDecksInSlowAsync(): Promise<ZibObject[]>;
  /** Those with an exam date. */
  getExamDecksInSlowAsync(): Promise<ZibObject[]>;
  /** Of the Zib itself and the decks around it. */
  earliestExamDateDeckInSlowAsync(): Promise<{ examDeck?: ZibObject; examDate?: Date }>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DeckCards {}
}

defineZibMethods<DeckCards>(
  {
    worker: [
      "allCramItemsCount",
      "countOfActiveCardsInDeckFromTinyGraphIncludePausedCards",
      "countEditLaterItemsInDeck",
      "deckNextPracticeTime",
    ],
  },
  {
    async allCardIdsInDeck(options = {}) {
      const { onlyDueCards = false, includeNeedToLearnCards = false, includeDisabled } = options;
      const { cutoff, now } = timesOf(this.owner, options);
      const ids = await ask(this, [], (graph, id) =>
        graph.getCardsInDeck(id, onlyDueCards, includeNeedToLearnCards, cutoff, now, { includeDisabled }),
      );
      return [...new Set(ids.filter((id) => id !== undefined))];
    },
    allCramItemsCount(options = {}) {
      const { onlyDueCards = true, includeNeedToLearnCards = false, ignoreNewCards } = options;
      const { cutoff, now } = timesOf(this.owner, options);
      return ask(this, 0, (graph, id) =>
        graph.getCardsInDeckCount(id, onlyDueCards, includeNeedToLearnCards, cutoff, now, ignoreNewCards),
      );
    },
    async cardsThatWillBecomeDueInAnHourCount() {
      const dueAt = (time: number) => this.allCramItemsCount({ queueCutoffDate: time, nowSeconds: time / 1000 });
      const now = currentTimeMs();
      return (await dueAt(now + ONE_HOUR_MS)) - (await dueAt(now));
    },
    notYetLearnedCardIdsInDeck() {
      return ask(this, [], (graph, id) => graph.getNotYetLearnedCardIdsInDeck(id));
    },
    notYetLearnedCardCountInDeck() {
      return ask(this, 0, (graph, id) => graph.getNotYetLearnedCardCountInDeck(id));
    },
    countCardsScheduledInDeckBetween(from, to) {
      return ask(this, 0, (graph, id) => graph.countCardsScheduledInDeckBetween(id, from, to));
    },
    countOfActiveCardsInDeckFromTinyGraphIncludePausedCards() {
      return ask(this, 0, (graph, id) => graph.countCardsInDeckIncludePausedCards(id));
    },
    countEditLaterItemsInDeck() {
      return ask(this, 0, (graph, id) => graph.countEditLaterInDeck(id));
    },
    deckNextPracticeTime() {
      return ask(this, undefined, (graph, id) => graph.deckNextPracticeTime(id, 0));
    },
    practicedTodayCounts() {
      // The worker does not have the notes of an article.
      const options = { allowMainThread: true, isForWholeDay: true };
      return ask(this, null, (graph, id) => graph.todaysPracticeCountsForDeck(id, options));
    },
    async getOrderedDueCardDependenciesAsync() {
      const ids = await ask(this, [], (graph, id) => graph.getOrderedDueCardDependenciesAsync(id));
      return getZibCollection(this.owner).findManyAsync(ids);
    },

    async getDecksInSlowAsync() {
      const ids = await ask(this, [], (graph, id) => graph.getDecksInAsync(id));
      return getZibCollection(this.owner).findManyAsync(ids);
    },
    async getExamDecksInSlowAsync() {
      return (await this.getDecksInSlowAsync()).filter((deck) => deck.getExamDate());
    },
    async earliestExamDateDeckInSlowAsync() {
      const exams = [this, ...(await this.getDecksInSlowAsync())].flatMap((examDeck) => {
        const examDate = examDeck.getExamDate();
        return examDate ? { examDeck, examDate } : [];
      });
      return exams.sort((a, b) => a.examDate.getTime() - b.examDate.getTime())[0] ?? {};
    },
  },
);

/** One count over several decks: a card in two of them counts once. */
export async function allCramItemsCountForSources(
  deckIds: readonly string[],
  knowledgeBaseId: string,
  options: DeckCardsOptions & { ignoreNewCards?: boolean } = {},
): Promise<number> {
  const { onlyDueCards = true, includeNeedToLearnCards = false, ignoreNewCards } = options;
  const { cutoff, now } = timesOf(knowledgeBaseId, options);
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  return graph.getCardsInDecksCount(deckIds, onlyDueCards, includeNeedToLearnCards, cutoff, now, ignoreNewCards);
}

function timesOf(knowledgeBaseId: string, { queueCutoffDate, nowSeconds }: DeckCardsOptions) {
  return {
    cutoff: queueCutoffDate ?? practiceTimes().endOfDay(knowledgeBaseId),
    now: nowSeconds ?? practiceTimes().queueCutoffSeconds(),
  };
}

async function ask<T>(
  zib: ZibObject,
  unknown: T,
  question: (graph: TinyGraph, id: number) => T | Promise<T>,
): Promise<T> {
  const graph = await zib.getTinyGraphAsync();
  const numberId = zib[X_NUMBER_ID];
  return numberId ? question(graph, numberId) : unknown;
}

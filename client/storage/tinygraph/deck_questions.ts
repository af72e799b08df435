/*
 * Answers questions about the cards of decks from the graph in memory: how many are due, practised
 * or new, which ones they are, and when they were last answered. A question typically turns a
 * deck's number id into a scope with `scopeOf`, runs a test over the cards in that scope, and maps
 * card numbers to string ids last, since that step is asynchronous. Scopes and statuses come from
 * one shared `KeptDecks`, which `keptDecks` replaces once it is stale or the graph is another one.
 * Counts that are asked for often are also kept in `cardAnswers`, whose version rests on that same
 * object. Times are turned into whole seconds before they are compared with a card's.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { surroundings } from "../locks/needs.ts";
import { waitUntilDoneRunningWindowReceivers } from "../locks/window_receivers.ts";
import { storageRole } from "../needs.ts";
import { CardFlag, DeckActiveStatus } from "./graph_codes.ts";
import { practiceTimes } from "./needs.ts";
import { NoteQuestions } from "./note_questions.ts";
import {
  cardsStamp,
  cardsWhere,
  countCards,
  countDeck,
  type DeckForecast,
  type DueTimes,
  deckForecast,
  forEachCard,
  isDue,
  isNew,
  isToBeLearned,
  type MasteryCounts,
  nextPracticeTime,
  wasPractisedOn,
} from "./queries/cards.ts";
import { type DeckPathStep, pathToDeck } from "./queries/deck_path.ts";
import type { DeckScope, DeckScopes } from "./queries/deck_scope.ts";
import type { DeckStatuses } from "./queries/deck_statuses.ts";
import { KeptDecks } from "./queries/kept_decks.ts";
import { hasPowerup } from "./queries/kind_tests.ts";
import { learningContentSources, learningProjectDocuments, lessonCardDocuments } from "./queries/learning_project.ts";
import { descendantsInOrder } from "./queries/tree.ts";
import { minuteOf, QueryCache } from "./query_cache.ts";

/** Callers give times in milliseconds, the graph keeps seconds. */
export type Time = number | Date;
/**
 * Rounds down, so 1,999 ms becomes 1. `Number` turns a `Date` into its milliseconds, so both forms
 * of `Time` take the same way.
 */
export const toSeconds = (time: Time) => Math.floor(Number(time) / 1000);

interface LearningProject {
  documents: { documentZibId: string; pathZibIds: string[]; cards: { cardId: string; isLearned: boolean }[] }[];
}

/** The questions about decks. A deck is named by its Zib's number id, whatever its status: any Zib can be practised as a deck. */
export class DeckQuestions extends NoteQuestions {
  /** Starts building the graph anew. Set by whoever keeps the graphs. */
  requestRebuild: (reason: string) => void = (reason) => console.error(reason);

  private decks?: KeptDecks;
  /**
   * Goes up with each new `KeptDecks`. Without it, answers in `cardAnswers` would outlive a change
   * in what decks hold that left `cardVersion` alone.
   */
  private decksVersion = 0;
  /**
   * `keptDecks()` has to run before the sum is read: it may replace the decks and raise
   * `decksVersion`, and the answer must be judged by the raised number.
   */
  private readonly cardAnswers = new QueryCache(() => {
    this.keptDecks();
    return this.decksVersion + this.graph.cardVersion;
  });

  /** With the cards of documents that lessons made for the deck, if their numbers are given. */
  computeActiveDueAndMasteryCountsForDeck(deck: number, extraDocuments: readonly number[] = []) {
    const times = { cutoff: this.endOfDay(), now: practiceTimes().queueCutoffSeconds() };
    // Whatever the answer depends on has to be in the key. `now` goes in through `minuteOf`, so
    // calls that share its result share one answer, worked out with the exact `now` of the first.
    // The extra documents count in their given order: 3,5 and 5,3 are two entries.
    const key = `deckCounts-${deck}-${times.cutoff}-${minuteOf(times.now)}-${extraDocuments.join()}`;
    return this.cacheValueUntilModifyZibOrCards(key, () => {
      const { active, due, mastery } = countDeck(this.graph, this.scopeWith(deck, extraDocuments), times);
      return { activeCardsCount: active, dueCardsCount: due, masteryLevelCounts: mastery };
    });
  }

  computeMasteryLevelForDeck(deck: number, extraDocuments: readonly number[] = []): MasteryCounts {
    // Goes through the kept answer, so asking for both the counts and the mastery of a deck walks
    // its cards once.
    return this.computeActiveDueAndMasteryCountsForDeck(deck, extraDocuments).masteryLevelCounts;
  }

  /** With what is due by now, or until the end of the day. */
  todaysPracticeCountsForDeck(deck: number, options: { allowMainThread?: boolean; isForWholeDay?: boolean } = {}) {
    // Where the role does not own the local store, the caller has to allow the main thread
    // explicitly, or this throws before anything is counted.
    if (!storageRole().ownsLocalStore && !options.allowMainThread)
      throw new Error("todaysPracticeCountsForDeck only in worker");
    const endOfDay = this.endOfDay();
    // The whole day only moves the cutoff to the end of the day; `now` stays that of `dueNow`.
    const times = options.isForWholeDay ? { ...this.dueNow(), cutoff: endOfDay } : this.dueNow();
    const key = `todaysPracticeCountsForDeck-${deck}-${options.isForWholeDay ? endOfDay : ""}-${minuteOf(times.now)}`;
    return this.cacheValueUntilModifyZibOrCards(key, () => {
      const scope = this.scopeOf(deck);
      const practiced = countCards(this.graph, scope, (card) => wasPractisedOn(this.graph, card, endOfDay));
      // One test with "or", not a sum of two counts: a card that was practised and is due again
      // counts once. With 3 practised, one of them due again, and 4 others due, `practiced` is 3
      // and `total` is 7.
      const total = countCards(
        this.graph,
        scope,
        (card) => wasPractisedOn(this.graph, card, endOfDay) || isDue(this.graph, card, times),
      );
      return { practiced, total };
    });
  }

  /** A card in several exams counts for the earliest: without those that are in an earlier one. */
  todaysCountsOfExam(exam: number, earlierExams: readonly number[]): { due: number; practiced: number } {
    const endOfDay = this.endOfDay();
    const times = { cutoff: endOfDay, now: practiceTimes().queueCutoffSeconds() };
    // Worked out once, ahead of the walk over the cards, because `isOwn` asks these scopes again
    // for card after card.
    const earlier = earlierExams.map((each) => this.scopeOf(each));
    // Scopes hold Zibs, so a card is looked up by the Zib it belongs to. With no earlier exams
    // each card is the exam's own.
    const isOwn = (card: number) => !earlier.some((scope) => scope.has(this.graph.cards.zib[card]!));
    // `test` comes first, so that the earlier scopes are searched only for cards that would count.
    const count = (test: (card: number) => boolean) =>
      countCards(this.graph, this.scopeOf(exam), (card) => test(card) && isOwn(card));
    return {
      due: count((card) => isDue(this.graph, card, times)),
      practiced: count((card) => wasPractisedOn(this.graph, card, endOfDay)),
    };
  }

  async getCardsInDeck(
    deck: number,
    onlyDueCards: boolean,
    includeNeedToLearnCards: boolean,
    cutoff: Time,
    nowSeconds: number,
    options: { includeDisabled?: boolean } = {},
  ): Promise<(string | undefined)[]> {
    const times = { cutoff: toSeconds(cutoff), now: nowSeconds };
    const takesPart = this.cardTest(onlyDueCards, includeNeedToLearnCards, times, options.includeDisabled);
    const cards = cardsWhere(this.graph, this.scopeOf(deck), takesPart);
    // Entries stay in step with the cards and may be undefined. Unlike `cardIds`, this neither
    // waits nor throws when an id is not found.
    return this.cardIdToNumberIdMapper.getPresentStringIdsAsync(cards, "getCardsInDeck");
  }

  getCardsInDeckCount(
    deck: number,
    onlyDueCards: boolean,
    includeNeedToLearnCards: boolean,
    cutoff: Time = practiceTimes().endOfDay(this.knowledgeBaseId),
    nowSeconds = practiceTimes().queueCutoffSeconds(),
    ignoreNewCards = false,
  ): number {
    const times = { cutoff: toSeconds(cutoff), now: nowSeconds };
    const takesPart = this.cardTest(onlyDueCards, includeNeedToLearnCards, times);
    // New cards are taken out after `takesPart` has accepted them, so `ignoreNewCards` can only
    // lower the count.
    return countCards(
      this.graph,
      this.scopeOf(deck),
      (card) => takesPart(card) && !(ignoreNewCards && isNew(this.graph, card)),
    );
  }

  /** One count over several decks: a card in two of them counts once. */
  async getCardsInDecksCount(
    deckIds: readonly string[],
    onlyDueCards: boolean,
    includeNeedToLearnCards: boolean,
    cutoff: Time = practiceTimes().endOfDay(this.knowledgeBaseId),
    nowSeconds = practiceTimes().queueCutoffSeconds(),
    ignoreNewCards = false,
  ): Promise<number> {
    const decks = await this.zibIdToNumberIdMapper.getPresentNumberIdsAsync(deckIds);
    const times = { cutoff: toSeconds(cutoff), now: nowSeconds };
    // One test with one pair of times serves all the decks, so a card is judged alike in each.
    const takesPart = this.cardTest(onlyDueCards, includeNeedToLearnCards, times);
    // Holds card numbers, not counts: decks with cards 1, 2 and 2, 3 give 3, not 4.
    const cards = new Set<number>();
    // The scopes are asked for after the await, and nothing in the loop waits, so they all
    // describe the same state of the graph.
    for (const deck of decks) {
      // A deck id without a number id adds nothing; the others are still counted.
      if (deck === undefined) continue;
      for (const card of cardsWhere(this.graph, this.scopeOf(deck), takesPart))
        if (!ignoreNewCards || !isNew(this.graph, card)) cards.add(card);
    }
    return cards.size;
  }

  countCardsInDeckInQueue(deck: number, options: { includeNeedToLearnCards: boolean }): number {
    // Leaves the times to the defaults, so cards that fall due later today are in the count.
    return this.getCardsInDeckCount(deck, true, options.includeNeedToLearnCards);
  }

  /** A card is paused when its Zib still makes it and only the decks around it keep it from being practised. */
  countCardsInDeckIncludePausedCards(deck: number): number {
    const { cards } = this.graph;
    // Fetched once for the whole walk; each call of `deckStatuses` would check again whether the
    // kept decks are current.
    const statuses = this.deckStatuses();
    return countCards(this.graph, this.scopeOf(deck), (card) => {
      if (cards.isActive(card)) return true;
      return cards.has(card, CardFlag.WANTED) && statuses.ofCard(card) === DeckActiveStatus.OnlyInPaused;
    });
  }

  countCardsScheduledInDeckBetween(deck: number, from: Time, to: Time): number {
    const { cards } = this.graph;
    const [start, end] = [toSeconds(from), toSeconds(to)];
    // Both ends belong to the range, in whole seconds. Two ranges that share an end would both
    // count a card at that second.
    return countCards(
      this.graph,
      this.scopeOf(deck),
      (card) => cards.isActive(card) && cards.nextTime[card]! >= start && cards.nextTime[card]! <= end,
    );
  }

  countEditLaterInDeck(deck: number): number {
    let count = 0;
    this.scopeOf(deck).forEachZib((zib) => {
      // Counts Zibs, not cards. One that is only named by others may be in the scope but is passed
      // over.
      if (this.graph.zibs.isPresent(zib) && hasPowerup(this.graph.kind(zib), BuiltInPowerupCode.EditLater)) count++;
    });
    return count;
  }

  deckNextPracticeTime(deck: number, alreadyDue: number): number | undefined {
    return nextPracticeTime(this.graph, this.scopeOf(deck), alreadyDue);
  }

  /** Those of all decks without one. */
  async getNotYetLearnedCardIdsInDeck(deck?: number): Promise<string[]> {
    return this.cardIds(this.notYetLearnedCardsIn(deck), "G");
  }

  /** Cards that come back only then, and were last answered before the other time. */
  getCardIdsOfDeckAfter(deck: number, time: Time, answeredBefore: Time): Promise<string[]> {
    const { cards } = this.graph;
    const [start, end] = [toSeconds(time), toSeconds(answeredBefore)];
    // A `lastRepetitionTime` of 0 means never answered. It would pass the test for being earlier
    // than `end`, so it is excluded on its own.
    const isMeant = (card: number) =>
      cards.isActive(card) &&
      !cards.has(card, CardFlag.NOT_YET_LEARNED) &&
      cards.nextTime[card]! >= start &&
      cards.lastRepetitionTime[card]! > 0 &&
      cards.lastRepetitionTime[card]! < end;
    return this.cardIds(cardsWhere(this.graph, this.scopeOf(deck), isMeant), "H");
  }

  getNotYetLearnedCardCountInDeck(deck: number): number {
    // Counts number ids without looking up string ids, so it needs no await and cannot fail over a
    // card that is not found, as `getNotYetLearnedCardIdsInDeck` can.
    return this.notYetLearnedCardsIn(deck).length;
  }

  /** Cards that will be due, and stale, by each of the times. */
  deckForecast(deck: number, dueBy: readonly Time[], staleBy: readonly Time[]): DeckForecast {
    // `as const` makes this a pair, which TypeScript needs to spread it into two separate
    // parameters.
    const times = [dueBy.map(toSeconds), staleBy.map(toSeconds)] as const;
    return deckForecast(this.graph, this.scopeOf(deck), ...times, this.endOfDay());
  }

  /** For who keeps what was worked out from a deck's cards: another number once it is worth nothing. */
  deckCardsStamp(deck: number): number {
    return cardsStamp(this.graph, this.scopeOf(deck));
  }

  /** For the card cache of the phone. An entry is empty where the card has gone meanwhile. */
  async getQueueCardsInDeckLimitForNativeQueueSkipsUncachableCards(
    deck: number,
    limit: number,
    date: Time = currentTimeMs(),
    nowSeconds = practiceTimes().queueCutoffSeconds(),
    _options: { allowBeautifulTableClusterCards?: boolean } = {},
  ): Promise<(string | undefined)[]> {
    if (limit <= 0) return [];
    const times = { cutoff: toSeconds(date), now: nowSeconds };
    const cards = cardsWhere(
      this.graph,
      this.scopeOf(deck),
      (card) => isDue(this.graph, card, times) && this.graph.cards.has(card, CardFlag.WORKS_OFFLINE),
    );
    // Earliest first, and by number id where the times are equal: of cards 7 and 4 due at the same
    // second, 4 leads. Sorting has to come before the cut, or the limit would keep arbitrary
    // cards.
    cards.sort((one, other) => this.graph.cards.nextTime[one]! - this.graph.cards.nextTime[other]! || one - other);
    return this.cardIdToNumberIdMapper.getPresentStringIdsAsync(cards.slice(0, limit), "cards for the phone");
  }

  /** The decks that hold the Zib. */
  getDecksInAsync(zib: number): Promise<string[]> {
    const scopes = this.deckScopes();
    const decks = this.deckStatuses().decks.map((deck) => deck.zib);
    // The deck itself is left out, so a Zib that is a deck is not reported as lying in itself.
    const holding = decks.filter((deck) => deck !== zib && scopes.scopeOf(deck).has(zib));
    return this.presentIds(holding, "getDecksInAsync");
  }

  /** The Zib objects of decks with the status of an exam, whatever its date. */
  async getDecksMarkedAsExamsAsync(): Promise<any[]> {
    const decks = this.deckStatuses().decks.filter((deck) => deck.status === DeckActiveStatus.InAnyExam);
    const collection = this.zibIdToNumberIdMapper.collection;
    // Without a collection there is nowhere to load the objects from, and the answer is an empty
    // list.
    return collection ? collection.findManyFromNumberIdsAsync(decks.map((deck) => deck.zib)) : [];
  }

  /** A `DeckActiveStatus` for each Zib, by number id. */
  getAllDeckStatuses(): Uint8Array {
    // Handed on without a copy here, so callers should only read it.
    return this.deckStatuses().ofZib;
  }

  getLessonCardDocumentNumberIds(deck: number): number[] {
    return lessonCardDocuments(this.graph, deck);
  }

  // Learning projects

  getLearningProjectContentSourceZibIds(zibIds: readonly string[]): Promise<string[]> {
    return this.cacheValueUntilModify(`getLearningProjectContentSourceZibIds-${zibIds.join()}`, async () => {
      const zibs = await this.zibIdToNumberIdMapper.getPresentNumberIdsAsync(zibIds);
      // Ids that have no number are dropped first, since the graph is asked by number alone.
      const sources = learningContentSources(
        this.graph,
        zibs.filter((zib) => zib !== undefined),
      );
      return this.presentIds(sources, "getLearningProjectContentSourceZibIds");
    });
  }

  getLearningProjectDocuments(projectId: string): Promise<LearningProject> {
    return this.cacheValueUntilModify(`getLearningProjectDocuments-${projectId}`, () =>
      this.getLearningProjectDocumentsUncached(projectId),
    );
  }

  async getLearningProjectDocumentsUncached(projectId: string): Promise<LearningProject> {
    const project = await this.zibIdToNumberIdMapper.getPresentNumberIdAsync(projectId);
    if (project === undefined) return { documents: [] };
    const found = learningProjectDocuments(this.graph, project, this.scopeOf(project));
    // A document and the paths of others often share Zibs. The set asks for each once, and the
    // array fixes the order by which the ids are matched up again below.
    const zibs = [...new Set(found.flatMap((each) => [each.document_number_id, ...each.path_number_ids]))];
    const cards = [...new Set(found.flatMap((each) => each.cards.map((card) => card.card_number_id)))];
    const reason = "getLearningProjectDocuments";
    const zibIds = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(zibs, reason);
    const cardIds = await this.cardIdToNumberIdMapper.getPresentStringIdsAsync(cards, reason);
    // Pairs by place: `zibIds[index]` answers `zibs[index]`, so neither array may be filtered or
    // sorted in between.
    const zibIdByNumber = new Map(zibs.map((zib, index) => [zib, zibIds[index]]));
    const cardIdByNumber = new Map(cards.map((card, index) => [card, cardIds[index]]));
    const documents = found.flatMap((each) => {
      const documentZibId = zibIdByNumber.get(each.document_number_id);
      // A document without an id goes with its path and cards. A path step or a card without one
      // is left out alone, so a path can come back shorter than it was found.
      if (documentZibId === undefined) return [];
      return {
        documentZibId,
        pathZibIds: each.path_number_ids.flatMap((zib) => zibIdByNumber.get(zib) ?? []),
        cards: each.cards.flatMap((card) => {
          const cardId = cardIdByNumber.get(card.card_number_id);
          return cardId === undefined ? [] : [{ cardId, isLearned: card.is_learned }];
        }),
      };
    });
    return { documents };
  }

  /** In milliseconds. Nothing for a deck that was never practised. */
  lastPracticedAt(deck: number): number | undefined {
    let latest = 0;
    forEachCard(this.graph, this.scopeOf(deck), (card) => {
      latest = Math.max(latest, this.graph.cards.lastRepetitionTime[card]!);
    });
    // 0 is both the starting value and the time of a card never answered, so it stands for no
    // practice at all. Otherwise 1,700 seconds become 1,700,000 ms.
    return latest === 0 ? undefined : latest * 1000;
  }

  /** How the cards of a note belong to a deck, by the shortest way. */
  async pathToDeck(zib: number, deck?: number): Promise<{ type: DeckPathStep; zibId: string }[]> {
    const path = pathToDeck(this.graph, zib, deck);
    const ids = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(
      path.map((item) => item.zib),
      "pathToDeck",
    );
    // `ids` runs parallel to `path`. A step whose Zib has no id is skipped, and its neighbours
    // then stand next to each other.
    return path.flatMap(({ type }, index) => (ids[index] ? { type, zibId: ids[index] } : []));
  }

  /** Keeps an answer until a card changes, or what decks hold. A new line changes neither. */
  protected cacheValueUntilModifyZibOrCards<T>(key: string, compute: () => T): T {
    return this.cardAnswers.get(key, compute);
  }

  private deckScopes(): DeckScopes {
    return this.keptDecks().scopes;
  }

  protected deckStatuses(): DeckStatuses {
    return this.keptDecks().statuses;
  }

  protected keptDecks(): KeptDecks {
    // Also true at the first call, when there are no decks yet and `undefined` is compared with
    // the graph. A replaced graph needs new decks even if the old ones still call themselves
    // current.
    if (this.decks?.graph !== this.graph || !this.decks.isCurrent()) {
      this.decks = new KeptDecks(this.graph);
      this.decksVersion++;
    }
    return this.decks;
  }

  protected scopeOf(deck: number): DeckScope {
    return this.deckScopes().scopeOf(deck);
  }

  private scopeWith(deck: number, extraDocuments: readonly number[]): DeckScope {
    const scope = this.scopeOf(deck);
    // The documents are added along with everything below them, since cards may hang on any Zib in
    // there.
    const extra = extraDocuments.flatMap((document) => [document, ...descendantsInOrder(this.graph, document)]);
    return extra.length > 0 ? scope.with(extra) : scope;
  }

  private notYetLearnedCardsIn(deck?: number): number[] {
    // Compared with `undefined`, as leaving out the deck means no scope, and so the cards of all
    // decks.
    const scope = deck === undefined ? undefined : this.scopeOf(deck);
    return cardsWhere(this.graph, scope, (card) => this.graph.cards.has(card, CardFlag.NOT_YET_LEARNED));
  }

  private cardTest(onlyDue: boolean, includeNeedToLearn: boolean, times: DueTimes, includeDisabled = false) {
    const { cards } = this.graph;
    return (card: number) => {
      // Decided before anything else, so `onlyDue` has no say over cards not yet learned. Without
      // `includeNeedToLearn` they stay out, even when disabled cards are wanted.
      if (cards.has(card, CardFlag.NOT_YET_LEARNED))
        return includeNeedToLearn && (includeDisabled || isToBeLearned(this.graph, card));
      // With `onlyDue`, `isDue` alone decides about learned cards; `includeDisabled` matters to
      // them only when all cards are asked for.
      if (onlyDue) return isDue(this.graph, card, times);
      return includeDisabled || cards.isActive(card);
    };
  }

  protected dueUntil(until: Time): DueTimes {
    // Only the cutoff is the caller's. `now` comes from `practiceTimes`, as in the other questions
    // about what is due.
    return { cutoff: toSeconds(until), now: practiceTimes().queueCutoffSeconds() };
  }

  protected dueNow(): DueTimes {
    return this.dueUntil(currentTimeMs());
  }

  protected endOfDay(): number {
    return toSeconds(practiceTimes().endOfDay(this.knowledgeBaseId));
  }

  /** The letter names the question in reports. A card that was removed meanwhile is left out. */
  protected async cardIds(cards: readonly number[], letter: string): Promise<string[]> {
    const ids = await this.cardIdToNumberIdMapper.getPresentStringIdsAsync(cards, `cards ${letter}`);
    // No id for a card that the graph still holds as present. A card gone from both is no loss.
    // The graph is read at each call, so the same test can give another answer after the wait.
    const isLost = (card: number, index: number) => ids[index] === undefined && this.graph.cards.ids.isPresent(card);
    // The database may know of a removal that this window is just being told of.
    if (cards.some(isLost)) await waitUntilDoneRunningWindowReceivers();
    // Asked again with the same ids but a graph that may have caught up. For cards 5 and 8 with
    // only the id of 5 found, the answer is that one id if 8 has gone by now; if not, graph and
    // database disagree, and a rebuild is requested before the error.
    if (cards.some(isLost)) {
      if (letter === "C" || letter === "D") surroundings().showErrorToast("Couldn't find some cards");
      this.requestRebuild(`Couldn't find some cards ${letter}.`);
      throw new Error(`Couldn't find some cards. (${letter})`);
    }
    return ids.filter((id) => id !== undefined);
  }
}

import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { storageRole } from "../needs.ts";
import { NodeStatus } from "./core/node_ids.ts";
import { ZibMark } from "./core/zib_kinds.ts";
import { DeckQuestions, type Time, toSeconds } from "./deck_questions.ts";
import { CardFlag, DeckActiveStatus, LinkType } from "./graph_codes.ts";
import { practiceTimes } from "./needs.ts";
import { CardCensus, CardFact, countDueWithFewNew, goalScopeCounts, todaysQueueCounts } from "./queries/card_census.ts";
import {
  type CardListing,
  type CardOrder,
  type CardSort,
  CardState,
  cardStates,
  inOrder,
  listCards,
  orderKeysOf,
  tagsOfCards,
} from "./queries/card_list.ts";
import {
  cardsWhere,
  countByMastery,
  countCards,
  countDeck,
  type DueTimes,
  forEachCard,
  isDue,
  type MasteryCounts,
  nextPracticeTime,
} from "./queries/cards.ts";
import { type DeckRow, flashcardsHome } from "./queries/flashcards_home.ts";
import { hasMark } from "./queries/kind_tests.ts";
import type { CardMode, CardsOfToday, RulesOfToday, TimesOfToday } from "./queries/queue.ts";
import { descendantsInOrder } from "./queries/tree.ts";
import { contextsShowing } from "./queries/visibility.ts";
import { minuteOf } from "./query_cache.ts";

/** In a knowledge base full of references, every note leads to nearly all others. What is far away is nothing to learn first. */
const MOST_DEPENDENCIES = 200;

/** Nobody practises before the first screen is there. */
const loadQueue = () => import("./queries/queue.ts");

/** The questions about today's cards and about the cards of single Zibs. Cards come out by string id. */
export class CardQuestions extends DeckQuestions {
  // Today

  /** The cards to practise next, at most `limit`, without those that the queue has already. */
  async todaysCards(
    limit: number,
    newCards: CardMode,
    staleCards: CardMode,
    shuffle: boolean,
    cardIdsToIgnore: readonly string[] = [],
    skippedPriorities: readonly DeckActiveStatus[] = [],
    rules?: RulesOfToday,
  ): Promise<string[]> {
    const { NO_RULES, todaysCards } = await loadQueue();
    const ignored = await this.cardNumbers(cardIdsToIgnore);
    const options = { limit, newCards, staleCards, shuffle, ignored, skippedPriorities };
    const times = this.timesOfToday();
    return this.cardIds(todaysCards(this.graph, this.keptDecks(), rules ?? NO_RULES, times, options), "A");
  }

  /** All of the exam that stands at that place. */
  async todaysCardsOfExam({ exams }: RulesOfToday, exam: number): Promise<string[]> {
    const { todaysCardsOfExam } = await loadQueue();
    return this.cardIds(todaysCardsOfExam(this.graph, this.keptDecks(), exams, this.timesOfToday(), exam), "F");
  }

  /** Without some, which take their room all the same. */
  async cardsOfToday(
    rules: RulesOfToday,
    until: Time = currentTimeMs(),
    withoutCardIds: readonly string[] = [],
  ): Promise<CardsOfToday> {
    const { cardsOfToday } = await loadQueue();
    const without = await this.cardNumbers(withoutCardIds);
    const times = this.timesOfToday(until);
    const key = ["cardsOfToday", JSON.stringify(rules), minuteOf(times.cutoff), minuteOf(times.now), ...without].join();
    return this.cacheValueUntilModifyZibOrCards(key, () =>
      cardsOfToday(this.graph, this.keptDecks(), rules, times, without),
    );
  }

  /** The Zibs of today's cards that cannot be practised offline. */
  async todaysCardsThatNeedInternetZibIds(limit: number, newCards: CardMode, staleCards: CardMode): Promise<string[]> {
    const { NO_RULES, todaysCards } = await loadQueue();
    const cards = todaysCards(this.graph, this.keptDecks(), NO_RULES, this.timesOfToday(), {
      limit: Number.POSITIVE_INFINITY,
      newCards,
      staleCards,
      shuffle: false,
      ignored: new Set(),
      skippedPriorities: [],
    });
    const zibs = cards
      .filter((card) => !this.graph.cards.has(card, CardFlag.WORKS_OFFLINE))
      .map((card) => this.graph.cards.zib[card]!);
    return this.presentIds([...new Set(zibs)].slice(0, limit), "todaysCardsThatNeedInternetZibIds");
  }

  todaysQueueCounts(date: Time, nowSeconds: number) {
    return todaysQueueCounts(this.census({ cutoff: toSeconds(date), now: nowSeconds }));
  }

  async getTodaysExamDeckCards(examDeck: number, date: Time = currentTimeMs()): Promise<string[]> {
    const times = { cutoff: toSeconds(date), now: practiceTimes().queueCutoffSeconds() };
    const cards = cardsWhere(this.graph, this.scopeOf(examDeck), (card) => isDue(this.graph, card, times));
    return this.cardIds(cards, "F");
  }

  getTodaysExamDeckCardCount(date: Time = currentTimeMs()): number {
    return this.countDueWithStatus(date, DeckActiveStatus.InAnyExam);
  }

  getTodaysActiveCardCount(): number {
    return this.countDueWithStatus(currentTimeMs(), DeckActiveStatus.InAnyActive);
  }

  todaysCardsMasteryLevels(): MasteryCounts {
    if (!storageRole().ownsLocalStore) throw new Error("todaysCardsMasteryLevels only in worker");
    const times = this.dueNow();
    return this.cacheValueUntilModifyZibOrCards(`todaysCardsMasteryLevels-${minuteOf(times.now)}`, () => {
      const test = (card: number) => isDue(this.graph, card, times);
      return countDeck(this.graph, undefined, times, test).mastery;
    });
  }

  todaysCardsCount(until: Time, newCardLimit: number): number {
    return this.countDueUntil(until, newCardLimit, () => true);
  }

  nonExamCardsInQueueCount(until: Time, newCardLimit: number): number {
    return this.countDueUntil(until, newCardLimit, (status) => status !== DeckActiveStatus.InAnyExam);
  }

  activeNonExamCardsInQueueCount(until: Time): number {
    return this.countDueWithStatus(until, DeckActiveStatus.InAnyActive);
  }

  /** As it stood when the learning day began: what was practised since still counts. */
  activeNonExamCardsInQueueSinceStartOfDayCount(until: Time): number {
    return this.census(this.dueUntil(until)).count(
      (has, status) =>
        has(CardFact.ACTIVE) &&
        (has(CardFact.DUE) || has(CardFact.PRACTISED_TODAY)) &&
        status === DeckActiveStatus.InAnyActive,
    );
  }

  nonExamCardsCreatedSinceCount(date: Time): number {
    const since = Math.floor(Number(date) / 60_000);
    const statuses = this.deckStatuses();
    return countCards(
      this.graph,
      undefined,
      (card) =>
        this.graph.cards.isActive(card) &&
        this.graph.cards.createdMinutes[card]! >= since &&
        statuses.ofCard(card) !== DeckActiveStatus.InAnyExam,
    );
  }

  /** When more than that many cards are due, in milliseconds. */
  globalNextPracticeTime(alreadyDue: number): number | undefined {
    return nextPracticeTime(this.graph, undefined, alreadyDue);
  }

  getDailyGoalScopeData(): ReturnType<typeof goalScopeCounts> {
    return goalScopeCounts(this.census(this.dueNow()), this.deckStatuses());
  }

  /** The decks by their status. The number is not used. */
  async getFlashcardHomeData(_option: number) {
    const home = flashcardsHome(this.graph, this.deckStatuses());
    const everyZib = (rows: DeckRow[]): number[] => rows.flatMap((row) => [row.zib, ...everyZib(row.rows)]);
    const zibs = [...new Set([...home.decks, ...everyZib(Object.values(home.groups).flat())])];
    const ids = await this.zibIdToNumberIdMapper.getPresentStringIdsAsync(zibs, "getFlashcardHomeData");
    const idByZib = new Map(zibs.map((zib, index) => [zib, ids[index]]));
    interface Row {
      zib_id: string;
      zib: number;
      rows: Row[];
    }
    const toRows = (rows: DeckRow[]): Row[] =>
      rows.flatMap((row) => {
        const zib_id = idByZib.get(row.zib);
        return zib_id === undefined ? [] : [{ zib_id, zib: row.zib, rows: toRows(row.rows) }];
      });
    return {
      groupedDecks: {
        active: toRows(home.groups[DeckActiveStatus.InAnyActive]),
        maintainance: toRows(home.groups[DeckActiveStatus.InMaintaining]),
        paused: toRows(home.groups[DeckActiveStatus.OnlyInPaused]),
        noPriority: toRows(home.groups[DeckActiveStatus.NoPriority]),
        upcomingExam: toRows(home.groups[DeckActiveStatus.InAnyExam]),
      },
      deckIds: home.decks.flatMap((zib) => idByZib.get(zib) ?? []),
      totalNonPriorityCards: home.totalNonPriorityCards,
    };
  }

  // Lists of cards, by number id: they may hold all cards there are

  /** The cards of these decks, or all. Each stands once, the older ones first. */
  cardsToList(decks: readonly number[]): Uint32Array<ArrayBuffer> {
    const { ids } = this.graph.cards;
    const isListed = new Uint8Array(ids.last + 1);
    let length = 0;
    for (const scope of decks.length > 0 ? decks.map((deck) => this.scopeOf(deck)) : [undefined]) {
      forEachCard(this.graph, scope, (card) => {
        length += 1 - isListed[card]!;
        isListed[card] = 1;
      });
    }
    const cards = new Uint32Array(length);
    for (let card = 1, index = 0; index < length; card++) if (isListed[card] === 1) cards[index++] = card;
    return cards;
  }

  listCards(cards: Uint32Array, options: { sort?: CardSort; withDisabled?: boolean }): CardListing {
    return listCards(this.graph, cards, { ...this.dueNow(), cutoff: this.endOfDay() }, options);
  }

  masteryLevelsOf(cards: Uint32Array): MasteryCounts {
    return countByMastery(this.graph, cards, practiceTimes().queueCutoffSeconds());
  }

  cardsInOrder(cards: Uint32Array, order: CardOrder, isDescending: boolean): Uint32Array<ArrayBuffer> {
    return inOrder(cards, orderKeysOf(this.graph, this.deckStatuses(), order, cards), isDescending);
  }

  tagsOfCards(cards: Uint32Array): number[] {
    return tagsOfCards(this.graph, cards);
  }

  zibOfCard(card: number): number {
    return this.graph.cards.zib[card] ?? 0;
  }

  isCardEnabled(card: number): boolean {
    return cardStates(this.graph)(card) === CardState.ENABLED;
  }

  /** Those that are only kept for their history, with the enabled cards of the same note. */
  retiredBesideEnabled(cards: Uint32Array): { card: number; enabled: number[] }[] {
    const stateOf = cardStates(this.graph);
    const retired: { card: number; enabled: number[] }[] = [];
    for (const card of cards) {
      if (stateOf(card) !== CardState.DELETED) continue;
      const enabled = this.graph.cards
        .ofZib(this.zibOfCard(card))
        .filter((other) => stateOf(other) === CardState.ENABLED);
      if (enabled.length > 0) retired.push({ card, enabled });
    }
    return retired;
  }

  // The cards of Zibs

  dueCardsForZibIds(zibs: readonly number[]): Promise<string[]> {
    const times = this.dueNow();
    const cards = zibs.flatMap((zib) => this.graph.cards.ofZib(zib)).filter((card) => isDue(this.graph, card, times));
    return this.cardIds(cards, "E");
  }

  /** For many Zibs at once: reading documents by these needs no question to the database for each Zib. */
  cardNumberIdsInZib(zib: number): number[] {
    return this.graph.cards.ofZib(zib);
  }

  /**
   * Cards that are active although they lie in paused decks only or below a Zib that disables cards, and those that rest
   * without either reason. The latter may have a reason of their own, which the graph does not know.
   */
  cardsAtOddsWithSurroundings(): readonly number[] {
    return this.cacheValueUntilModify(`cardsAtOddsWithSurroundings-${this.graph.cardVersion}`, () => {
      const { graph } = this;
      const { cards } = graph;
      const statuses = this.deckStatuses();
      const isAnyPaused = statuses.decks.some(({ status }) => status === DeckActiveStatus.OnlyInPaused);
      const switches = this.zibsWithPowerup(BuiltInPowerupCode.DisableCards);
      const disabled = new Set(switches.flatMap((zib) => [zib, ...descendantsInOrder(graph, zib)]));
      return cardsWhere(graph, undefined, (card) => {
        const isPaused = isAnyPaused && statuses.ofCard(card) === DeckActiveStatus.OnlyInPaused;
        const rests = isPaused || (disabled.size > 0 && disabled.has(cards.zib[card]!));
        return cards.isActive(card) === rests && cards.has(card, CardFlag.WANTED);
      });
    });
  }

  getCardsInZib(zib: number): Promise<string[]> {
    return this.cardIds(this.graph.cards.ofZib(zib), "B");
  }

  getActiveCardsInZib(zib: number): Promise<string[]> {
    return this.cardIds(this.activeCardsOf(zib), "C");
  }

  getActiveCardsIdsThatRequireInternet(zib: number): Promise<string[]> {
    const cards = this.activeCardsOf(zib).filter((card) => !this.graph.cards.has(card, CardFlag.WORKS_OFFLINE));
    return this.cardIds(cards, "D");
  }

  hasAnyNotYetLearnedCardsInZib(zib: number): boolean {
    return this.graph.cards.ofZib(zib).some((card) => this.graph.cards.has(card, CardFlag.NOT_YET_LEARNED));
  }

  cardHasPresentLinkedZib(card: number): boolean {
    return this.graph.zibs.isPresent(this.graph.cards.zib[card] ?? 0);
  }

  hasNonzeroPresentCards(): boolean {
    return this.graph.cards.ids.count(NodeStatus.PRESENT) > 0;
  }

  /** Whether an import or an AI made cards for the Zib that are or were to be learnt first. */
  get_is_or_was_need_to_learn_card_from_import_or_ai(zib: number): boolean {
    return hasMark(this.graph.kind(zib), ZibMark.NEED_TO_LEARN);
  }

  getZibNumberIdsWithNotYetLearnedCardsMissingNeedToLearnFlag(): number[] {
    const cards = cardsWhere(this.graph, undefined, (card) => this.graph.cards.has(card, CardFlag.NOT_YET_LEARNED));
    const zibs = new Set(cards.map((card) => this.graph.cards.zib[card]!));
    return [...zibs].filter((zib) => !hasMark(this.graph.kind(zib), ZibMark.NEED_TO_LEARN));
  }

  /** The nearest Zib on the way up, itself included, that names a scheduler. */
  async getSpacedRepetitionSchedulerSourceZibId(zib: number): Promise<string | undefined> {
    const source = this.graph.forest
      .path(zib)
      .findLast((each) => hasMark(this.graph.kind(each), ZibMark.HAS_SCHEDULER));
    if (source === undefined) return undefined;
    return this.zibIdToNumberIdMapper.getPresentStringIdAsync(source, "getSpacedRepetitionSchedulerSourceZibId");
  }

  /** What the Zib refers to and what that refers to, the deepest first, where cards are due. */
  getOrderedDueCardDependenciesAsync(zib: number): Promise<string[]> {
    return this.presentIds(this.orderedDueCardDependencies(zib), "getOrderedDueCardDependenciesAsync");
  }

  /** What brings the cards of Zibs together in a queue. By number ids: hundreds are asked at once, and no other id is needed. */
  cardRelationsOf(zib: number): Record<"path" | "contexts" | "tags" | "referenced" | "dependencies", number[]> {
    return {
      path: this.graph.forest.path(zib),
      contexts: contextsShowing(this.graph, zib),
      tags: this.graph.linkedZibs(zib, LinkType.TAG),
      referenced: this.referencedBy(zib),
      dependencies: this.orderedDueCardDependencies(zib),
    };
  }

  private referencedBy(zib: number): number[] {
    const types = [LinkType.KEY_REFERENCE, LinkType.VALUE_REFERENCE, LinkType.VALUE_TEXT_LINK];
    return types.flatMap((type) => this.graph.linkedZibs(zib, type));
  }

  private orderedDueCardDependencies(zib: number): number[] {
    const times = this.dueNow();
    const waiting = this.nearestReferenced(zib);
    const ordered: number[] = [];
    const visit = (referenced: readonly number[]) => {
      for (const target of referenced) {
        const next = waiting.get(target);
        if (!next) continue;
        waiting.delete(target);
        visit(next);
        if (this.graph.cards.ofZib(target).some((card) => isDue(this.graph, card, times))) ordered.push(target);
      }
    };
    visit(this.referencedBy(zib));
    return ordered;
  }

  /** By number id, with what each of them refers to itself. */
  private nearestReferenced(zib: number): Map<number, number[]> {
    const found = new Map([[zib, this.referencedBy(zib)]]);
    // A map also visits what is added on the way.
    for (const referenced of found.values()) {
      for (const target of referenced) {
        if (found.size > MOST_DEPENDENCIES) break;
        if (!found.has(target)) found.set(target, this.referencedBy(target));
      }
    }
    found.delete(zib);
    return found;
  }

  private activeCardsOf(zib: number): number[] {
    return this.graph.cards.ofZib(zib).filter((card) => this.graph.cards.isActive(card));
  }

  private async cardNumbers(cardIds: readonly string[]): Promise<ReadonlySet<number>> {
    const numbers = await this.cardIdToNumberIdMapper.getPresentNumberIdsAsync([...new Set(cardIds)]);
    return new Set(numbers.filter((card) => card !== undefined));
  }

  private timesOfToday(until: Time = currentTimeMs()): TimesOfToday {
    return { ...this.dueUntil(until), endOfDay: this.endOfDay() };
  }

  private census(times: DueTimes): CardCensus {
    const key = `census-${minuteOf(times.cutoff)}-${minuteOf(times.now)}`;
    return this.cacheValueUntilModifyZibOrCards(
      key,
      () => new CardCensus(this.graph, this.deckStatuses(), times, this.endOfDay()),
    );
  }

  private countDueUntil(until: Time, newCardLimit: number, test: (status: DeckActiveStatus) => boolean): number {
    return countDueWithFewNew(this.census(this.dueUntil(until)), newCardLimit, test);
  }

  private countDueWithStatus(until: Time, wanted: DeckActiveStatus): number {
    return this.countDueUntil(until, Number.POSITIVE_INFINITY, (status) => status === wanted);
  }
}

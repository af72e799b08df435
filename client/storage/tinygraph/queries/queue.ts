import type { Graph } from "../core/graph.ts";
import { DeckActiveStatus } from "../graph_codes.ts";
import { type CardCensus, CardFact } from "./card_census.ts";
import { type DueTimes, forEachCard, isDue, isNew, isStale } from "./cards.ts";
import type { DeckStatuses } from "./deck_statuses.ts";

/** Where new or stale cards come among the others. Any other text mixes them in. */
export type CardMode = "excluded" | "first" | "last" | (string & {});

export interface TodaysCardsOptions {
  limit: number;
  newCards: CardMode;
  staleCards: CardMode;
  shuffle: boolean;
  ignored: ReadonlySet<number>;
  skippedPriorities: readonly DeckActiveStatus[];
  times: DueTimes;
}

/** The due cards to practise next: those of exams, then of active decks, then of the others. */
export function todaysCards(graph: Graph, statuses: DeckStatuses, options: TodaysCardsOptions): number[] {
  const { times, ignored, skippedPriorities } = options;
  const byPriority = new Map<DeckActiveStatus, number[]>();
  forEachCard(graph, undefined, (card) => {
    if (!isDue(graph, card, times) || ignored.has(card)) return;
    const priority = statuses.ofCard(card);
    if (skippedPriorities.includes(priority)) return;
    const cards = byPriority.get(priority);
    if (cards) cards.push(card);
    else byPriority.set(priority, [card]);
  });
  let chosen: number[] = [];
  for (const priority of [...byPriority.keys()].sort((one, other) => other - one)) {
    if (chosen.length >= options.limit) break;
    chosen = chosen.concat(inPracticeOrder(graph, byPriority.get(priority)!, options));
  }
  return chosen.slice(0, options.limit);
}

function inPracticeOrder(graph: Graph, cards: number[], options: TodaysCardsOptions): number[] {
  if (options.shuffle) shuffle(cards);
  else cards.sort((one, other) => graph.cards.nextTime[one]! - graph.cards.nextTime[other]! || one - other);
  const isStaleNow = (card: number) => isStale(graph, card, options.times.now);
  const regular = cards.filter((card) => !isNew(graph, card) && !isStaleNow(card));
  const withStale = joined(regular, cards.filter(isStaleNow), options.staleCards);
  const fresh = cards.filter((card) => isNew(graph, card));
  return joined(withStale, fresh, options.newCards);
}

function joined(cards: number[], others: number[], mode: CardMode): number[] {
  if (mode === "excluded" || others.length === 0) return cards;
  if (mode === "first") return [...others, ...cards];
  if (mode === "last") return [...cards, ...others];
  const share = cards.length / (others.length + 1);
  const mixed: number[] = [];
  let taken = 0;
  for (const [index, other] of others.entries()) {
    while (taken < Math.round((index + 1) * share)) mixed.push(cards[taken++]!);
    mixed.push(other);
  }
  return mixed.concat(cards.slice(taken));
}

function shuffle(cards: number[]): void {
  for (let last = cards.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1));
    [cards[last], cards[other]] = [cards[other]!, cards[last]!];
  }
}

export interface TodaysQueueCounts {
  nonNew: number;
  newCards: number;
  nonExamNonNew: number;
  nonExamNew: number;
  active: number;
  exam: number;
  activeNonExamPracticedTodayNotInQueue: number;
  stale: number;
}

export function todaysQueueCounts(census: CardCensus): TodaysQueueCounts {
  const { ACTIVE, DUE, NEW, PRACTISED_TODAY, STALE } = CardFact;
  const { InAnyActive, InAnyExam } = DeckActiveStatus;
  return {
    nonNew: census.count((has) => has(DUE) && !has(NEW)),
    newCards: census.count((has) => has(DUE) && has(NEW)),
    nonExamNonNew: census.count((has, status) => has(DUE) && !has(NEW) && status !== InAnyExam),
    nonExamNew: census.count((has, status) => has(DUE) && has(NEW) && status !== InAnyExam),
    active: census.count((has, status) => has(DUE) && status === InAnyActive),
    exam: census.count((has, status) => has(DUE) && status === InAnyExam),
    activeNonExamPracticedTodayNotInQueue: census.count(
      (has, status) => has(ACTIVE) && has(PRACTISED_TODAY) && !has(DUE) && status === InAnyActive,
    ),
    stale: census.count((has) => has(DUE) && has(STALE)),
  };
}

/** The due cards of decks that pass the test, with no more than that many new ones among them. */
export function countDueWithFewNew(
  census: CardCensus,
  newCardLimit: number,
  test: (status: DeckActiveStatus) => boolean,
): number {
  const { DUE, NEW } = CardFact;
  const fresh = census.count((has, status) => has(DUE) && has(NEW) && test(status));
  return census.count((has, status) => has(DUE) && !has(NEW) && test(status)) + Math.min(fresh, newCardLimit);
}

/** Active cards by what their decks say of them. Those of exams count nowhere here. */
export function goalScopeCounts(census: CardCensus, statuses: DeckStatuses) {
  const countOf = (wanted: DeckActiveStatus) =>
    census.count((has, status) => has(CardFact.ACTIVE) && status === wanted);
  return {
    currentlyStudyingCardCount: countOf(DeckActiveStatus.InAnyActive),
    maintainingCardCount: countOf(DeckActiveStatus.InMaintaining),
    noPriorityCardCount: countOf(DeckActiveStatus.NoPriority),
    hasCurrentlyStudyingDecks: statuses.decks.some((deck) => deck.status === DeckActiveStatus.InAnyActive),
  };
}

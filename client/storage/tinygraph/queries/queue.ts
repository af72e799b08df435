import type { Graph } from "../core/graph.ts";
import { DeckActiveStatus } from "../graph_codes.ts";
import { cardsWhere, type DueTimes, forEachCard, isDue, isNew, isStale, wasPractisedOn } from "./cards.ts";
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

export function todaysQueueCounts(
  graph: Graph,
  statuses: DeckStatuses,
  times: DueTimes,
  endOfDay: number,
): TodaysQueueCounts {
  const counts: TodaysQueueCounts = {
    nonNew: 0,
    newCards: 0,
    nonExamNonNew: 0,
    nonExamNew: 0,
    active: 0,
    exam: 0,
    activeNonExamPracticedTodayNotInQueue: 0,
    stale: 0,
  };
  forEachCard(graph, undefined, (card) => {
    if (!graph.cards.isActive(card)) return;
    const status = statuses.ofCard(card);
    if (!isDue(graph, card, times)) {
      if (status === DeckActiveStatus.InAnyActive && wasPractisedOn(graph, card, endOfDay))
        counts.activeNonExamPracticedTodayNotInQueue++;
      return;
    }
    const isNewCard = isNew(graph, card);
    if (isNewCard) counts.newCards++;
    else counts.nonNew++;
    if (isStale(graph, card, times.now)) counts.stale++;
    if (status === DeckActiveStatus.InAnyExam) {
      counts.exam++;
      return;
    }
    if (isNewCard) counts.nonExamNew++;
    else counts.nonExamNonNew++;
    if (status === DeckActiveStatus.InAnyActive) counts.active++;
  });
  return counts;
}

/** The due cards that pass the test, with no more than that many new ones among them. */
export function countDueWithFewNew(
  graph: Graph,
  times: DueTimes,
  newCardLimit: number,
  test: (card: number) => boolean,
): number {
  const due = cardsWhere(graph, undefined, (card) => isDue(graph, card, times) && test(card));
  const fresh = due.filter((card) => isNew(graph, card)).length;
  return due.length - Math.max(0, fresh - newCardLimit);
}

/** Active cards by what their decks say of them. Those of exams count nowhere here. */
export function goalScopeCounts(graph: Graph, statuses: DeckStatuses) {
  const byStatus = Object.values(DeckActiveStatus).map(() => 0);
  forEachCard(graph, undefined, (card) => {
    if (graph.cards.isActive(card)) byStatus[statuses.ofCard(card)]!++;
  });
  return {
    currentlyStudyingCardCount: byStatus[DeckActiveStatus.InAnyActive]!,
    maintainingCardCount: byStatus[DeckActiveStatus.InMaintaining]!,
    noPriorityCardCount: byStatus[DeckActiveStatus.NoPriority]!,
    hasCurrentlyStudyingDecks: statuses.decks.some((deck) => deck.status === DeckActiveStatus.InAnyActive),
  };
}

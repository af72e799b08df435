import type { Graph } from "../core/graph.ts";
import { DeckActiveStatus } from "../graph_codes.ts";
import { type CardCensus, CardFact } from "./card_census.ts";
import { type DueTimes, forEachCard, isDue, isNew, isStale, nthSmallest, wasPractisedOn } from "./cards.ts";
import type { DeckStatuses } from "./deck_statuses.ts";

/** Where new or stale cards come among the others. Any other text mixes them in. */
export type CardMode = "excluded" | "first" | "last" | (string & {});

/** How many more cards the user wants today that are new, or have waited too long. Exams have a measure of their own. */
export interface DayLimits {
  fresh: number;
  stale: number;
}

export const NO_LIMITS: DayLimits = { fresh: Number.POSITIVE_INFINITY, stale: Number.POSITIVE_INFINITY };

export interface TodaysCardsOptions {
  limit: number;
  limits: DayLimits;
  endOfDay: number;
  newCards: CardMode;
  staleCards: CardMode;
  shuffle: boolean;
  ignored: ReadonlySet<number>;
  skippedPriorities: readonly DeckActiveStatus[];
  times: DueTimes;
}

/** Due cards of one priority. */
interface DueCards {
  regular: number[];
  stale: number[];
  fresh: number[];
}

/** The first of so many cards. Very many may be due, and few are wanted at a time. */
interface Beginning {
  total: number;
  cards: number[];
}

/** The due cards to practise next: those of exams, then of active decks, then of the others. */
export function todaysCards(graph: Graph, statuses: DeckStatuses, options: TodaysCardsOptions): number[] {
  const { endOfDay, ignored, limit, limits, skippedPriorities, times } = options;
  const byPriority = Object.values(DeckActiveStatus).map((): DueCards => ({ regular: [], stale: [], fresh: [] }));
  const left = { ...limits };
  forEachCard(graph, undefined, (card) => {
    if (!isDue(graph, card, times)) return;
    const status = statuses.ofCard(card);
    const kind = isNew(graph, card) ? "fresh" : isStale(graph, card, times.now) ? "stale" : "regular";
    if (!ignored.has(card)) byPriority[status]![kind].push(card);
    // The queue has it already, and it will count when it is answered.
    else if (kind !== "regular" && isLimited(graph, card, status, endOfDay)) left[kind]--;
  });
  const chosen: number[] = [];
  for (let priority = byPriority.length - 1; priority >= 0 && chosen.length < limit; priority--) {
    const status = priority as DeckActiveStatus;
    if (skippedPriorities.includes(status)) continue;
    const due = byPriority[status]!;
    for (const kind of ["fresh", "stale"] as const) {
      if (left[kind] === Number.POSITIVE_INFINITY) continue;
      const limited = due[kind].filter((card) => isLimited(graph, card, status, endOfDay));
      const count = Math.max(0, left[kind]);
      left[kind] -= limited.length;
      if (limited.length <= count) continue;
      const others = due[kind].filter((card) => !isLimited(graph, card, status, endOfDay));
      due[kind] = [...others, ...(options.shuffle ? someOf(limited, count) : longestDue(graph, limited, count))];
    }
    for (const card of inPracticeOrder(graph, due, options, limit - chosen.length)) chosen.push(card);
  }
  return chosen;
}

/** One that was answered today and forgotten has been counted, and is never held back. */
const isLimited = (graph: Graph, card: number, status: DeckActiveStatus, endOfDay: number): boolean =>
  status !== DeckActiveStatus.InAnyExam && !wasPractisedOn(graph, card, endOfDay);

function inPracticeOrder(graph: Graph, due: DueCards, options: TodaysCardsOptions, wanted: number): number[] {
  const beginningOf = (cards: number[]): Beginning => ({
    total: cards.length,
    cards: options.shuffle ? someOf(cards, wanted) : longestDue(graph, cards, wanted),
  });
  const withStale = joined(beginningOf(due.regular), beginningOf(due.stale), options.staleCards, wanted);
  return joined(withStale, beginningOf(due.fresh), options.newCards, wanted).cards;
}

function joined(some: Beginning, others: Beginning, mode: CardMode, wanted: number): Beginning {
  if (mode === "excluded" || others.total === 0) return some;
  const total = some.total + others.total;
  if (mode === "first") return { total, cards: [...others.cards, ...some.cards].slice(0, wanted) };
  if (mode === "last") return { total, cards: [...some.cards, ...others.cards].slice(0, wanted) };
  const share = some.total / (others.total + 1);
  const mixed: number[] = [];
  let taken = 0;
  for (const [index, other] of others.cards.entries()) {
    const end = Math.min(some.cards.length, Math.round((index + 1) * share));
    while (taken < end) mixed.push(some.cards[taken++]!);
    mixed.push(other);
  }
  return { total, cards: mixed.concat(some.cards.slice(taken)).slice(0, wanted) };
}

function longestDue(graph: Graph, cards: number[], wanted: number): number[] {
  const { nextTime } = graph.cards;
  let candidates = cards;
  if (cards.length > wanted) {
    const latest = nthSmallest(
      Uint32Array.from(cards, (card) => nextTime[card]!),
      wanted - 1,
    );
    candidates = cards.filter((card) => nextTime[card]! <= latest);
  }
  return candidates.sort((one, other) => nextTime[one]! - nextTime[other]! || one - other).slice(0, wanted);
}

/** In no order. */
function someOf(cards: number[], wanted: number): number[] {
  const count = Math.min(wanted, cards.length);
  for (let place = 0; place < count; place++) {
    const other = place + Math.floor(Math.random() * (cards.length - place));
    [cards[place], cards[other]] = [cards[other]!, cards[place]!];
  }
  return cards.slice(0, count);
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

export interface CardsOfDay {
  /** Due cards that the day's limits let pass. */
  count: number;
  /** Those that they hold back. */
  withheld: DayLimits;
}

export function countWithinLimits(census: CardCensus, limits: DayLimits): CardsOfDay {
  const { DUE, NEW, PRACTISED_TODAY, STALE } = CardFact;
  const countOf = (sort: number) =>
    census.count(
      (has, status) => has(DUE) && has(sort) && !has(PRACTISED_TODAY) && status !== DeckActiveStatus.InAnyExam,
    );
  const withheldOf = (sort: number, limit: number) => Math.max(0, countOf(sort) - Math.max(0, limit));
  const withheld = { fresh: withheldOf(NEW, limits.fresh), stale: withheldOf(STALE, limits.stale) };
  return { count: census.count((has) => has(DUE)) - withheld.fresh - withheld.stale, withheld };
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

import type { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { CardFlag, DeckActiveStatus } from "../graph_codes.ts";
import { DAY_SECONDS, type DueTimes, SAME_DAY_SECONDS } from "./cards.ts";
import type { DeckStatuses } from "./deck_statuses.ts";

/** What counts of all cards ask of a card, as bits. */
export const CardFact = { ACTIVE: 1, NEW: 2, DUE: 4, STALE: 8, PRACTISED_TODAY: 16 } as const;
const ALL_FACTS = 32;
const STATUSES = Object.keys(DeckActiveStatus).length;

/**
 * How many cards there are of each sort. It looks at every card once, in one plain loop: a million cards take some
 * hundredths of a second, and every count over all of them follows from it.
 */
export class CardCensus {
  private readonly counts = new Uint32Array(ALL_FACTS * STATUSES);

  constructor(graph: Graph, statuses: DeckStatuses, { cutoff, now }: DueTimes, endOfDay: number) {
    const { flags, ids, lastRepetitionTime, nextTime, staleTime, zib } = graph.cards;
    const { counts } = this;
    const zibStatus = graph.zibs.status;
    const deckStatusOfZib = statuses.ofZib;
    for (let card = 1; card <= ids.last; card++) {
      const owner = zib[card]!;
      if (ids.status[card] !== NodeStatus.PRESENT || zibStatus[owner] !== NodeStatus.PRESENT) continue;
      const flag = flags[card]!;
      const next = nextTime[card]!;
      const last = lastRepetitionTime[card]!;
      const stale = staleTime[card]!;
      let facts = 0;
      if ((flag & CardFlag.ACTIVE) !== 0) {
        facts = CardFact.ACTIVE;
        // The same as `isDue`.
        const isInTime = next <= now || (next <= cutoff && next - last >= SAME_DAY_SECONDS);
        if (isInTime && (flag & CardFlag.NOT_YET_LEARNED) === 0) facts |= CardFact.DUE;
      }
      if ((flag & CardFlag.NEW) !== 0) facts |= CardFact.NEW;
      else if (stale !== 0 && stale < now) facts |= CardFact.STALE;
      if (last <= endOfDay && last > endOfDay - DAY_SECONDS) facts |= CardFact.PRACTISED_TODAY;
      counts[facts * STATUSES + deckStatusOfZib[owner]!]!++;
    }
  }

  count(isCounted: (has: (fact: number) => boolean, status: DeckActiveStatus) => boolean): number {
    let sum = 0;
    for (let facts = 0; facts < ALL_FACTS; facts++) {
      const has = (fact: number) => (facts & fact) !== 0;
      for (let status = 0; status < STATUSES; status++)
        if (isCounted(has, status as DeckActiveStatus)) sum += this.counts[facts * STATUSES + status]!;
    }
    return sum;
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

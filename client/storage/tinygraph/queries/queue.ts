import type { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { DeckActiveStatus, LinkType } from "../graph_codes.ts";
import { type DueTimes, isDue, isNew, isStale, nthSmallest, wasPractisedOn } from "./cards.ts";
import type { KeptDecks } from "./kept_decks.ts";
import { isPrivate } from "./kind_tests.ts";
import { descendantsInOrder, slotOfPropertyChild } from "./tree.ts";

/** Where new or stale cards come among the others. Any other text mixes them in. */
export type CardMode = "excluded" | "first" | "last" | (string & {});

/** How many more cards the user wants today that are new, or have waited too long. Exams have a measure of their own. */
export interface DayLimits {
  fresh: number;
  stale: number;
}

/** An exam that is prepared for. */
export interface ExamOfToday {
  /** Its deck. */
  zib: number;
  /** Its part of the day. The user may have left it until tomorrow. */
  part: "open" | "done" | "left";
}

/** Which of the due cards are today's. */
export interface RulesOfToday {
  /** The earliest first: it has the cards that are in two of them. While its part is open, they count for the whole day. */
  exams: readonly ExamOfToday[];
  limits: DayLimits;
  /** New and stale cards of private notes are not shown, and take the room of no others. */
  hidesPrivate: boolean;
}

export const NO_RULES: RulesOfToday = {
  exams: [],
  limits: { fresh: Number.POSITIVE_INFINITY, stale: Number.POSITIVE_INFINITY },
  hidesPrivate: false,
};

export interface TimesOfToday extends DueTimes {
  endOfDay: number;
}

export interface TodaysCardsOptions {
  limit: number;
  newCards: CardMode;
  staleCards: CardMode;
  shuffle: boolean;
  ignored: ReadonlySet<number>;
  skippedPriorities: readonly DeckActiveStatus[];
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

/** Those of its rules, but for the limits: those hold for so many of the limited cards, not for certain ones. */
function forEachCardOfToday(
  graph: Graph,
  decks: KeptDecks,
  exams: readonly ExamOfToday[],
  times: TimesOfToday,
  visit: (card: number, sort: keyof DueCards, exam: number, limited: keyof DayLimits | undefined) => void,
): void {
  const examOf = examsByZib(graph, decks, exams);
  const wholeDay = { ...times, cutoff: Math.max(times.cutoff, times.endOfDay) };
  const latest = Math.max(wholeDay.cutoff, times.now);
  const { ids, nextTime, zib } = graph.cards;
  const { status } = graph.zibs;
  for (let card = 1; card <= ids.last; card++) {
    // Most are out before anything else is asked.
    if (nextTime[card]! > latest || ids.status[card] !== NodeStatus.PRESENT) continue;
    const owner = zib[card]!;
    if (status[owner] !== NodeStatus.PRESENT) continue;
    const exam = examOf(owner);
    const part = exam < 0 ? undefined : exams[exam]!.part;
    if (part === "left" || !isDue(graph, card, part === "open" ? wholeDay : times)) continue;
    const sort = isNew(graph, card) ? "fresh" : isStale(graph, card, times.now) ? "stale" : "regular";
    // One that was answered today and forgotten has been counted, and is never held back.
    const isLimited = !part && !wasPractisedOn(graph, card, times.endOfDay);
    visit(card, sort, exam, sort !== "regular" && isLimited ? sort : undefined);
  }
}

/** Answers the place of the exam that a Zib belongs to, or -1. */
function examsByZib(graph: Graph, { scopes }: KeptDecks, exams: readonly ExamOfToday[]): (zib: number) => number {
  if (exams.length === 0) return () => -1;
  const ofPosition = new Uint8Array(graph.preorder.length);
  const ofSingle = new Uint8Array(graph.zibs.last + 1);
  // An earlier one is marked later and covers the others. The marks count down, so that the highest is the earliest.
  const marked = exams.slice(0, 255);
  for (const [index, { zib }] of marked.toReversed().entries()) {
    const scope = scopes.scopeOf(zib);
    scope.mark(ofPosition, index + 1);
    for (const single of scope.single) ofSingle[single] = index + 1;
  }
  const { position } = graph.preorder;
  return (zib) => {
    const mark = Math.max(ofPosition[position[zib]!]!, ofSingle[zib]!);
    return mark === 0 ? -1 : marked.length - mark;
  };
}

function hiddenZibs(graph: Graph, { hidesPrivate }: RulesOfToday): ReadonlySet<number> {
  const zibs = hidesPrivate ? graph.zibsOfKind(isPrivate) : [];
  const valuesOf = (slot: number) =>
    graph.linkedZibs(slot, LinkType.BACK_KEY_REFERENCE).filter((zib) => slotOfPropertyChild(graph, zib) === slot);
  const hidden = zibs.flatMap((zib) => [zib, ...valuesOf(zib)]);
  return new Set(hidden.flatMap((zib) => [zib, ...descendantsInOrder(graph, zib)]));
}

export interface CardsOfToday {
  /** Of each exam, in their order. */
  exams: number[];
  /** Of active decks. */
  studied: number;
  others: number;
  /** New and stale cards for which the day has no room. */
  heldBack: DayLimits;
}

/** How many cards are today's, but for those that are left out. These take their room all the same. */
export function cardsOfToday(
  graph: Graph,
  decks: KeptDecks,
  rules: RulesOfToday,
  times: TimesOfToday,
  without: ReadonlySet<number>,
): CardsOfToday {
  const noCards = () => Object.values(DeckActiveStatus).map(() => 0);
  const { statuses } = decks;
  const hidden = hiddenZibs(graph, rules);
  const exams = rules.exams.map(() => 0);
  const byStatus = noCards();
  const limited = { fresh: noCards(), stale: noCards() };
  const left = { ...rules.limits };
  forEachCardOfToday(graph, decks, rules.exams, times, (card, _, exam, sort) => {
    if (sort && hidden.has(graph.cards.zib[card]!)) return;
    if (without.has(card)) {
      if (sort) left[sort]--;
    } else if (exam >= 0) exams[exam]!++;
    else (sort ? limited[sort] : byStatus)[statuses.ofCard(card)]!++;
  });
  const heldBack = { fresh: 0, stale: 0 };
  for (const sort of ["fresh", "stale"] as const) {
    for (let status = byStatus.length - 1; status >= 0; status--) {
      const count = limited[sort][status]!;
      const wanted = Math.min(count, Math.max(0, left[sort]));
      left[sort] -= wanted;
      byStatus[status]! += wanted;
      heldBack[sort] += count - wanted;
    }
  }
  const studied = byStatus[DeckActiveStatus.InAnyActive]!;
  return { exams, studied, others: byStatus.reduce((sum, count) => sum + count) - studied, heldBack };
}

/** All of one exam. */
export function todaysCardsOfExam(
  graph: Graph,
  decks: KeptDecks,
  exams: readonly ExamOfToday[],
  times: TimesOfToday,
  exam: number,
): number[] {
  const cards: number[] = [];
  forEachCardOfToday(graph, decks, exams, times, (card, _, place) => {
    if (place === exam) cards.push(card);
  });
  return cards;
}

/** Today's cards to practise next: those of exams, then of active decks, then of the others. */
export function todaysCards(
  graph: Graph,
  decks: KeptDecks,
  rules: RulesOfToday,
  times: TimesOfToday,
  options: TodaysCardsOptions,
): number[] {
  const { ignored, limit, skippedPriorities } = options;
  const byPriority = Object.values(DeckActiveStatus).map((): DueCards => ({ regular: [], stale: [], fresh: [] }));
  const hidden = hiddenZibs(graph, rules);
  const limited = new Set<number>();
  // As many hidden ones come on top, for the slide that tells of them.
  const rooms = [{ ...rules.limits }, { ...rules.limits }];
  const roomOf = (card: number) => rooms[Number(hidden.has(graph.cards.zib[card]!))]!;
  forEachCardOfToday(graph, decks, rules.exams, times, (card, sort, _, limitedSort) => {
    if (!ignored.has(card)) {
      byPriority[decks.statuses.ofCard(card)]![sort].push(card);
      if (limitedSort) limited.add(card);
    }
    // The queue has it already, and it will count when it is answered.
    else if (limitedSort) roomOf(card)[limitedSort]--;
  });
  const chosen: number[] = [];
  for (let priority = byPriority.length - 1; priority >= 0 && chosen.length < limit; priority--) {
    if (skippedPriorities.includes(priority as DeckActiveStatus)) continue;
    const due = byPriority[priority]!;
    for (const sort of ["fresh", "stale"] as const) {
      for (const left of rooms) {
        if (left[sort] === Number.POSITIVE_INFINITY) continue;
        const isOfRoom = (card: number) => limited.has(card) && roomOf(card) === left;
        const cards = due[sort].filter(isOfRoom);
        const count = Math.max(0, left[sort]);
        left[sort] -= cards.length;
        if (cards.length <= count) continue;
        const others = due[sort].filter((card) => !isOfRoom(card));
        due[sort] = [...others, ...(options.shuffle ? someOf(cards, count) : longestDue(graph, cards, count))];
      }
    }
    for (const card of inPracticeOrder(graph, due, options, limit - chosen.length)) chosen.push(card);
  }
  return chosen;
}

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

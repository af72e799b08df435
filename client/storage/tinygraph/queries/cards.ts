import type { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { CardFlag, masteryLevels } from "../graph_codes.ts";
import type { DeckScope } from "./deck_scope.ts";

/** Until when cards count as due, and the present time with what may be practised early, both in seconds. */
export interface DueTimes {
  cutoff: number;
  now: number;
}

/** A card that comes back this soon was just answered: it waits for its own time, not for its day. */
export const SAME_DAY_SECONDS = 12 * 3600;
export const DAY_SECONDS = 24 * 3600;

export function isDue(graph: Graph, card: number, { cutoff, now }: DueTimes): boolean {
  const { cards } = graph;
  if ((cards.flags[card]! & (CardFlag.ACTIVE | CardFlag.NOT_YET_LEARNED)) !== CardFlag.ACTIVE) return false;
  const next = cards.nextTime[card]!;
  if (next <= now) return true;
  return next <= cutoff && next - cards.lastRepetitionTime[card]! >= SAME_DAY_SECONDS;
}

/** A card made to be learnt first takes part only when somebody asks for such cards. */
export function isToBeLearned(graph: Graph, card: number): boolean {
  const wanted = CardFlag.ACTIVE | CardFlag.NOT_YET_LEARNED;
  return (graph.cards.flags[card]! & wanted) === wanted;
}

export function isNew(graph: Graph, card: number): boolean {
  return graph.cards.has(card, CardFlag.NEW);
}

export function isStale(graph: Graph, card: number, now: number): boolean {
  const { staleTime } = graph.cards;
  return !isNew(graph, card) && staleTime[card] !== 0 && staleTime[card]! < now;
}

/** Only the last repetition of a card is known: an earlier day loses a card that was practised again since. */
export function wasPractisedOn(graph: Graph, card: number, endOfDay: number): boolean {
  const last = graph.cards.lastRepetitionTime[card]!;
  return last > endOfDay - DAY_SECONDS && last <= endOfDay;
}

/** The present cards of present Zibs, of a deck or of everything. */
export function forEachCard(graph: Graph, scope: DeckScope | undefined, visit: (card: number) => void): void {
  const { cards, zibs } = graph;
  const { status } = cards.ids;
  const { zib } = cards;
  if (!scope) {
    for (let card = 1; card <= cards.ids.last; card++)
      if (status[card] === NodeStatus.PRESENT && zibs.status[zib[card]!] === NodeStatus.PRESENT) visit(card);
    return;
  }
  // Walking the Zibs of a deck jumps about in memory, which a pass over all cards does not.
  if (scope.size < cards.ids.last / 16) {
    scope.forEachZib((each) => {
      if (zibs.isPresent(each)) for (const card of cards.ofZib(each)) visit(card);
    });
    return;
  }
  const { position, length } = graph.preorder;
  const inRange = new Uint8Array(length);
  scope.mark(inRange, 1);
  const isSingle = new Uint8Array(zibs.last + 1);
  for (const each of scope.single) isSingle[each] = 1;
  for (let card = 1; card <= cards.ids.last; card++) {
    const owner = zib[card]!;
    if (inRange[position[owner]!] === 0 && isSingle[owner] === 0) continue;
    if (status[card] === NodeStatus.PRESENT && zibs.status[owner] === NodeStatus.PRESENT) visit(card);
  }
}

export function countCards(graph: Graph, scope: DeckScope | undefined, test: (card: number) => boolean): number {
  let count = 0;
  forEachCard(graph, scope, (card) => {
    if (test(card)) count++;
  });
  return count;
}

export function cardsWhere(graph: Graph, scope: DeckScope | undefined, test: (card: number) => boolean): number[] {
  const found: number[] = [];
  forEachCard(graph, scope, (card) => {
    if (test(card)) found.push(card);
  });
  return found;
}

/** The number of cards at each mastery level, by the level's name. */
export type MasteryCounts = Record<string, number>;

export interface DeckCounts {
  active: number;
  due: number;
  mastery: MasteryCounts;
}

/** Over the active cards, or only those that pass the test. */
export function countDeck(
  graph: Graph,
  scope: DeckScope | undefined,
  times: DueTimes,
  test: (card: number) => boolean = () => true,
): DeckCounts {
  const byLevel = noCards();
  let active = 0;
  let due = 0;
  forEachCard(graph, scope, (card) => {
    if (!graph.cards.isActive(card) || !test(card)) return;
    active++;
    byLevel[masteryOf(graph, card, times.now)]!++;
    if (isDue(graph, card, times)) due++;
  });
  return { active, due, mastery: countsByName(byLevel) };
}

export function countByMastery(graph: Graph, cards: Uint32Array, now: number): MasteryCounts {
  const byLevel = noCards();
  for (const card of cards) byLevel[masteryOf(graph, card, now)]!++;
  return countsByName(byLevel);
}

const STALE = masteryLevels.indexOf("Stale");
const NOT_YET_LEARNED = masteryLevels.indexOf("NotYetLearned");

/** An index into `masteryLevels`. */
function masteryOf(graph: Graph, card: number, now: number): number {
  if (graph.cards.has(card, CardFlag.NOT_YET_LEARNED)) return NOT_YET_LEARNED;
  return isStale(graph, card, now) ? STALE : graph.cards.mastery[card]!;
}

const noCards = () => new Array<number>(masteryLevels.length).fill(0);

const countsByName = (byLevel: readonly number[]): MasteryCounts =>
  Object.fromEntries(masteryLevels.slice(1).map((level, index) => [level, byLevel[index + 1]!]));

/** The time at which more than that many cards are due, in milliseconds. */
export function nextPracticeTime(graph: Graph, scope: DeckScope | undefined, alreadyDue: number): number | undefined {
  const times = new Uint32Array(graph.cards.ids.count(NodeStatus.PRESENT));
  let count = 0;
  forEachCard(graph, scope, (card) => {
    if (graph.cards.isActive(card) && !graph.cards.has(card, CardFlag.NOT_YET_LEARNED))
      times[count++] = graph.cards.nextTime[card]!;
  });
  return alreadyDue < count ? nthSmallest(times.subarray(0, count), alreadyDue) * 1000 : undefined;
}

/**
 * What plans for an exam are made from. Cards that are still to be learnt don't count, nor those that were practised today: the day
 * has had them, also where they were forgotten.
 */
export interface DeckForecast {
  /** Answered before, and due by each of the given times. */
  due: number[];
  /** Of those, by each of the given times probably forgotten. */
  stale: number[];
  /** Active and never answered, or not since they were reset. */
  unanswered: number;
}

export function deckForecast(
  graph: Graph,
  scope: DeckScope,
  dueBy: number[],
  staleBy: number[],
  endOfDay: number,
): DeckForecast {
  const forecast: DeckForecast = { due: dueBy.map(() => 0), stale: staleBy.map(() => 0), unanswered: 0 };
  const { cards } = graph;
  forEachCard(graph, scope, (card) => {
    if (!cards.isActive(card) || cards.has(card, CardFlag.NOT_YET_LEARNED)) return;
    if (wasPractisedOn(graph, card, endOfDay)) return;
    if (cards.lastRepetitionTime[card] === 0) {
      forecast.unanswered++;
      return;
    }
    for (const [index, time] of dueBy.entries()) if (cards.nextTime[card]! <= time) forecast.due[index]!++;
    for (const [index, time] of staleBy.entries()) if (cards.staleTime[card]! <= time) forecast.stale[index]!++;
  });
  return forecast;
}

/** Another number as soon as a card comes, goes, is answered or gets another date. */
export function cardsStamp(graph: Graph, scope: DeckScope): number {
  const { flags, lastRepetitionTime, nextTime } = graph.cards;
  let stamp = 0;
  forEachCard(graph, scope, (card) => {
    let mixed = card;
    for (const value of [flags[card]!, nextTime[card]!, lastRepetitionTime[card]!])
      mixed = Math.imul(mixed ^ value, 0x9e3779b1) ^ (mixed >>> 15);
    stamp = (stamp + (mixed >>> 0)) % Number.MAX_SAFE_INTEGER;
  });
  return stamp;
}

/** Partly sorts the numbers, as far as the answer needs. */
export function nthSmallest(numbers: Uint32Array, n: number): number {
  let low = 0;
  let high = numbers.length - 1;
  while (low < high) {
    const pivot = numbers[(low + high) >> 1]!;
    let left = low;
    let right = high;
    while (left <= right) {
      while (numbers[left]! < pivot) left++;
      while (numbers[right]! > pivot) right--;
      if (left > right) break;
      [numbers[left], numbers[right]] = [numbers[right]!, numbers[left]!];
      left++;
      right--;
    }
    if (n <= right) high = right;
    else if (n >= left) low = left;
    else return pivot;
  }
  return numbers[n]!;
}

import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { Graph } from "../core/graph.ts";
import type { KindTest } from "../core/zib_kinds.ts";
import { CardFlag, LinkType } from "../graph_codes.ts";
import { type DueTimes, isDue, isNew, isStale } from "./cards.ts";
import type { DeckStatuses } from "./deck_statuses.ts";
import { hasPowerup, isPowerup } from "./kind_tests.ts";

/** Sorts of cards that lists offer at a press, with the number of each. */
export const cardSorts = ["due", "new", "stale", "notYetLearned", "disabled"] as const;
export type CardSort = (typeof cardSorts)[number];
const [DUE, NEW, STALE, NOT_YET_LEARNED, DISABLED] = [0, 1, 2, 3, 4];

/** What the graph can put cards in order by. */
export type CardOrder = "due" | "priority" | "createdOn" | "lastPracticed" | "interval";

export interface CardListing {
  cards: Uint32Array<ArrayBuffer>;
  enabled: number;
  disabled: number;
  /** Kept for their history: their notes no longer make them. */
  deleted: number;
  /** How many there are of each sort. */
  counts: Record<CardSort, number>;
}

export const CardState = { ENABLED: 0, DISABLED: 1, DELETED: 2 } as const;
export type CardState = (typeof CardState)[keyof typeof CardState];

const waitsForEdit: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.EditLater);

/** Whoever marked a line "Edit Later" has not switched its cards off. */
export function cardStates(graph: Graph): (card: number) => CardState {
  const waiting = graph.kinds.select(waitsForEdit);
  const { flags, zib } = graph.cards;
  return (card) => {
    const flag = flags[card]!;
    if ((flag & CardFlag.WANTED) === 0) return CardState.DELETED;
    const isEnabled = (flag & CardFlag.ACTIVE) !== 0 || waiting[graph.kindOf[zib[card]!]!] === 1;
    return isEnabled ? CardState.ENABLED : CardState.DISABLED;
  };
}

/** Counts the cards, and leaves those of one sort, or those that are enabled. */
export function listCards(
  graph: Graph,
  cards: Uint32Array,
  times: DueTimes,
  { sort, withDisabled = false }: { sort?: CardSort; withDisabled?: boolean },
): CardListing {
  const stateOf = cardStates(graph);
  /** The number of a card's sort. No card is of two, but for those that are due. */
  const sortOf = (card: number, state: CardState) => {
    if (state !== CardState.ENABLED) return state === CardState.DISABLED ? DISABLED : -1;
    if (graph.cards.has(card, CardFlag.NOT_YET_LEARNED)) return NOT_YET_LEARNED;
    if (isNew(graph, card)) return NEW;
    return isStale(graph, card, times.now) ? STALE : -1;
  };
  const wanted = sort ? cardSorts.indexOf(sort) : -1;
  const counts = cardSorts.map(() => 0);
  const states = [0, 0, 0];
  const left = new Uint32Array(cards.length);
  let length = 0;
  for (const card of cards) {
    const state = stateOf(card);
    states[state]!++;
    const isCardDue = state === CardState.ENABLED && isDue(graph, card, times);
    if (isCardDue) counts[DUE]!++;
    const own = sortOf(card, state);
    if (own >= 0) counts[own]!++;
    const isLeft =
      wanted < 0 ? withDisabled || state === CardState.ENABLED : wanted === DUE ? isCardDue : wanted === own;
    if (isLeft) left[length++] = card;
  }
  const [enabled, disabled, deleted] = states as [number, number, number];
  const bySort = Object.fromEntries(cardSorts.map((each, index) => [each, counts[index]!])) as Record<CardSort, number>;
  return { cards: left.slice(0, length), enabled, disabled, deleted, counts: bySort };
}

/** What the notes of these cards are tagged with, the tags of most cards first. */
export function tagsOfCards(graph: Graph, cards: Uint32Array): number[] {
  const powerups = graph.kinds.select(isPowerup);
  const counts = new Map<number, number>();
  for (const card of cards) {
    graph.links.forEachOut(graph.cards.zib[card]!, (tag, type) => {
      if (type === LinkType.TAG) counts.set(tag, (counts.get(tag) ?? 0) + 1);
    });
  }
  const tags = [...counts.keys()].filter((tag) => graph.zibs.isPresent(tag) && powerups[graph.kindOf[tag]!] === 0);
  return tags.sort((one, other) => counts.get(other)! - counts.get(one)! || one - other);
}

/** The key of a card that comes last, whichever way the others stand. */
export const COMES_LAST = 2 ** 32 - 1;

/** A whole number for each of the cards, to order them by. */
export function orderKeysOf(
  graph: Graph,
  statuses: DeckStatuses,
  order: CardOrder,
  cards: Uint32Array,
): Uint32Array<ArrayBuffer> {
  const { createdMinutes, flags, lastRepetitionTime, nextTime, zib } = graph.cards;
  const keys = new Uint32Array(cards.length);
  const { length } = cards;
  // From column to column in plain loops: a function for each card would answer a million times with a number that is too
  // large to be kept without memory of its own.
  switch (order) {
    case "due":
      for (let i = 0; i < length; i++) {
        const card = cards[i]!;
        keys[i] = (flags[card]! & CardFlag.ACTIVE) === 0 ? COMES_LAST : nextTime[card]!;
      }
      break;
    case "priority":
      for (let i = 0; i < length; i++) keys[i] = statuses.ofZib[zib[cards[i]!]!]!;
      break;
    case "createdOn":
      for (let i = 0; i < length; i++) keys[i] = createdMinutes[cards[i]!]!;
      break;
    case "lastPracticed":
      for (let i = 0; i < length; i++) keys[i] = lastRepetitionTime[cards[i]!]! || COMES_LAST;
      break;
    case "interval":
      for (let i = 0; i < length; i++) {
        const card = cards[i]!;
        const last = lastRepetitionTime[card]!;
        keys[i] = last === 0 ? COMES_LAST : Math.max(0, nextTime[card]! - last);
      }
  }
  return keys;
}

/** So few stretches of memory are written to at a time that the processor keeps them at hand. */
const DIGIT_BITS = 11;
const DIGITS = 2 ** DIGIT_BITS;

/** Sorts a million cards in some hundredths of a second: by the lowest digit of their keys, then by the next ones. */
export function inOrder(cards: Uint32Array, keys: Uint32Array, isDescending = false): Uint32Array<ArrayBuffer> {
  const { length } = cards;
  let from = { cards: new Uint32Array(cards), keys: new Uint32Array(keys) };
  if (isDescending) {
    const turned = from.keys;
    for (let i = 0; i < length; i++) if (turned[i] !== COMES_LAST) turned[i] = COMES_LAST - 1 - turned[i]!;
  }
  let to = { cards: new Uint32Array(length), keys: new Uint32Array(length) };
  for (let shift = 0; shift < 32; shift += DIGIT_BITS) {
    const places = new Uint32Array(DIGITS + 1);
    for (let i = 0; i < length; i++) places[((from.keys[i]! >>> shift) & (DIGITS - 1)) + 1]!++;
    for (let digit = 1; digit < DIGITS; digit++) places[digit]! += places[digit - 1]!;
    for (let i = 0; i < length; i++) {
      const key = from.keys[i]!;
      const place = places[(key >>> shift) & (DIGITS - 1)]!++;
      to.cards[place] = from.cards[i]!;
      to.keys[place] = key;
    }
    [from, to] = [to, from];
  }
  return from.cards;
}

import { generateNKeysBetween } from "fractional-indexing";

/**
 * Order keys sort siblings, the items of a portal and the columns of a table. They are compared code unit by code unit
 * (`<`, never `localeCompare`), and between any two different ones there is always room for more.
 */

/** The key of the first item of a fresh list. An item without a key counts as having this one. */
export const FIRST_ORDER_KEY = "a0";

type Bound = string | null | undefined;

/** `n` rising keys between the two. A missing bound is open, and so is `high` when it leaves no room. */
export function keysBetween(low: Bound, high: Bound, n: number): string[] {
  const lower = low ? repairKey(low) : null;
  const upper = high ? repairKey(high) : null;
  return generateNKeysBetween(lower, lower !== null && upper !== null && lower >= upper ? null : upper, n);
}

const keysBefore = (first: Bound, n: number) => keysBetween(null, first, n);
export const keysAfter = (last: Bound, n: number) => keysBetween(last, null, n);
export const keyBetween = (low: Bound, high: Bound) => keysBetween(low, high, 1)[0]!;
export const keyBefore = (high?: Bound) => keyBetween(null, high);
export const keyAfter = (low?: Bound) => keyBetween(low, null);

export interface Sibling {
  /** The id of the Zib. */
  i: string;
  /** Its order key; "a0" for a missing one. */
  f: string;
}

/**
 * The keys to write so that `first` and `more`, in that order, stand before the sibling at `index`. Siblings that share
 * the key of the one before the gap leave no room there, so those behind the gap get new keys too.
 */
export function fractionalPositionsForInsert(
  first: string,
  siblings: readonly Sibling[],
  index: number,
  more: readonly string[] = [],
): [id: string, key: string][] {
  const inserted = [first, ...more];
  const keyAt = (i: number) => siblings[i]?.f;
  const withKeys = (keys: string[]) => inserted.map((id, i): [string, string] => [id, keys[i]!]);
  if (index <= 0) return withKeys(keysBefore(keyAt(0), inserted.length));
  if (index >= siblings.length) return withKeys(keysAfter(keyAt(siblings.length - 1), inserted.length));

  const before = repairKey(keyAt(index - 1)!);
  let end = index;
  while (end < siblings.length && repairKey(siblings[end]!.f) === before) end++;
  const keys = keysBetween(before, keyAt(end), inserted.length);
  const colliding = siblings.slice(index, end);
  const newKeys = keysBetween(keys.at(-1), keyAt(end), colliding.length);
  return [
    // A Zib that moves within its parent is among the siblings too: its new place counts.
    ...colliding.map(({ i }, at): [string, string] => [i, newKeys[at]!]).filter(([id]) => !inserted.includes(id)),
    ...withKeys(keys),
  ];
}

/** The fewest new keys that bring siblings into the order in which they are given. */
export function keysForOrder(siblings: readonly Sibling[]): [id: string, key: string][] {
  const kept = longestRising(siblings.map(({ f }) => f));
  const changed: [string, string][] = [];
  let start = 0;
  for (const end of [...kept, siblings.length]) {
    const between = siblings.slice(start, end);
    const keys = keysBetween(siblings[start - 1]?.f, siblings[end]?.f, between.length);
    changed.push(...between.map(({ i }, at): [string, string] => [i, keys[at]!]));
    start = end + 1;
  }
  return changed;
}

/** The positions of as many well-formed keys as possible that rise already. */
function longestRising(keys: readonly string[]): number[] {
  /** For each length, where the rising row of that length with the lowest end ends. */
  const ends: number[] = [];
  const previous: number[] = [];
  keys.forEach((key, i) => {
    if (isBrokenKey(key)) return;
    let length = 0;
    for (let high = ends.length; length < high; ) {
      const middle = (length + high) >> 1;
      if (keys[ends[middle]!]! < key) length = middle + 1;
      else high = middle;
    }
    previous[i] = ends[length - 1] ?? -1;
    ends[length] = i;
  });
  const rising: number[] = [];
  for (let i = ends.at(-1) ?? -1; i >= 0; i = previous[i]!) rising.push(i);
  return rising.reverse();
}

const DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
/** Keys beyond these two count as broken: next to the ends of the range there would be no room for more. */
const LOWEST_KEY = `A1${"0".repeat(25)}`;
const HIGHEST_KEY = `zy${"z".repeat(25)}`;

/** The first letter of a key tells how long its whole-number part is, itself included. */
function wholeLength(key: string): number {
  const letter = key.charCodeAt(0);
  if (letter >= 97 && letter <= 122) return letter - 97 + 2;
  return letter >= 65 && letter <= 90 ? 90 - letter + 2 : 0;
}

/**
 * For what comes to the top level without a place of its own, such as an imported document: behind what came there earlier.
 * Without a key the numbers of this computer would decide, and a restored backup has new ones.
 */
export function keyOfMoment(time: number): string {
  let digits = "";
  for (let rest = Math.floor(time); rest > 0; rest = Math.floor(rest / DIGITS.length))
    digits = DIGITS[rest % DIGITS.length] + digits;
  // A key may not end with the first digit.
  return `${FIRST_ORDER_KEY}${digits.padStart(8, "0")}${DIGITS[1]}`;
}

export function isBrokenKey(key: string): boolean {
  const length = wholeLength(key);
  if (!length || key.length < length || !/^[0-9A-Za-z]+$/.test(key)) return true;
  return (key.length > length && key.endsWith("0")) || key < LOWEST_KEY || key > HIGHEST_KEY;
}

/** A well-formed key as near to the broken one as there is. Others come back as they are. */
export function repairKey(key: string): string {
  if (!isBrokenKey(key)) return key;
  if (!key) return FIRST_ORDER_KEY;
  if (key < LOWEST_KEY) return LOWEST_KEY;
  if (key > HIGHEST_KEY) return HIGHEST_KEY;
  const length = wholeLength(key);
  if (!length) return FIRST_ORDER_KEY;
  const foreign = key.search(/[^0-9A-Za-z]/);
  const kept = foreign < 0 ? key : key.slice(0, foreign) + (digitBelow(key[foreign]!) ?? "");
  const repaired = kept.slice(0, length).padEnd(length, "0") + kept.slice(length).replace(/0+$/, "");
  return isBrokenKey(repaired) ? LOWEST_KEY : repaired;
}

const digitBelow = (character: string) => [...DIGITS].findLast((digit) => digit < character);

import type { ReplyLine } from "./reply_lines.ts";

/** A line that was asked about. */
export interface AskedLine {
  number: number;
  depth: number;
  text: string;
  /** It has a row of its own: nothing above it is closed. */
  isShown: boolean;
}

/** A line of a reply where none stands now. Without a text, one that would go and has no row. */
export interface AddedLine {
  number?: number;
  text?: string;
  levels: number;
}

export interface ChangedRow {
  /** What the line would say, if that is something else. */
  text?: string;
  isRemoved: boolean;
  /** It would stand further in than now, or further out. */
  levels: number;
  above: AddedLine[];
  below: AddedLine[];
}

interface PlacedLine {
  number?: number;
  text: string;
  depth: number;
}

/**
 * Where each line of a reply shows among those that were asked about, by their numbers. A line that moves goes at its old place and comes at
 * its new one. Of a reply that is still being written, the last line waits, and what nobody has written about yet stays.
 */
export function placeReply(
  asked: readonly AskedLine[],
  reply: readonly ReplyLine[],
  isWhole: boolean,
): Map<number, ChangedRow> {
  const lines = flat(reply);
  if (!isWhole) lines.pop();
  const byNumber = new Map(asked.map((line) => [line.number, line]));
  const staying = longestRising(lines.flatMap(({ number }) => (byNumber.has(number!) ? [number!] : [])));
  const end = isWhole ? Number.POSITIVE_INFINITY : Math.max(0, ...staying);
  const isRemoved = ({ number, text }: AskedLine) => !staying.has(number) && number < end && text !== "";

  const rows = new Map<number, ChangedRow>();
  const shown = asked.filter((line) => line.isShown);
  for (const line of shown) {
    rows.set(line.number, { isRemoved: isRemoved(line), levels: 0, above: [], below: [] });
  }
  const added: (AddedLine & { depth: number; before: number })[] = [];
  let waiting: PlacedLine[] = [];
  const putBefore = (before: number) => {
    added.push(...waiting.map((line) => ({ ...line, levels: 0, before })));
    waiting = [];
  };
  const met = new Set<number>();
  for (const line of lines) {
    const known = byNumber.get(line.number!);
    if (!known || !staying.has(known.number) || met.has(known.number)) {
      waiting.push({ text: line.text, depth: line.depth });
      continue;
    }
    met.add(known.number);
    const row = rows.get(known.number);
    if (row) {
      putBefore(known.number);
      row.levels = line.depth - known.depth;
      if (line.text !== known.text) row.text = line.text;
    } else if (line.text !== known.text) waiting.push(line);
  }
  putBefore(Number.POSITIVE_INFINITY);
  for (const line of asked) {
    if (!line.isShown && isRemoved(line)) added.push({ ...line, text: undefined, levels: 0, before: line.number });
  }

  for (const { depth, before, number, text } of added) {
    const above = shown.findLast((line) => line.number < before);
    const beside = above ?? shown[0];
    if (!beside) continue;
    const row = rows.get(beside.number)!;
    row[above ? "below" : "above"].push({ number, text, levels: depth - beside.depth - row.levels });
  }
  return rows;
}

const flat = (lines: readonly ReplyLine[], depth = 0): PlacedLine[] =>
  lines.flatMap(({ number, text, children }) => [{ number, text, depth }, ...flat(children, depth + 1)]);

/** The most numbers that stand in their order. */
function longestRising(numbers: readonly number[]): Set<number> {
  const before = new Map<number, number | undefined>();
  /** The smallest last one of each length. */
  const ends: number[] = [];
  for (const number of numbers) {
    if (before.has(number)) continue;
    const longer = ends.findIndex((end) => end > number);
    const at = longer === -1 ? ends.length : longer;
    before.set(number, ends[at - 1]);
    ends[at] = number;
  }
  const rising = new Set<number>();
  for (let number = ends.at(-1); number !== undefined; number = before.get(number)) rising.add(number);
  return rising;
}

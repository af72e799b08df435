import { keysBetween, type Sibling } from "#client/model/order_keys.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";

/* What an import brings below a note that was here before: some of its lines may be here too, and others belong between them. */

interface LineText {
  key?: RichText | null;
  value?: RichText | null;
}

/** A line that is here. Without `words` it is nobody else's equal. */
export interface KnownLine extends Sibling {
  words?: string;
}

export interface ArrivingLine {
  /** What it is here, where that is known. */
  id?: string;
  /** One with the same words at the same place is the same: the first for the first, the second for the second. */
  words?: string;
}

/** A line that is here already, or the order key of a new one. */
export type LinePlace = { id: string; orderKey?: undefined } | { id?: undefined; orderKey: string };

/**
 * Lines that stand together go on doing so: behind the known line that they follow, else before the first known one, or at the end where
 * none is known. Their own keys would mix them with those that are here.
 */
export function placeLines(known: readonly KnownLine[], arriving: readonly ArrivingLine[]): LinePlace[] {
  const taken = new Set(arriving.map(({ id }) => id));
  const idsByWords = new Map<string, string[]>();
  for (const { i, words } of known) if (words !== undefined && !taken.has(i)) listAt(idsByWords, words).push(i);
  const ids = arriving.map(({ id, words }) => id ?? (words === undefined ? undefined : idsByWords.get(words)?.shift()));

  const knownIds = new Set(known.map(({ i }) => i));
  const behind = new Map<string | undefined, number[]>();
  const first = ids.find((id) => id !== undefined && knownIds.has(id));
  let previous = (first === undefined ? known.at(-1) : known[known.findIndex(({ i }) => i === first) - 1])?.i;
  for (const [at, id] of ids.entries()) {
    if (id === undefined) listAt(behind, previous).push(at);
    else if (knownIds.has(id)) previous = id;
  }
  const places = ids.map((id) => ({ id }) as LinePlace);
  const place = (lines: readonly number[], low: string | undefined, high: string | undefined) => {
    const keys = keysBetween(low, high, lines.length);
    lines.forEach((at, i) => {
      places[at] = { orderKey: keys[i]! };
    });
  };
  for (const [i, line] of [undefined, ...known].entries()) {
    const lines = behind.get(line?.i);
    if (lines) place(lines, line?.f, known[i]?.f);
  }
  return places;
}

function listAt<K, V>(lists: Map<K, V[]>, key: K): V[] {
  const list = lists.get(key) ?? [];
  lists.set(key, list);
  return list;
}

/**
 * `nameOf`: what stands for a reference. `hasSameFiles`: a picture that was imported twice has two addresses. Of sounds nothing else is
 * known: one that comes twice is better than one that is missing.
 */
export function wordsOf(
  { key, value }: LineText,
  nameOf: (id: string) => string = (id) => id,
  hasSameFiles = true,
): string {
  const wordsOfItem = (item: RichTextItem): string => {
    if (typeof item === "string") return item;
    if (item.i === RichTextElementKind.TEXT) {
      const { text, [RichTextMark.INLINE_LINK_URL]: address = "" } = item;
      return text + (address.startsWith("http") ? address : "");
    }
    if (item.i === RichTextElementKind.ZIB) return `[[${nameOf(item._id)}]]`;
    if (!hasSameFiles || item.i !== RichTextElementKind.IMAGE) return JSON.stringify(item);
    const { title = "", width = "", height = "" } = item;
    return `[${item.i} ${title} ${width} ${height}]`;
  };
  return [key, value].map((text) => (text ?? []).map(wordsOfItem).join("").trim()).join("\n>> ");
}

/** In their order. */
export async function linesBelow(
  parent: ZibObject,
  wordsOfLines?: (lines: readonly ZibObject[]) => Promise<(string | undefined)[]> | (string | undefined)[],
): Promise<KnownLine[]> {
  const siblings = await parent.getChildrenWithFractionalIndicesAsync();
  if (!wordsOfLines) return siblings;
  const lines = await getZibCollection(parent.owner).findManyAsync(siblings.map(({ i }) => i));
  const all = await wordsOfLines(lines);
  const words = new Map(lines.map(({ _id }, i) => [_id, all[i]]));
  return siblings.map((sibling) => ({ ...sibling, words: words.get(sibling.i) }));
}

import type { AnkiDeck, AnkiPackageSummary, AnkiTag, CardGroup } from "../anki/records.ts";

/** With more cards than this, nothing is chosen at first. */
const MOST_CHOSEN_AT_FIRST = 7500;

/** A row of the list of decks. Without an id it only names what is below it. */
export interface DeckRow {
  id?: string;
  /** The last part of its name. */
  name: string;
  depth: number;
  cardCount: number;
}

/** Decks with cards, below the decks that hold them. */
export function deckRows(decks: readonly AnkiDeck[]): DeckRow[] {
  const paths = decks.filter(({ cardCount }) => cardCount > 0).map((deck) => ({ deck, path: deck.name.split("::") }));
  paths.sort((a, b) => comparePaths(a.path, b.path));
  const rows: DeckRow[] = [];
  let before: string[] = [];
  for (const { deck, path } of paths) {
    const shared = path.findIndex((part, i) => part !== before[i]);
    for (let depth = Math.max(0, shared); depth < path.length - 1; depth++) {
      rows.push({ name: path[depth]!, depth, cardCount: 0 });
    }
    rows.push({ id: deck.id, name: path.at(-1)!, depth: path.length - 1, cardCount: deck.cardCount });
    before = path;
  }
  return rows;
}

function comparePaths(a: readonly string[], b: readonly string[]): number {
  const differs = a.findIndex((part, i) => part !== b[i]);
  if (differs < 0) return a.length - b.length;
  return b[differs] === undefined ? 1 : a[differs]!.localeCompare(b[differs]!);
}

/** Notes without tags come first. */
export function tagRows(tags: readonly AnkiTag[]): AnkiTag[] {
  return tags.toSorted((a, b) => Number(b.name === "") - Number(a.name === "") || a.name.localeCompare(b.name));
}

export function decksChosenAtFirst({ decks }: AnkiPackageSummary): Set<string> {
  const count = decks.reduce((sum, { cardCount }) => sum + cardCount, 0);
  return new Set(count > MOST_CHOSEN_AT_FIRST ? [] : decks.map(({ id }) => id));
}

export function countChosen(
  groups: readonly CardGroup[],
  deckIds: ReadonlySet<string>,
  tags: ReadonlySet<string>,
): { cards: number; withHistory: number } {
  const chosen = groups.filter(
    (group) =>
      deckIds.has(group.deckId) && (group.tags.length > 0 ? group.tags.every((tag) => tags.has(tag)) : tags.has("")),
  );
  return {
    cards: chosen.reduce((sum, { cardCount }) => sum + cardCount, 0),
    withHistory: chosen.reduce((sum, { withHistory }) => sum + withHistory, 0),
  };
}

/** A click with Shift switches all from the last clicked row to this one. */
export function withRange(
  chosen: ReadonlySet<string>,
  rows: readonly (string | undefined)[],
  { from, to, isOn }: { from: number; to: number; isOn: boolean },
): Set<string> {
  const next = new Set(chosen);
  for (const id of rows.slice(Math.min(from, to), Math.max(from, to) + 1)) {
    if (id === undefined) continue;
    if (isOn) next.add(id);
    else next.delete(id);
  }
  return next;
}

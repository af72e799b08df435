import type { ZibType } from "#client/records/stored_codes.ts";
import type { SqlValue } from "#libs/shared/sqlite_wire.ts";
import { type StaticFacts, staticSearchCost } from "./ranking.ts";
import type { ZibSearchInfo } from "./search_info.ts";
import { normalizeSearchQuery } from "./search_words.ts";

/** A row of the table `search_row`. */
export interface StoredRow {
  x: number;
  zib: string;
  alias: string | null;
  /** The row number of the parent, 0 at the top level. */
  parent: number;
  type: ZibType;
  powerup: string | null;
  /** Of `SearchFlag`. */
  flags: number;
  depth: number;
  created: number;
  refs: number;
  tagged: number;
  freq: number;
  freq_time: number;
  /** Nothing while the row has no words to be found by. It still names its descendants' ancestor. */
  bucket: number | null;
  /** Stands for what the row has of its ancestors: while it stays the same, nothing below has to change. */
  above: number;
  /** Texts as people read them, with what references say between `REFERENCE_START` and `REFERENCE_END`. */
  key: string;
  value: string;
  aliases: string | null;
}

export const rowColumns = [
  "x",
  "zib",
  "alias",
  "parent",
  "type",
  "powerup",
  "flags",
  "depth",
  "created",
  "refs",
  "tagged",
  "freq",
  "freq_time",
  "bucket",
  "above",
  "key",
  "value",
  "aliases",
] as const satisfies readonly (keyof StoredRow)[];

/** From values in the order of the columns. */
export function rowOfValues(values: readonly SqlValue[]): StoredRow {
  const row: Record<string, SqlValue> = {};
  for (let index = 0; index < rowColumns.length; index++) row[rowColumns[index]] = values[index];
  return row as unknown as StoredRow;
}

/** Stored: never change one. */
export const SearchFlag = {
  DOCUMENT: 1,
  FOLDER: 2,
  WEBSITE: 4,
  WEBSITE_LINK: 8,
  IN_TEMPLATE: 16,
  NOT_VISIBLE: 32,
} as const;

export const REFERENCE_START = "\ue000";
export const REFERENCE_END = "\ue001";
const references = /\ue000([^\ue000\ue001]*)\ue001/g;

const LONGEST_TEXT_COST = 400;

export const shownText = (text: string) => text.replace(/[\ue000\ue001]/g, "");

/** Makes what the ranking reads from rows that came together with the rows of all their ancestors. */
export class SearchInfoReader {
  readonly rows: ReadonlyMap<number, StoredRow>;
  private readonly textsBelow = new Map<number, TextsAbove>([[0, { own: "", reference: "", path: [] }]]);

  constructor(rows: readonly StoredRow[]) {
    this.rows = new Map(rows.map((row) => [row.x, row]));
  }

  read(row: StoredRow): ZibSearchInfo {
    const above = this.below(row.parent);
    const key = splitReferences(row.key);
    const value = splitReferences(row.value);
    const facts = staticFacts(row);
    // One literal: this runs for a thousand rows at every key.
    return {
      ZIB_ID: row.zib,
      ALIAS_ID: row.alias ?? undefined,
      TYPE: facts.TYPE,
      PARENT: this.rows.get(row.parent)?.zib,
      POWERUP_CODE: row.powerup ?? undefined,
      IS_DOCUMENT: facts.IS_DOCUMENT,
      IS_FOLDER: has(row, SearchFlag.FOLDER),
      IS_WEBSITE: facts.IS_WEBSITE,
      IS_WEBSITE_LINK: facts.IS_WEBSITE_LINK,
      IS_IN_TEMPLATE: has(row, SearchFlag.IN_TEMPLATE),
      IS_NOT_VISIBLE_TO_USER: has(row, SearchFlag.NOT_VISIBLE),
      ZIB_DEPTH: row.depth,
      CREATED_AT: row.created,
      RAW_KEY_TEXT: key.reference ? normalizeSearchQuery(shownText(row.key)) : key.own,
      KEY_NOT_REF_TEXT: key.own,
      KEY_REF_TEXT: key.reference,
      VALUE_NOT_REF_TEXT: value.own,
      VALUE_REF_TEXT: value.reference,
      ancestor_not_ref_text: above.own,
      ancestor_ref_text: above.reference,
      SEARCH_ALIASES_AS_STRING: row.aliases ? normalizeSearchQuery(row.aliases) : "",
      TEXT_COST: facts.TEXT_COST,
      VALUE_TEXT_COST: 200,
      EXTRA_INFO_COST: facts.EXTRA_INFO_COST,
      EMPTY_KEY_NOT_REF: facts.EMPTY_KEY_NOT_REF,
      NUM_REFERENCES: row.refs,
      NUM_TYPE_CHILDREN_LAZY_CACHE: row.tagged,
      REC_FREQ_COUNTER: row.freq,
      REC_FREQ_TIME: row.freq_time,
      shown: { key: row.key, value: row.value, path: above.path },
    };
  }

  /** The row itself or, for one that no outline shows, the nearest above it that can be seen. */
  shownFor(row: StoredRow): StoredRow {
    const parent = has(row, SearchFlag.NOT_VISIBLE) ? this.rows.get(row.parent) : undefined;
    // Depths end a ring of parents.
    return parent && parent.depth < row.depth ? this.shownFor(parent) : row;
  }

  /** What everything directly below a row carries of its ancestors. */
  below(x: number): TextsAbove {
    const known = this.textsBelow.get(x);
    if (known) return known;
    // Two devices can have moved notes into each other: such a ring ends here.
    this.textsBelow.set(x, { own: "", reference: "", path: [] });
    const row = this.rows.get(x);
    const above = row ? this.below(row.parent) : this.below(0);
    const key = splitReferences(row?.key ?? "");
    const texts = row
      ? {
          own: above.own + key.own,
          reference: above.reference + key.reference,
          // The notes that stand for powerups hold others for the program's sake.
          path: row.powerup ? above.path : [...above.path, { zibId: row.zib, text: shownText(row.key) }],
        }
      : above;
    this.textsBelow.set(x, texts);
    return texts;
  }
}

interface TextsAbove {
  own: string;
  reference: string;
  path: { zibId: string; text: string }[];
}

export type RowFacts = Pick<StoredRow, "type" | "flags" | "depth" | "refs" | "tagged" | "key">;

/** The cost of a row that no query changes. */
export function staticCostOf(row: RowFacts): number {
  return staticSearchCost(staticFacts(row));
}

function staticFacts(row: RowFacts): StaticFacts {
  return {
    TYPE: row.type,
    IS_DOCUMENT: has(row, SearchFlag.DOCUMENT),
    IS_WEBSITE: has(row, SearchFlag.WEBSITE),
    IS_WEBSITE_LINK: has(row, SearchFlag.WEBSITE_LINK),
    ZIB_DEPTH: row.depth,
    // Of two names that hold the query, the shorter one is more of a match.
    TEXT_COST: Math.min(row.key.length, LONGEST_TEXT_COST),
    EXTRA_INFO_COST: has(row, SearchFlag.NOT_VISIBLE) ? 1000 : 0,
    EMPTY_KEY_NOT_REF:
      row.key === "" || (row.key[0] === REFERENCE_START && row.key.replace(references, "").trim() === ""),
    NUM_REFERENCES: row.refs,
    NUM_TYPE_CHILDREN_LAZY_CACHE: row.tagged,
  };
}

function has(row: Pick<StoredRow, "flags">, flag: number): boolean {
  return (row.flags & flag) !== 0;
}

interface SplitText {
  own: string;
  reference: string;
}

/** From one key to the next, most rows and what stands above them are the same. */
const splitTexts = new Map<string, SplitText>();
const MOST_SPLIT_TEXTS = 5000;

function splitReferences(text: string): SplitText {
  if (text === "") return { own: "", reference: "" };
  const known = splitTexts.get(text);
  if (known) return known;
  const said = [...text.matchAll(references)].map(([, inner]) => inner);
  const split = {
    own: normalizeSearchQuery(said.length > 0 ? text.replace(references, " ") : text),
    reference: normalizeSearchQuery(said.join(" ")),
  };
  if (splitTexts.size >= MOST_SPLIT_TEXTS) splitTexts.clear();
  splitTexts.set(text, split);
  return split;
}

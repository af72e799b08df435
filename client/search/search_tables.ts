import type { Migration } from "#client/storage/local_store/migrations.ts";
import type { IQuery } from "#libs/shared/sqlite_wire.ts";

/**
 * The index lies in the knowledge base's own database. `search_row` holds what the ranking reads of each note and alias,
 * `search_text` the words. Row ids of the words follow the cost that no query changes, so that the engine meets the best
 * notes first and can stop after a hundred of them, however many there are.
 */

/** Row numbers stay below: those of aliases are the note's, with the place in its list of aliases above 2^32. */
const BUCKET_SIZE = 2 ** 40;
const ALIAS_STEP = 2 ** 32;
const BUCKET_COST = 16;
const LAST_BUCKET = 1023;
/** A much used document at the top level has about this cost. */
const BEST_COST = -6000;

export const searchRowNumber = (note: number, aliasPlace = 0) => note + aliasPlace * ALIAS_STEP;
export const noteOfRow = (row: number) => row % ALIAS_STEP;
export const bucketOf = (cost: number) =>
  Math.min(Math.max(Math.round((cost - BEST_COST) / BUCKET_COST), 0), LAST_BUCKET);
export const wordsRowId = (bucket: number, row: number) => bucket * BUCKET_SIZE + row;
export const rowOfWords = (wordsRow: number) => wordsRow % BUCKET_SIZE;
/** The same in SQL. */
export const ROW_BITS = BUCKET_SIZE - 1;
export const WORDS_OF_ROW = `bucket * ${BUCKET_SIZE} + x`;

/** Every character but the blank belongs to a word: texts are split before they come here. */
const marks = `!"#$%&'()*+,-./:;<=>?@[\\]^_{|}~\``;
const tokenizer = `ascii tokenchars '${marks.replaceAll("'", "''")}'`;

/** Longer words are cut for the query: only beginnings that have an index of their own are found fast. */
export const LONGEST_INDEXED_BEGINNING = 9;
const prefixes = Array.from({ length: LONGEST_INDEXED_BEGINNING }, (_, index) => index + 1).join(" ");

/** Keys in `key_value_store`: every note has had its turn, or those up to a number; up to when all changes are pending or done. */
export const SEEDED = "isInitiallySeeded5";
export const SEEDED_UP_TO = "searchIndexSeededUpTo";
export const NOTED_UP_TO = "searchIndexNotedUpTo";
/** Which graph the rows have their numbers from. One that is built anew gives others. */
export const NUMBERED_BY = "searchIndexNumberedBy";

export function settingOfFlag(key: string, value: number | boolean | string): IQuery {
  const text =
    "INSERT INTO key_value_store (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value";
  return { text, values: [key, String(value)] };
}

/** The number stands in the text: bound, it would be a fraction, which the full-text engine refuses. */
function command(name: string, number: number): IQuery {
  return { text: `INSERT INTO search_text(search_text, rank) VALUES('${name}', ${number})`, values: [] };
}

/** Each batch adds a part to the full-text index. Steps of merging keep them few without ever blocking for long. */
export const mergingStep = (pages: number) => command("merge", pages);
/** So many parts of one size become one. */
export const mergingFrom = (parts: number) => command("usermerge", parts);

/** Afterwards all notes get their turn again. */
export const emptyingOfIndex: IQuery[] = [
  { text: "INSERT INTO search_text(search_text) VALUES('delete-all')", values: [] },
  { text: "DELETE FROM search_row", values: [] },
  { text: "DELETE FROM key_value_store WHERE key IN (?, ?, ?)", values: [SEEDED, SEEDED_UP_TO, NOTED_UP_TO] },
  { text: "DELETE FROM search_pending", values: [] },
];

export const searchMigrations: Migration[] = [
  {
    id: 1200,
    name: "search",
    up: async (transaction) => {
      const texts = [
        `CREATE TABLE search_row (x INTEGER PRIMARY KEY, zib TEXT NOT NULL, alias TEXT, parent INTEGER, type INTEGER,
          powerup TEXT, flags INTEGER, depth INTEGER, created INTEGER, refs INTEGER, tagged INTEGER, freq REAL,
          freq_time INTEGER, bucket INTEGER, above INTEGER, key TEXT, value TEXT, aliases TEXT)`,
        "CREATE INDEX search_row_zib ON search_row (zib)",
        `CREATE VIRTUAL TABLE search_text USING fts5(w, content='', contentless_delete=1, detail=none,
          prefix='${prefixes}', tokenize="${tokenizer.replaceAll('"', '""')}")`,
        // Merging happens in small steps after each batch, never in the middle of one.
        "INSERT INTO search_text(search_text, rank) VALUES('automerge', 0)",
        "CREATE TABLE search_pending (place INTEGER PRIMARY KEY, zib TEXT NOT NULL UNIQUE)",
      ];
      await transaction.run({ type: "usual", values: texts.map((text) => ({ text, values: [] })) });
    },
  },
  {
    id: 1202,
    name: "search fills in large batches",
    up: async (transaction) => {
      // A large batch is one part, and the engine does not merge large parts at once, which takes seconds.
      const values = [command("hashsize", 64 * 2 ** 20), command("crisismerge", 64), ...emptyingOfIndex];
      await transaction.run({ type: "usual", values });
    },
  },
  {
    id: 1203,
    name: "search folds letters that are written in two ways",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
  {
    id: 1204,
    name: "search keeps hints apart from the words beside them",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
  {
    id: 1205,
    name: "search finds names by the signs that keyboards have",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
  {
    id: 1206,
    name: "search takes small and wide signs for the usual ones",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
  {
    id: 1207,
    name: "search finds phrases between readings",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
  {
    id: 1208,
    name: "search finds old Arabic texts as a keyboard writes them",
    up: async (transaction) => {
      await transaction.run({ type: "usual", values: emptyingOfIndex });
    },
  },
];

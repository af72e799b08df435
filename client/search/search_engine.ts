import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { runMigrations } from "#client/storage/local_store/migrations.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { openSQLiteDatabaseLock } from "#client/storage/locks/storage_locks.ts";
import { getOrCreateSQLiteDatabase } from "#client/storage/sqlite/databases.ts";
import type { IQuery, SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import {
  candidateLists,
  listsOfNames,
  listsOfWholeTexts,
  listsWithOneWordLess,
  withinList,
  wordsHandedDown,
} from "./candidate_lists.ts";
import { ROW_BITS, rowOfWords, searchMigrations } from "./search_tables.ts";
import { indexWords } from "./search_words.ts";
import {
  REFERENCE_END,
  REFERENCE_START,
  rowColumns,
  rowOfValues,
  SearchInfoReader,
  type StoredRow,
} from "./stored_rows.ts";

export interface Candidates {
  /** Rows that answer the query. */
  hits: StoredRow[];
  /** A higher limit would find more. */
  isCut: boolean;
  /** These are names that begin with the words. There were enough of them, and nothing else was looked for. */
  areNames?: boolean;
}

/** Only some notes are looked among. */
export interface Scope {
  /** Tests row numbers before any row is read. */
  isMeant(row: number): boolean;
  /** Words that all of them have of their ancestors: the index then names few others. */
  handedDown: readonly string[];
}

/** So few candidates are worth a second look with less of the query. */
const FEW = 40;
/** Numbers alone are cheap: this many are looked at where the index cannot tell the meant notes from others. */
const MANY = 5000;
/** Of those that say all words of a text, the shortest come first. */
const MOST_WITH_WORDS = 100;
const bestWords = (limit = "?") =>
  `SELECT * FROM (SELECT rowid AS id FROM search_text WHERE search_text MATCH ? ORDER BY rowid LIMIT ${limit})`;
// All rows come as one text: making an object of each takes the server longer than finding them.
const columns = rowColumns.map((name) => `r.${name}`).join(", ");
const rowsAsText = `json_group_array(json_array(${columns})) AS found, total_changes() AS written`;

/** Rows above what was found lately: from one key to the next they are mostly the same. */
const MOST_KNOWN = 3000;

/** Reads the search index of one knowledge base. `IndexWriter` writes it, in the heavy worker. */
export class SearchEngine {
  private readonly known = new Map<number, StoredRow>();
  /** How much the server had written to the database when the known rows were read. They hold until it writes again. */
  private knownAt = 0;

  constructor(readonly db: SqlClient) {}

  /** For each way in which rows can answer the words, the `limit` best rows. */
  async candidates(words: readonly string[], limit: number, scope?: Scope, enoughNames = 0): Promise<Candidates> {
    const found =
      enoughNames > 0 && !scope
        ? await this.findNamesFirst(words, limit, enoughNames)
        : await this.findByLists(candidateLists(words), limit, scope);
    const shorterLists = found.hits.length < FEW && !found.areNames ? listsWithOneWordLess(words) : [];
    if (shorterLists.length === 0) return found;
    const more = await this.findByLists(shorterLists, limit, scope);
    const known = new Set(found.hits.map(({ x }) => x));
    return {
      hits: [...found.hits, ...more.hits.filter(({ x }) => !known.has(x))],
      isCut: found.isCut || more.isCut,
    };
  }

  /** The rows of the Zibs with these numbers, in no order. */
  rowsOf(numbers: readonly number[]): Promise<StoredRow[]> {
    return this.readRows("SELECT value FROM json_each(?)", [JSON.stringify(numbers)]);
  }

  /** Has these rows and those of all their ancestors. Each stands in a page of its own in the file: ask for few. */
  async readerOf(rows: readonly StoredRow[]): Promise<SearchInfoReader> {
    const above: StoredRow[] = [];
    const unknown = new Set<number>();
    const seen = new Set([0]);
    for (const { parent } of rows) {
      for (let x = parent; !seen.has(x); ) {
        seen.add(x);
        const row = this.known.get(x);
        if (!row) unknown.add(x);
        else above.push(row);
        x = row?.parent ?? 0;
      }
    }
    if (unknown.size > 0) {
      const read = await this.readRows(
        `WITH RECURSIVE above(x) AS (SELECT value FROM json_each(?)
           UNION SELECT parent FROM above JOIN search_row USING (x) WHERE parent > 0) SELECT x FROM above`,
        [JSON.stringify([...unknown])],
      );
      above.push(...read);
      if (this.known.size > MOST_KNOWN) this.known.clear();
      for (const row of read) this.known.set(row.x, row);
    }
    return new SearchInfoReader([...above, ...rows]);
  }

  /** What everything below this note has of it and of its ancestors. */
  async wordsBelow(note: number): Promise<string[]> {
    const { rows } = await this.readerOf(await this.rowsOf([note]));
    return [...rows.values()].flatMap(({ key }) => wordsHandedDown(key));
  }

  /** The best rows of a whole knowledge base, or of the Zibs with these numbers. */
  async bestRows(limit: number, numbers?: readonly number[]): Promise<Candidates> {
    const hits = numbers
      ? await this.readRows(
          `SELECT x FROM search_row WHERE x IN (SELECT value FROM json_each(?)) AND bucket IS NOT NULL
            ORDER BY bucket, x LIMIT ?`,
          [JSON.stringify(numbers), limit],
        )
      : await this.readRows(`SELECT rowid & ${ROW_BITS} FROM search_text ORDER BY rowid LIMIT ?`, [limit]);
    return { hits, isCut: hits.length >= limit };
  }

  /** The best rows that have one of the texts and nothing else, as far as their length tells. */
  async rowsWithTexts(texts: readonly string[], mostWithWords = MOST_WITH_WORDS): Promise<StoredRow[]> {
    const asked = texts.map((text) => ({ length: [...text].length, words: [...indexWords(text)] }));
    const lists = asked.flatMap(({ length, words }) =>
      words.length > 0 ? listsOfWholeTexts(words).map((list) => ({ length, list })) : [],
    );
    const best = `SELECT x FROM (${bestWords()}) JOIN search_row ON x = id & ${ROW_BITS}
      WHERE length(trim(replace(replace(key, '${REFERENCE_START}', ''), '${REFERENCE_END}', ''))) = ?`;
    if (lists.length === 0) return [];
    return this.readRows(
      lists.map(() => best).join(" UNION "),
      lists.flatMap(({ list, length }) => [list, mostWithWords, length]),
    );
  }

  /** Names that begin with the words come before everything else. Where there are enough, the rest of the index is left unread. */
  private async findNamesFirst(words: readonly string[], limit: number, enough: number): Promise<Candidates> {
    const names = listsOfNames(words);
    const lists = candidateLists(words);
    if (names.length === 0) return this.findByLists(lists, limit);
    const begun = `SELECT x FROM (${bestWords()}) JOIN search_row ON x = id & ${ROW_BITS} WHERE key LIKE ?`;
    const others = bestWords("(SELECT most FROM others)");
    const reply = await this.query({
      text: `SELECT * FROM (
        WITH begun(x) AS MATERIALIZED (${names.map(() => begun).join(" UNION ")}),
          others(most) AS MATERIALIZED (SELECT iif(count(*) < ?, ?, 0) FROM begun)
        SELECT ${rowsAsText}, (SELECT most FROM others) AS most FROM search_row r
          WHERE x IN (SELECT x FROM begun UNION SELECT id & ${ROW_BITS} FROM (${lists.map(() => others).join(" UNION ")})))`,
      values: [...names.flatMap(({ list, beginning }) => [list, limit, `${beginning}%`]), enough, limit, ...lists],
    });
    const hits = this.toRows(reply);
    return { hits, isCut: hits.length >= limit, areNames: reply[0].most === 0 };
  }

  private async findByLists(lists: readonly string[], limit: number, scope?: Scope): Promise<Candidates> {
    const rowIds = (count: number) => ({
      text: lists.map(() => bestWords()).join(" UNION "),
      values: lists.flatMap((match) => [withinList(match, scope?.handedDown ?? []), count]),
    });
    if (!scope) {
      const { text, values } = rowIds(limit);
      const hits = await this.readRows(`SELECT DISTINCT id & ${ROW_BITS} FROM (${text})`, values);
      // No list was full when there are fewer rows in all.
      return { hits, isCut: hits.length >= limit };
    }
    const many = scope.handedDown.length > 0 ? limit : Math.max(limit, MANY);
    const best = (await this.query(rowIds(many))).map(({ id }) => id as number).sort((one, other) => one - other);
    const meant = best.map(rowOfWords).filter(scope.isMeant);
    const hits = await this.rowsOf(meant.slice(0, limit * lists.length));
    return { hits, isCut: best.length >= many || meant.length > limit * lists.length };
  }

  /** `numbers`: a statement that answers row numbers. */
  private async readRows(numbers: string, values: SqlValue[]): Promise<StoredRow[]> {
    return this.toRows(
      await this.query({ text: `SELECT ${rowsAsText} FROM search_row r WHERE x IN (${numbers})`, values }),
    );
  }

  private toRows([{ found, written }]: SqlRow[]): StoredRow[] {
    if (written !== this.knownAt) this.known.clear();
    this.knownAt = written as number;
    return (JSON.parse(found as string) as SqlValue[][]).map(rowOfValues);
  }

  /** Statements begin with SELECT so that they are sent again when the server was restarted. */
  private async query(query: IQuery): Promise<SqlRow[]> {
    return (await this.db.run({ type: "usual", values: [query] }))[0];
  }
}

const engines = new PromiseMap<string, SearchEngine>();

/** Opened once for each knowledge base and thread. */
export function getSearchEngine(knowledgeBaseId: KnowledgeBaseId): Promise<SearchEngine> {
  const name = getDatabaseName(knowledgeBaseId);
  return engines.getOrAsk(name, () => open(name));
}

async function open(databaseName: string): Promise<SearchEngine> {
  const { db } = await getOrCreateSQLiteDatabase(databaseName, "getSearchEngine");
  await runMigrations(db, searchMigrations, { lockFn: (run) => openSQLiteDatabaseLock.withLock(run) });
  return new SearchEngine(db);
}

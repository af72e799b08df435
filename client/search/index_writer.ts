import { captureException } from "#client/diagnostics/error_reporter.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { runRepeatableTransaction } from "#client/storage/local_store/transaction.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { IQuery, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { NoteTexts, type StoredNote } from "./note_texts.ts";
import { type IndexedRow, rowsOfNote } from "./row_builder.ts";
import { WORDS_OF_ROW, wordsRowId } from "./search_tables.ts";
import { rowColumns, type StoredRow } from "./stored_rows.ts";

const insertRow = `INSERT INTO search_row (${rowColumns.join(", ")}) VALUES (${rowColumns.map(() => "?").join(", ")})`;
/** Steps of merging after each batch, so that the parts of the full-text index stay few without ever blocking for long. */
const MERGED_PAGES = 64;

/**
 * Brings the rows of notes in line with what is stored of them. What it writes in one transaction may be written twice: a
 * restart of the database server in between does no harm.
 */
export class IndexWriter {
  private readonly texts: NoteTexts;

  constructor(
    private readonly db: SqlClient,
    private readonly graph: TinyGraph,
  ) {
    this.texts = new NoteTexts(db);
  }

  /**
   * Notes that hold something of these, as those below them and those that refer to them do, are pending afterwards.
   * `isFirstTime`: all notes of the knowledge base get their turn anyway.
   */
  async update(zibIds: readonly string[], isFirstTime: boolean): Promise<void> {
    const before = await this.storedRows(zibIds);
    const notes = await this.texts.read(zibIds, (x) => this.graph.graph.forest.path(x));
    const changed: IndexedRow[] = [];
    const concerned: number[] = [];
    const outdated = new Set(before.keys());
    for (const note of notes) {
      const old = before.get(note.id) ?? [];
      const rows = this.rowsOf(note, old[0]);
      if (isSame(old, rows)) outdated.delete(note.id);
      else changed.push(...rows);
      if (rows.length > 0 && !isFirstTime) concerned.push(...this.concernedBy(old[0], rows[0]));
    }
    await runRepeatableTransaction(this.db, [
      ...removal("zib", [...outdated]),
      // Another note may have had the number before.
      ...removal(
        "x",
        changed.map(({ x }) => x),
      ),
      ...changed.map((row) => ({ text: insertRow, values: rowColumns.map((name) => row[name] as SqlValue) })),
      ...insertionOfWords(changed),
      ...(changed.length > 0 ? [mergeStep] : []),
      {
        text: "DELETE FROM search_pending WHERE zib IN (SELECT value FROM json_each(?))",
        values: [JSON.stringify(zibIds)],
      },
      ...(concerned.length > 0 ? [addPending(`${X_NUMBER_ID} IN (SELECT value FROM json_each(?))`, concerned)] : []),
    ]);
  }

  forgetTexts(): void {
    this.texts.forgetAll();
  }

  private rowsOf(note: StoredNote, old: StoredRow | undefined): IndexedRow[] {
    try {
      return rowsOfNote(note, this.graph, this.texts, { freq: old?.freq ?? 0, freq_time: old?.freq_time ?? 0 });
    } catch (error) {
      // One damaged note must not keep all others out of the index.
      captureException(error);
      return [];
    }
  }

  private concernedBy(old: StoredRow | undefined, next: StoredRow): readonly number[] {
    const { graph } = this.graph;
    const isRenamed = old?.key !== next.key;
    const below = isRenamed || old.above !== next.above ? graph.forest.unorderedChildren(next.x) : [];
    const referring =
      old && (isRenamed || old.aliases !== next.aliases)
        ? [LinkType.BACK_KEY_REFERENCE, LinkType.BACK_VALUE_REFERENCE].flatMap((type) => graph.linkedZibs(next.x, type))
        : [];
    return [...below, ...referring];
  }

  /** Each note's own row first, then those of its aliases. */
  private async storedRows(zibIds: readonly string[]): Promise<Map<string, StoredRow[]>> {
    const text = `SELECT ${rowColumns.join(", ")} FROM search_row WHERE zib IN (SELECT value FROM json_each(?)) ORDER BY x`;
    const [rows] = await this.db.run({ type: "usual", values: [{ text, values: [JSON.stringify(zibIds)] }] });
    const rowsById = new Map<string, StoredRow[]>();
    for (const row of rows as unknown as StoredRow[]) {
      const known = rowsById.get(row.zib);
      if (known) known.push(row);
      else rowsById.set(row.zib, [row]);
    }
    return rowsById;
  }
}

/** `condition`: which notes, as SQL on their stored rows. */
function addPending(condition: string, list: readonly (string | number)[]): IQuery {
  const text = `INSERT OR IGNORE INTO search_pending (zib) SELECT _id FROM quanta WHERE ${condition}`;
  return { text, values: [JSON.stringify(list)] };
}

const mergeStep: IQuery = {
  text: `INSERT INTO search_text(search_text, rank) VALUES('merge', ${MERGED_PAGES})`,
  values: [],
};

function removal(column: "zib" | "x", keys: readonly (string | number)[]): IQuery[] {
  if (keys.length === 0) return [];
  const isNamed = `${column} IN (SELECT value FROM json_each(?))`;
  const values = [JSON.stringify(keys)];
  return [
    {
      text: `DELETE FROM search_text WHERE rowid IN (SELECT ${WORDS_OF_ROW} FROM search_row WHERE ${isNamed} AND bucket IS NOT NULL)`,
      values,
    },
    { text: `DELETE FROM search_row WHERE ${isNamed}`, values },
  ];
}

/** In the order of the full-text index, which is a fifth faster. */
function insertionOfWords(rows: readonly IndexedRow[]): IQuery[] {
  return rows
    .filter(({ bucket }) => bucket !== null)
    .map(({ bucket, x, words }) => ({ rowId: wordsRowId(bucket!, x), words }))
    .sort((one, other) => one.rowId - other.rowId)
    .map(({ rowId, words }) => ({ text: "INSERT INTO search_text (rowid, w) VALUES (?, ?)", values: [rowId, words] }));
}

function isSame(old: readonly StoredRow[], rows: readonly IndexedRow[]): boolean {
  return (
    old.length === rows.length && old.every((row, index) => rowColumns.every((name) => row[name] === rows[index][name]))
  );
}

import { dequal } from "dequal";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { runAllInTransaction, runRepeatableTransaction } from "#client/storage/local_store/transaction.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { IQuery, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { NoteTexts, type StoredNote } from "./note_texts.ts";
import { countLinksTo, type IndexedRow, type Recency, RowBuilder } from "./row_builder.ts";
import { mergingStep, WORDS_OF_ROW, wordsRowId } from "./search_tables.ts";
import { rowColumns, SearchFlag, type StoredRow } from "./stored_rows.ts";

const insertRow = `INSERT INTO search_row (${rowColumns.join(", ")}) VALUES (${rowColumns.map(() => "?").join(", ")})`;
/** However few rows were written. */
const FEWEST_MERGED_PAGES = 64;
const NEVER_CHOSEN: Recency = { freq: 0, freq_time: 0 };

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

  /** Notes that hold something of these, as those below them and those that refer to them do, are pending afterwards. */
  async update(zibIds: readonly string[]): Promise<void> {
    const before = await this.storedRows(zibIds);
    const notes = await this.texts.read("_id", zibIds, this.pathOf);
    const builder = new RowBuilder(this.graph.graph, this.texts);
    const changed: IndexedRow[] = [];
    const concerned = new Set(await this.miscountedBy(notes));
    const outdated = new Set(before.keys());
    for (const note of notes) {
      const old = before.get(note.id) ?? [];
      const rows = rowsOf(builder, note, old[0]);
      if (isSame(old, rows)) outdated.delete(note.id);
      else changed.push(...rows);
      if (rows.length > 0) for (const number of this.concernedBy(old[0], rows[0])) concerned.add(number);
    }
    await runRepeatableTransaction(this.db, [
      ...removal("zib", [...outdated]),
      ...insertionOf(changed),
      ...(changed.length > 0 ? [mergingAfter(changed)] : []),
      {
        text: "DELETE FROM search_pending WHERE zib IN (SELECT value FROM json_each(?))",
        values: [JSON.stringify(zibIds)],
      },
      ...(concerned.size > 0 ? [addPending([...concerned])] : []),
    ]);
  }

  /** Of the notes with these numbers, those that the index does not hold. `update` keeps the others current. */
  async readUnlisted(numbers: readonly number[]): Promise<StoredNote[]> {
    const listed = new Set((await this.rowsNumbered("x", numbers)).map(({ x }) => x));
    return this.texts.read(
      X_NUMBER_ID,
      numbers.filter((number) => !listed.has(number)),
      this.pathOf,
    );
  }

  /** In slices: the worker has edits to write meanwhile. */
  async rowsOfNew(notes: readonly StoredNote[]): Promise<IndexedRow[]> {
    const builder = new RowBuilder(this.graph.graph, this.texts);
    const slices = new TimeSlices();
    const rows: IndexedRow[] = [];
    for (const note of notes) {
      rows.push(...rowsOf(builder, note, undefined));
      await slices.pause();
    }
    return rows;
  }

  /** The merging is a transaction of its own, so that others get their turn before it. */
  async add(rows: readonly IndexedRow[], together: IQuery): Promise<void> {
    await runRepeatableTransaction(this.db, [...insertionOf(rows), together]);
    await runRepeatableTransaction(this.db, [mergingAfter(rows)]);
  }

  /** The fewer parts the index has, the faster it is searched. Answers whether there was anything to merge. */
  async mergeFurther(): Promise<boolean> {
    const count = { text: "SELECT total_changes() AS changes", values: [] };
    const [[before], , [after]] = await runAllInTransaction(this.db, [count, mergingStep(FEWEST_MERGED_PAGES), count]);
    // The command itself is one.
    return (after.changes as number) - (before.changes as number) > 1;
  }

  forgetTexts(): void {
    this.texts.forgetAll();
  }

  private readonly pathOf = (x: number) => this.graph.graph.forest.path(x);

  private concernedBy(old: StoredRow | undefined, next: StoredRow): readonly number[] {
    const { graph } = this.graph;
    const isRenamed = old?.key !== next.key;
    const below = isRenamed || old.above !== next.above ? graph.forest.unorderedChildren(next.x) : [];
    const referring =
      isRenamed || old.aliases !== next.aliases
        ? [LinkType.BACK_KEY_REFERENCE, LinkType.BACK_VALUE_REFERENCE].flatMap((type) => graph.linkedZibs(next.x, type))
        : [];
    // With a document in it, a document is a folder.
    const isDocument = (row?: StoredRow) => ((row?.flags ?? 0) & SearchFlag.DOCUMENT) !== 0;
    const hasMoved = old?.parent !== next.parent && isDocument(next);
    const around = hasMoved || isDocument(old) !== isDocument(next) ? [old?.parent ?? 0, next.parent] : [];
    return [...below, ...referring, ...around];
  }

  /** What these name or are tagged with ranks by how many do so. */
  private async miscountedBy(notes: readonly StoredNote[]): Promise<number[]> {
    const { graph } = this.graph;
    const linkTypes = [LinkType.KEY_REFERENCE, LinkType.VALUE_REFERENCE, LinkType.TAG];
    const linked = new Set(notes.flatMap(({ x }) => linkTypes.flatMap((type) => graph.linkedZibs(x, type))));
    return (await this.rowsNumbered("x, refs, tagged", [...linked]))
      .filter(({ x, refs, tagged }) => !dequal({ refs, tagged }, countLinksTo(x, graph)))
      .map(({ x }) => x);
  }

  private async rowsNumbered(columns: string, numbers: readonly number[]): Promise<StoredRow[]> {
    if (numbers.length === 0) return [];
    const text = `SELECT ${columns} FROM search_row WHERE x IN (SELECT value FROM json_each(?))`;
    const [rows] = await this.db.run({ type: "usual", values: [{ text, values: [JSON.stringify(numbers)] }] });
    return rows as unknown as StoredRow[];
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

function rowsOf(builder: RowBuilder, note: StoredNote, old: StoredRow | undefined): IndexedRow[] {
  try {
    return builder.rowsOf(note, old ? { freq: old.freq, freq_time: old.freq_time } : NEVER_CHOSEN);
  } catch (error) {
    // One damaged note must not keep all others out of the index.
    captureException(error);
    return [];
  }
}

function addPending(numbers: readonly number[]): IQuery {
  const text = `INSERT OR IGNORE INTO search_pending (zib)
    SELECT _id FROM quanta WHERE ${X_NUMBER_ID} IN (SELECT value FROM json_each(?))`;
  return { text, values: [JSON.stringify(numbers)] };
}

function insertionOf(rows: readonly IndexedRow[]): IQuery[] {
  return [
    // Another note may have had the number before.
    ...removal(
      "x",
      rows.map(({ x }) => x),
    ),
    ...rows.map((row) => ({ text: insertRow, values: rowColumns.map((name) => row[name] as SqlValue) })),
    ...insertionOfWords(rows),
  ];
}

/** Four rows fill about a page, and each page is merged more than once. */
function mergingAfter(rows: readonly IndexedRow[]): IQuery {
  return mergingStep(Math.max(FEWEST_MERGED_PAGES, Math.ceil(0.6 * rows.length)));
}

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

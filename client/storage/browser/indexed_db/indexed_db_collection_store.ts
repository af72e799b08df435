/*
 * Reads and writes the documents of one table as rows of an object store that all tables share.
 * Every key starts with the table name, so each range has to begin with it. Questions about an
 * indexed field go to its index where they can; others read the table page by page and filter the
 * decoded documents. Writes turn a document into a row first and then put the row, either at once
 * or as an item that a later transaction runs together with others.
 */
import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { ClientDatabaseStore, TransactionItem } from "../../local_store/client_database_store.ts";
import { storableOnly } from "../../local_store/row_writes.ts";
import { decodeStoredRow, encodeDocument } from "../../local_store/stored_row.ts";
import { changeRow, indexedColumns, keysBelow, type Row, type RowStore } from "./row_store.ts";

const ROWS_PER_PAGE = 1000;

/** A table of documents in IndexedDB. It writes documents whole, whichever fields have changed. */
export class IndexedDbCollectionStore implements ClientDatabaseStore {
  constructor(
    readonly tableName: string,
    private readonly rows: RowStore,
    /** Sees every document that is read. */
    private readonly onRead: (document: StoredDocument) => void = () => {},
  ) {}

  fetchAll(): Promise<StoredDocument[]> {
    return this.scan(() => true);
  }

  async *readParts(): AsyncGenerator<StoredDocument[]> {
    for await (const page of this.pages()) yield this.decode(page);
  }

  async findOne(id: string): Promise<StoredDocument | undefined> {
    return (await this.bulkGet([id]))[0];
  }

  async get(selector: Record<string, unknown>): Promise<StoredDocument | undefined> {
    const conditions = Object.entries(selector);
    if (conditions.length === 0) return undefined;
    // One indexed field is enough to narrow the candidates; the other conditions are checked in
    // memory. An empty selector has already answered nothing instead of the whole table.
    const [property, value] = conditions.find(([field]) => isIndexed(field)) ?? conditions[0]!;
    const candidates = await this.wherePropertyEquals(property, value);
    return candidates.find((document) => conditions.every(([field, wanted]) => has(document, field, wanted)));
  }

  async bulkGet(ids: string[]): Promise<StoredDocument[]> {
    // Duplicates are dropped, and ids without a row leave no gap, so the answer can be shorter
    // than the question.
    return this.decode(await this.rowsById([...new Set(ids)]));
  }

  async bulkGetFromNumberIds(numberIds: number[]): Promise<StoredDocument[]> {
    return this.decode(await this.rowsByNumberId([...new Set(numberIds)]));
  }

  async bulkGetStringIdsFromNumberIds(numberIds: number[]): Promise<(string | null)[]> {
    // Here duplicates and gaps stay: for [7, 7, 9] without a row for 9 the answer is the same id
    // twice and then null.
    return (await this.rowsByNumberId(numberIds)).map((row) => row?._id ?? null);
  }

  async wherePropertyEquals(property: string, value: unknown): Promise<StoredDocument[]> {
    const isKey = typeof value === "string" || typeof value === "number";
    // A row with null in the column is not in the index, and a boolean is no valid key, so such
    // values need the scan.
    if (!isKey || !isIndexed(property)) return this.scan((document) => has(document, property, value));
    return this.decode(await this.rowsIn(property, keysBelow([this.tableName, value])));
  }

  async wherePropertyIsGreaterThan(
    property: string,
    value: number,
    inclusive: boolean,
    limit?: number,
  ): Promise<StoredDocument[]> {
    if (isIndexed(property)) {
      // Index keys are [table, value, id]. For the value 5, [table, 5] sorts before [table, 5,
      // "a"], so 5 is included; [table, 5, []] sorts after every id, so the range starts at the
      // next number. The upper end leaves out texts, which sort after numbers.
      const from = inclusive ? [this.tableName, value] : [this.tableName, value, []];
      return this.decode(await this.rowsIn(property, IDBKeyRange.bound(from, [this.tableName, Infinity]), limit));
    }
    const found = await this.scan(
      ({ [property]: own }) => typeof own === "number" && (inclusive ? own >= value : own > value),
    );
    return found.sort((one, other) => one[property] - other[property]).slice(0, limit);
  }

  async greatestNumber(property: string): Promise<number> {
    if (!isIndexed(property)) {
      return (await this.wherePropertyIsGreaterThan(property, -Infinity, true)).at(-1)?.[property] ?? 0;
    }
    const numbers = IDBKeyRange.bound([this.tableName], [this.tableName, Infinity]);
    // Walks from the upper end and opens only the first key, without reading a row: the key
    // [table, 42, "a"] answers 42.
    const [last] = await this.rows.read((rows) => [rows.index(property).openKeyCursor(numbers, "prev")]);
    return last ? (last.key as [number, number])[1] : 0;
  }

  async count(): Promise<number> {
    return (await this.rows.read((rows) => [rows.count(keysBelow([this.tableName]))]))[0]!;
  }

  async primaryKeys(): Promise<string[]> {
    const [keys] = await this.rows.read((rows) => [rows.getAllKeys(keysBelow([this.tableName]))]);
    return (keys as [string, string][]).map(([, id]) => id);
  }

  async idsWithoutRow(ids: string[]): Promise<string[]> {
    const keys = await this.rows.read((rows) => ids.map((id) => rows.getKey([this.tableName, id])));
    return ids.filter((_, index) => !keys[index]);
  }

  upsert(document: StoredDocument): Promise<void> {
    const row = this.toRow(document);
    return this.rows.write((rows) => rows.put(row));
  }

  insertIfAbsent(document: StoredDocument): Promise<void> {
    const row = this.toRow(document);
    return this.rows.write((rows) => changeRow(rows, [row.table, row._id], (stored) => (stored ? undefined : row)));
  }

  clear(): Promise<void> {
    return this.rows.write((rows) => rows.delete(keysBelow([this.tableName])));
  }

  readonly builder = {
    bulkPut: (documents: StoredDocument[]): TransactionItem => {
      // The rows are built now, not when the transaction runs. Documents for which storableOnly
      // answers nothing are left out.
      const frozen = documents.flatMap(
        (document) => storableOnly(this.tableName, document, () => this.toRow(document)) ?? [],
      );
      return indexedDbTransactionItem((rows) => {
        for (const row of frozen) rows.put(row);
      });
    },
    bulkDelete: (ids: string[]): TransactionItem =>
      indexedDbTransactionItem((rows) => {
        for (const id of ids) rows.delete([this.tableName, id]);
      }),
    update: ({ newVal }: { newVal: StoredDocument }): TransactionItem => this.builder.bulkPut([newVal]),
  };

  /** One entry for each id, in order. */
  rowsById(ids: string[]): Promise<(Row | undefined)[]> {
    return this.rows.read((rows) => ids.map((id) => rows.get([this.tableName, id])));
  }

  async rowsIn(column: string, range: IDBKeyRange, limit?: number): Promise<Row[]> {
    return (await this.rows.read((rows) => [rows.index(column).getAll(range, limit)]))[0]!;
  }

  /** All rows by id, a page at a time. */
  async *pages(): AsyncGenerator<Row[]> {
    for (let lastId: string | undefined; ; ) {
      const range = keysBelow([this.tableName], lastId);
      const page = (await this.rows.read<Row[]>((rows) => [rows.getAll(range, ROWS_PER_PAGE)]))[0]!;
      yield page;
      // A short page is the last. 2500 rows come as 1000, 1000 and 500; 2000 rows as two full
      // pages and an empty one; an empty table as one empty page.
      if (page.length < ROWS_PER_PAGE) return;
      // Continuing after an id instead of a count keeps the place when rows are added or deleted
      // between pages, since each page is a transaction of its own.
      lastId = page.at(-1)!._id;
    }
  }

  private rowsByNumberId(numberIds: number[]): Promise<(Row | undefined)[]> {
    return this.rows.read((rows) =>
      numberIds.map((numberId) => rows.index(X_NUMBER_ID).get(keysBelow([this.tableName, numberId]))),
    );
  }

  private async scan(isWanted: (document: StoredDocument) => boolean): Promise<StoredDocument[]> {
    const found: StoredDocument[] = [];
    for await (const page of this.pages()) found.push(...this.decode(page).filter(isWanted));
    return found;
  }

  private decode(rows: (Row | undefined)[]): StoredDocument[] {
    const documents = rows.flatMap((row) => (row ? [decodeStoredRow(row)] : []));
    for (const document of documents) this.onRead(document);
    return documents;
  }

  private toRow(document: StoredDocument): Row {
    const values = Object.fromEntries(indexedColumns.map((column) => [column.name, column.valueOf(document)]));
    // These come after the columns, so a column of the same name cannot replace them.
    return { ...values, table: this.tableName, _id: document._id, doc: encodeDocument(document) };
  }
}

export function indexedDbTransactionItem(run: (rows: IDBObjectStore) => void): TransactionItem {
  return { type: "indexedDb", run };
}

function isIndexed(property: string): boolean {
  return indexedColumns.some(({ name }) => name === property);
}

function has(document: StoredDocument, field: string, value: unknown): boolean {
  // A missing field, undefined and null count as equal.
  return (document[field] ?? null) === (value ?? null);
}

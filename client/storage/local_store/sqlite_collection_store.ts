/*
 * Reads and writes the documents of one SQLite table through a SqlClient. Reads of whole documents
 * pass their clauses to one private method, which selects the rows, decodes them and shows each to
 * onRead; reads of ids, counts or single fields query directly and skip that step. Upserts,
 * inserts and clearing run at once, whereas the builder only makes statements, which the caller
 * runs in a transaction. Property names enter the SQL text through propertyExpression, while
 * values are bound.
 */
import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { IQuery, SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import type { BulkPutOptions, ClientDatabaseStore, TransactionItem } from "./client_database_store.ts";
import type { DocumentPart } from "./document_part.ts";
import { propertyExpression, tableIdentifier } from "./property_expression.ts";
import { RowWrites } from "./row_writes.ts";
import type { SqlClient } from "./sql_client.ts";
import { decodeStoredRow } from "./stored_row.ts";
import { type ValueColumn, valueColumnsOf } from "./table_columns.ts";

/**
 * Also the sign of the end: a page with fewer rows than this is the last one.
 */
const ROWS_PER_PAGE = 1000;
const ROWS_PER_ORDERED_PAGE = 10_000;

/** A table of documents in SQLite: their ids, their number ids and their JSON texts. */
export class SqliteCollectionStore implements ClientDatabaseStore {
  readonly tableName: string;
  private readonly columns: ValueColumn[];
  private readonly writes: RowWrites;

  constructor(
    tableName: string,
    private readonly client: SqlClient,
    /** Sees every document that is read. */
    private readonly onRead: (document: StoredDocument) => void = () => {},
  ) {
    this.tableName = tableIdentifier(tableName);
    this.columns = valueColumnsOf(tableName);
    this.writes = new RowWrites(tableName);
  }

  async fetchAll(): Promise<StoredDocument[]> {
    return this.readPages("", []);
  }

  /**
   * Loads the reader of parts on first use. onRead is shown these partial documents too, before
   * their page is handed on.
   */
  async *readParts(part: DocumentPart): AsyncGenerator<StoredDocument[]> {
    const { readPartsOfRows } = await import("./document_part.ts");
    for await (const documents of readPartsOfRows(this.tableName, (query) => this.query(query, true), part)) {
      for (const document of documents) this.onRead(document);
      yield documents;
    }
  }

  async findOne(id: string): Promise<StoredDocument | undefined> {
    return (await this.read("WHERE _id = ?", [id]))[0];
  }

  /**
   * An empty selector finds nothing rather than an arbitrary row. When several rows match, the one
   * with the smallest id is returned.
   */
  async get(selector: Record<string, unknown>): Promise<StoredDocument | undefined> {
    const conditions = Object.entries(selector).map(([property, value]) => this.equals(property, value));
    if (conditions.length === 0) return undefined;
    const where = conditions.map(({ text }) => text).join(" AND ");
    const values = conditions.flatMap((condition) => condition.values);
    return (await this.read(`WHERE ${where} ORDER BY _id LIMIT 1`, values))[0];
  }

  /**
   * All ids travel as one bound JSON text, so the statement stays the same for any number of them.
   * Missing ids are left out and the order of ids is not kept, so callers must match results by
   * _id.
   */
  async bulkGet(ids: string[]): Promise<StoredDocument[]> {
    if (ids.length === 0) return [];
    return this.read("WHERE _id IN (SELECT value FROM json_each(?))", [JSON.stringify(ids)]);
  }

  async bulkGetFromNumberIds(numberIds: number[]): Promise<StoredDocument[]> {
    if (numberIds.length === 0) return [];
    return this.read(`WHERE ${X_NUMBER_ID} IN (SELECT value FROM json_each(?))`, [JSON.stringify(numberIds)]);
  }

  /**
   * Answers by position, with null where no row has the number. Repeated numbers are looked up
   * once and answered at each place. If several rows share a number, the one read last wins.
   */
  async bulkGetStringIdsFromNumberIds(numberIds: number[]): Promise<(string | null)[]> {
    if (numberIds.length === 0) return [];
    const rows = await this.query({
      text: `SELECT _id, ${X_NUMBER_ID} AS numberId FROM ${this.tableName} WHERE ${X_NUMBER_ID} IN (SELECT value FROM json_each(?))`,
      values: [JSON.stringify([...new Set(numberIds)])],
    });
    const idsByNumber = new Map(rows.map(({ _id, numberId }) => [numberId as number, _id as string]));
    return numberIds.map((numberId) => idsByNumber.get(numberId) ?? null);
  }

  async wherePropertyEquals(property: string, value: unknown): Promise<StoredDocument[]> {
    const { text, values } = this.equals(property, value);
    return this.readPages(text, values);
  }

  wherePropertyIsGreaterThan(
    property: string,
    value: number,
    inclusive: boolean,
    limit?: number,
    ordered = false,
  ): Promise<StoredDocument[]> {
    return this.wherePropertyIsLessOrGreaterThan(property, value, inclusive, limit, ordered, true);
  }

  /** In order: away from the value, and then by id. */
  async wherePropertyIsLessOrGreaterThan(
    property: string,
    value: number,
    inclusive: boolean,
    limit: number | undefined,
    ordered: boolean,
    greater: boolean,
  ): Promise<StoredDocument[]> {
    const field = propertyExpression(property, this.columns);
    const isBeyond = greater ? ">" : "<";
    // Texts sort after all numbers; those that stand for absent values are not meant.
    const isNumber = `${field} < ''`;
    const order = ordered ? `ORDER BY ${field} ${greater ? "ASC" : "DESC"}, _id` : "";
    // A limit of -1 means none in SQLite, so an unordered read without a limit comes as a single
    // answer.
    const pageSize = limit ?? (ordered ? ROWS_PER_ORDERED_PAGE : -1);
    const found = await this.read(
      `WHERE ${field} ${isBeyond}${inclusive ? "=" : ""} ? AND ${isNumber} ${order} LIMIT ${pageSize}`,
      [value],
    );
    // Comparing pairs needs both parts to rise, but downwards the value falls while the id still
    // rises. Negating the value cures that: after a page that ends at (100, "010019"), the next
    // takes -100 with a greater id, and then -19, which is greater than -100.
    const sign = greater ? "" : "-";
    let page = found;
    // At first page and found are the same array. Page is replaced before found grows, so its
    // length is still that of the last answer. A given limit is met by the first read.
    while (limit === undefined && ordered && page.length === pageSize) {
      const last = page.at(-1)!;
      page = await this.read(
        `WHERE (${sign}${field}, _id) > (${sign}?, ?) AND ${isNumber} ${order} LIMIT ${pageSize}`,
        [last[property], last._id],
      );
      for (const document of page) found.push(document);
    }
    return found;
  }

  /** For each row the values of some properties, ordered by them. */
  async getOrderedFields(properties: string[]): Promise<SqlValue[][]> {
    const fields = properties.map((property) => propertyExpression(property, this.columns));
    // Aliases by position give each value a key in the row, since a field may be a whole
    // json_extract expression.
    const named = fields.map((field, index) => `${field} AS field${index}`);
    const text = `SELECT ${named.join(", ")} FROM ${this.tableName} ORDER BY ${fields.join(", ")}`;
    const rows = await this.query({ text, values: [] });
    return rows.map((row) => fields.map((_, index) => row[`field${index}`]!));
  }

  /** For each row that has a text in the property: that text and the row's id. */
  async idsByText(property: string): Promise<[text: string, id: string][]> {
    const field = propertyExpression(property, this.columns);
    // Every text is at least '', whereas numbers sort below it and NULL matches nothing.
    const text = `SELECT ${field} AS text, _id FROM ${this.tableName} WHERE ${field} >= ''`;
    return (await this.query({ text, values: [] })).map((row) => [row.text as string, row._id as string]);
  }

  async greatestNumber(property: string): Promise<number> {
    const field = propertyExpression(property, this.columns);
    const text = `SELECT max(${field}) AS greatest FROM ${this.tableName} WHERE ${field} < ''`;
    const greatest = (await this.query({ text, values: [] }))[0]!.greatest;
    // The maximum of no rows is NULL, so 0 also stands for a table without any number in the
    // property.
    return (greatest as number | null) ?? 0;
  }

  async count(): Promise<number> {
    const [row] = await this.query({ text: `SELECT count(*) AS count FROM ${this.tableName}`, values: [] });
    return row!.count as number;
  }

  async primaryKeys(): Promise<string[]> {
    const rows = await this.query({ text: `SELECT _id FROM ${this.tableName}`, values: [] });
    return rows.map(({ _id }) => _id as string);
  }

  /**
   * Keeps repeated ids: one given twice without a row is returned twice.
   */
  async idsWithoutRow(ids: string[]): Promise<string[]> {
    const rows = await this.query({
      text: `SELECT value FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM ${this.tableName} WHERE _id = value)`,
      values: [JSON.stringify(ids)],
    });
    return rows.map(({ value }) => value as string);
  }

  async upsert(document: StoredDocument): Promise<void> {
    await this.query(this.writes.putWhole(document));
  }

  async insertIfAbsent(document: StoredDocument): Promise<void> {
    await this.query(this.writes.insertIfAbsent(document));
  }

  async clear(): Promise<void> {
    await this.query({ text: `DELETE FROM ${this.tableName}`, values: [] });
  }

  /**
   * The initializer runs before the constructor body has set writes. That works because the
   * functions read it only when they are called.
   */
  readonly builder = {
    bulkPut: (documents: StoredDocument[], options: BulkPutOptions = {}): TransactionItem => ({
      type: "sql",
      queries: this.writes.putAll(documents, options.changedFields),
    }),
    // An empty list makes an item without statements.
    bulkDelete: (ids: string[]): TransactionItem => ({
      type: "sql",
      queries: ids.length === 0 ? [] : [this.writes.deleteAll(ids)],
    }),
    update: ({ newVal }: { _id: string; newVal: StoredDocument }): TransactionItem => ({
      type: "sql",
      queries: [this.writes.putWhole(newVal)],
    }),
  };

  private async readPages(condition: string, values: SqlValue[]): Promise<StoredDocument[]> {
    const found: StoredDocument[] = [];
    for await (const page of this.pages(condition, values)) for (const document of page) found.push(document);
    return found;
  }

  /** All documents in the order of their ids, page by page, so that no answer grows with the table. */
  async *pages(condition = "", values: SqlValue[] = []): AsyncGenerator<StoredDocument[]> {
    // Runs at least once, so an empty table yields one empty page. 2000 rows yield two full pages
    // and an empty third, because only a page that is not full ends the loop.
    for (let page: StoredDocument[] | undefined; page === undefined || page.length === ROWS_PER_PAGE; ) {
      const lastId = page?.at(-1)?._id;
      if (page && !lastId) throw new Error("No lastId found in fetchAll");
      // The condition is given without WHERE and is joined by AND, so one with OR in it would need
      // its own parentheses. Going on after the last id, instead of skipping a count of rows,
      // keeps the place when earlier rows are deleted between pages.
      const conditions = [condition, lastId ? "_id > ?" : ""].filter(Boolean).join(" AND ");
      const where = conditions && `WHERE ${conditions}`;
      // The last id is bound after the other values, as its placeholder comes last in the text.
      page = await this.read(`${where} ORDER BY _id LIMIT ${ROWS_PER_PAGE}`, lastId ? [...values, lastId] : values);
      yield page;
    }
  }

  private async read(clauses: string, values: SqlValue[]): Promise<StoredDocument[]> {
    const rows = await this.query({
      text: `SELECT _id, ${X_NUMBER_ID}, doc FROM ${this.tableName} ${clauses}`,
      values,
    });
    return rows.map((row) => {
      const document = decodeStoredRow(row);
      this.onRead(document);
      return document;
    });
  }

  /**
   * Sends a batch of one statement, so the first result holds all its rows.
   */
  private async query(query: IQuery, aside = false): Promise<SqlRow[]> {
    return (await this.client.run({ type: "usual", values: [query], ...(aside && { aside }) }))[0]!;
  }

  /**
   * In SQL nothing equals NULL, hence IS NULL, which also finds documents that lack the field.
   * JSON booleans are read as 1 and 0, so true is bound as 1 and also matches a stored number 1.
   */
  private equals(property: string, value: unknown): IQuery {
    const field = propertyExpression(property, this.columns);
    if (value === null || value === undefined) return { text: `${field} IS NULL`, values: [] };
    return { text: `${field} = ?`, values: [typeof value === "boolean" ? Number(value) : (value as SqlValue)] };
  }
}

import type { StoredDocument } from "#client/records/document_fields.ts";
import type { IQuery } from "#libs/shared/sqlite_wire.ts";
import type { DocumentPart } from "./document_part.ts";

/** A part of a transaction, made before the transaction runs: later changes of the documents do not reach it. */
export type TransactionItem =
  { type: "sql"; queries: IQuery[] } | { type: "indexedDb"; run(rows: IDBObjectStore): void };

export interface BulkPutOptions {
  /**
   * For each document, in order, the top-level fields that changed. Its row exists and keeps all others. Documents without
   * an entry are written whole. Those with the same fields should share the list: then they share a statement.
   */
  changedFields?: (string[] | undefined)[];
}

/** One table of a knowledge base's local store. */
export interface ClientDatabaseStore {
  readonly tableName: string;

  fetchAll(): Promise<StoredDocument[]>;
  /** All documents, many at a time and in no particular order. There may be more of each than was asked for. */
  readParts(part: DocumentPart): AsyncIterable<StoredDocument[]>;
  findOne(id: string): Promise<StoredDocument | undefined>;
  /** The first document whose fields equal the selector's. */
  get(selector: Record<string, unknown>): Promise<StoredDocument | undefined>;
  /** The documents that exist, in no particular order. */
  bulkGet(ids: string[]): Promise<StoredDocument[]>;
  bulkGetFromNumberIds(numberIds: number[]): Promise<StoredDocument[]>;
  /** One entry for each number id, in order: its id, or null when no row has the number. */
  bulkGetStringIdsFromNumberIds(numberIds: number[]): Promise<(string | null)[]>;
  wherePropertyEquals(property: string, value: unknown): Promise<StoredDocument[]>;
  /** Compares numbers only. With `ordered`, by the property and then by id. */
  wherePropertyIsGreaterThan(
    property: string,
    value: number,
    inclusive: boolean,
    limit?: number,
    ordered?: boolean,
  ): Promise<StoredDocument[]>;
  /** The greatest number that a row has in the property, 0 when none has one. */
  greatestNumber(property: string): Promise<number>;
  count(): Promise<number>;
  primaryKeys(): Promise<string[]>;
  /** Those of the ids that name no row. */
  idsWithoutRow(ids: string[]): Promise<string[]>;
  upsert(document: StoredDocument): Promise<void>;
  /** Leaves a row that has the id alone. */
  insertIfAbsent(document: StoredDocument): Promise<void>;
  clear(): Promise<void>;

  /** Makes items for a transaction without running them. */
  readonly builder: {
    bulkPut(documents: StoredDocument[], options?: BulkPutOptions): TransactionItem;
    bulkDelete(ids: string[]): TransactionItem;
    update(change: { _id: string; newVal: StoredDocument }): TransactionItem;
  };
}

/*
 * Keeps the tables of each knowledge base in one IndexedDB database and answers from it the
 * questions about changes, staged rows and number ids. One object is kept for each database name,
 * so its users share a connection. What a flush writes goes through a single transaction, made of
 * items from the collection stores and the staged rows. Reads and counts of changes combine two
 * tables, the documents and the removals, through the same key ranges.
 */
import { type StoredDocument, X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { provide } from "#libs/shared/service.ts";
import { getDatabaseName } from "../../ids/database_name.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_forms.ts";
import type { TransactionItem } from "../../local_store/client_database_store.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { deletedTableOf, missingIdsTableOf } from "../../local_store/schema.ts";
import type { ChangeRange, StoredChange } from "../../local_store/stored_changes.ts";
import { ALWAYS_LOADED } from "../../local_store/table_columns.ts";
import type { StagedRow, StagedRows } from "../../sync/staged_rows.ts";
import { compareOrderKeys } from "../../tinygraph/core/forest.ts";
import type { IdLookup, IdPair } from "../../tinygraph/numbers/id_lookup.ts";
import { IndexedDbCollectionStore, indexedDbTransactionItem } from "./indexed_db_collection_store.ts";
import { changeRow, keysBelow, type Row, RowStore } from "./row_store.ts";

/** Called alike by every window and the heavy worker, before their storage starts. */
export function keepDocumentsInIndexedDb(isMeant: (owner: KnowledgeBaseId) => boolean = () => true): void {
  const tablesByName = new LazyKeyedMap((name: string) => new IndexedDbTables(new RowStore(name)));
  provide(indexedDbTables, { of: (owner) => (isMeant(owner) ? tablesByName.get(getDatabaseName(owner)) : undefined) });
}

/** The tables that a flush writes, for one knowledge base, and the questions that SQL answers elsewhere. */
export class IndexedDbTables {
  constructor(private readonly rows: RowStore) {}

  store(table: string, onRead?: (document: StoredDocument) => void): IndexedDbCollectionStore {
    return new IndexedDbCollectionStore(table, this.rows, onRead);
  }

  runTransaction(items: TransactionItem[]): Promise<void> {
    return this.rows.write((rows) => {
      for (const item of items) {
        // The throw makes RowStore abort the transaction, so the items that ran before it are
        // undone too.
        if (item.type !== "indexedDb") throw new Error("SQL cannot be part of a transaction of IndexedDB");
        item.run(rows);
      }
    });
  }

  deleteDatabase(): Promise<void> {
    return this.rows.delete();
  }

  async readChanges(range: ChangeRange, limit: number): Promise<StoredChange[]> {
    const { timeField } = range;
    // Each table is asked for the full limit, because the oldest changes may all lie in one of
    // them. With limit 2, documents at 1 and 4 and removals at 2 and 3 give four rows, of which 1
    // and 2 remain.
    const found = await this.rows.read<Row[]>((rows) =>
      keyRanges(range).map((keys) => rows.index(timeField).getAll(keys, limit)),
    );
    // The position of the range tells the kind: 0 for documents, 1 for removals.
    return found
      .flatMap((rows, removed) => rows.map((row) => ({ _id: row._id, time: row[timeField], removed }) as StoredChange))
      .sort((one, other) => one.time - other.time || compareOrderKeys(one._id, other._id))
      .slice(0, limit);
  }

  async countChanges(range: ChangeRange): Promise<number> {
    const counts = await this.rows.read((rows) =>
      keyRanges(range).map((keys) => rows.index(range.timeField).count(keys)),
    );
    return counts.reduce((sum, count) => sum + count, 0);
  }

  stagedRows(table: string): StagedRows {
    return {
      createTable: async () => {},
      // There are few: each is applied before the next is asked for.
      oldest: async () => {
        const [all] = await this.rows.read<StagedRow[]>((rows) => [rows.getAll(keysBelow([table]))]);
        return all!.sort((one, other) => one.time - other.time)[0];
      },
      write: ({ added, progress, applied }) =>
        indexedDbTransactionItem((rows) => {
          for (const row of added) rows.put({ ...row, table });
          for (const id of applied) rows.delete([table, id]);
          // Requests run in the order they are made. An id that was deleted just above is no
          // longer found here, so its progress does not bring the row back.
          for (const [id, applied_source_pages] of progress)
            changeRow(rows, [table, id], (row) => row && { ...row, applied_source_pages });
        }),
    };
  }

  idLookup(collectionName: string): IdLookup {
    const store = this.store(collectionName);
    return {
      stringIds: async (numberIds) =>
        (await store.bulkGetStringIdsFromNumberIds(numberIds)).map((id) => id ?? undefined),
      numberIds: async (ids) => (await store.rowsById(ids)).map((row) => (row && toPair(row).x) || undefined),
      missingIds: () => this.readNumberIds(missingIdsTableOf(collectionName), 0),
    };
  }

  /** Of all rows, or of those that were written since a time and those that every start reads. */
  async readNumberIds(table: string, since: number): Promise<IdPair[]> {
    const store = this.store(table);
    if (since === 0) {
      const pairs: IdPair[] = [];
      for await (const page of store.pages()) pairs.push(...page.map(toPair));
      return pairs;
    }
    const written = await store.rowsIn(Y_LAST_LOCAL_TIME, IDBKeyRange.bound([table, since], [table, Infinity]));
    // Rows with null in this column are not in its index, so the range of the whole table gives
    // just the rows that have a value there.
    const always = await store.rowsIn(ALWAYS_LOADED, keysBelow([table]));
    return [...new Map([...written, ...always].map((row) => [row._id, toPair(row)])).values()];
  }

  /** Numbers the documents from 1 in the order of their ids, and forgets the numbers of those that are only named. */
  async renumber(collectionName: string): Promise<void> {
    await this.rows.write((rows) => {
      rows.delete(keysBelow([missingIdsTableOf(collectionName)]));
      let numberId = 0;
      const walk = rows.openCursor(keysBelow([collectionName]));
      // The cursor goes by primary key, so the ids a, c and k get 1, 2 and 3. After the last row
      // the result is null and nothing more is counted or requested, which lets the transaction
      // complete.
      walk.onsuccess = () => {
        walk.result?.update({ ...walk.result.value, [X_NUMBER_ID]: ++numberId });
        walk.result?.continue();
      };
    });
  }
}

/** Of the documents and of the removals; none for an empty range, which IndexedDB would refuse. */
function keyRanges({ collectionName, afterTime, afterId, upTo }: ChangeRange): IDBKeyRange[] {
  // At equal times without an id both ends would be the same key with the lower one left out,
  // which IndexedDB rejects.
  if (afterTime > upTo || (afterTime === upTo && afterId === undefined)) return [];
  // With an id, the rest of that time is read too: after 5 and "m" up to 9 starts behind [5, "m"]
  // and includes all of 9. Without one, the empty list skips every id at 5.
  return [collectionName, deletedTableOf(collectionName)].map((table) =>
    IDBKeyRange.bound([table, afterTime, afterId ?? []], [table, upTo, []], true),
  );
}

function toPair(row: Row): IdPair {
  return { _id: row._id, x: row[X_NUMBER_ID] as number };
}

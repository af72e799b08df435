/*
 * Names the local tables and builds the SQL that creates them. The single migration sends all its
 * statements as one batch: sync tables, large tables with their indexes, tables of missing ids and
 * key-value tables. Every table of documents has the same layout: the id, the value columns that
 * valueColumnsOf gives for it, and the JSON text.
 */
import type { Migration } from "./migrations.ts";
import { tableIdentifier } from "./property_expression.ts";
import { largeTables, valueColumnsOf } from "./table_columns.ts";

export const SYNC_TABLE = "sync2";
export const DEPRECATED_SYNC_TABLE = "sync";

export function deletedTableOf(collectionName: string): string {
  return `deleted_${collectionName}`;
}

export function missingIdsTableOf(collectionName: string): string {
  return `missing_ids_${collectionName}`;
}

/** Every local database starts with these tables. Those of other collections are made when they are first opened. */
export const localSchemaMigrations: Migration[] = [
  {
    id: 1,
    name: "local_tables",
    up: async (transaction) => {
      const texts = [
        documentTable(SYNC_TABLE),
        documentTable(DEPRECATED_SYNC_TABLE),
        ...largeTables.flatMap((table) => [documentTable(table), ...columnIndexes(table)]),
        missingIdsTable("quanta"),
        missingIdsTable("cards"),
        keyValueTable("key_value_store"),
        keyValueTable("tiny_graph_metadata"),
      ];
      await transaction.run({ type: "usual", values: texts.map((text) => ({ text, values: [] })) });
    },
  },
];

/**
 * An existing table is left as it is, so a column added to valueColumnsOf does not reach it this
 * way.
 */
export function documentTable(table: string): string {
  const columns = valueColumnsOf(table).map(({ name, type }) => `${name} ${type}, `);
  return `CREATE TABLE IF NOT EXISTS ${tableIdentifier(table)} (_id TEXT PRIMARY KEY NOT NULL, ${columns.join("")}doc TEXT NOT NULL)`;
}

/** Rows without a value are not listed: most documents have few of them. */
function columnIndexes(table: string): string[] {
  // A query can use such an index only if its condition rules out NULL, as x > 1 does and x IS
  // NULL does not.
  return valueColumnsOf(table).map(
    ({ name }) => `CREATE INDEX ${table}_${name} ON ${table} (${name}) WHERE ${name} IS NOT NULL`,
  );
}

function missingIdsTable(collectionName: string): string {
  return `CREATE TABLE ${missingIdsTableOf(collectionName)} (_id TEXT PRIMARY KEY NOT NULL, x INTEGER)`;
}

function keyValueTable(table: string): string {
  return `CREATE TABLE ${table} (key TEXT PRIMARY KEY NOT NULL, value)`;
}

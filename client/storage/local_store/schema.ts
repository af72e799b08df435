import {
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
} from "#client/records/document_fields.ts";
import type { Migration } from "./migrations.ts";
import { tableIdentifier } from "./property_expression.ts";
import { ALWAYS_LOADED, valueColumnsOf } from "./table_columns.ts";

/** The collections that the graph index knows. */
const GRAPH_COLLECTIONS = ["quanta", "cards"];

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
        ...GRAPH_COLLECTIONS.flatMap(graphCollectionTables),
        `CREATE INDEX quanta_${ALWAYS_LOADED} ON quanta (${ALWAYS_LOADED}) WHERE ${ALWAYS_LOADED} = 1`,
        keyValueTable("key_value_store"),
        keyValueTable("tiny_graph_metadata"),
      ];
      await transaction.run({ type: "usual", values: texts.map((text) => ({ text, values: [] })) });
    },
  },
];

export function documentTable(table: string): string {
  const columns = valueColumnsOf(table).map(({ name }) => `${name} INTEGER, `);
  return `CREATE TABLE IF NOT EXISTS ${tableIdentifier(table)} (_id TEXT PRIMARY KEY NOT NULL, ${columns.join("")}doc TEXT NOT NULL)`;
}

function keyValueTable(table: string): string {
  return `CREATE TABLE IF NOT EXISTS ${table} (key TEXT PRIMARY KEY NOT NULL, value)`;
}

function graphCollectionTables(collection: string): string[] {
  const times = [Y_LAST_LOCAL_TIME, P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER];
  return [
    ...[collection, deletedTableOf(collection)].flatMap((table) => [
      documentTable(table),
      ...times.map((column) => columnIndex(table, column)),
    ]),
    columnIndex(collection, X_NUMBER_ID),
    `CREATE TABLE IF NOT EXISTS ${missingIdsTableOf(collection)} (_id TEXT PRIMARY KEY NOT NULL, x INTEGER)`,
  ];
}

function columnIndex(table: string, column: string): string {
  return `CREATE INDEX IF NOT EXISTS ${table}_${column} ON ${table} (${column})`;
}

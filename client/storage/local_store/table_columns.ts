import {
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
} from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { SqlValue } from "#libs/shared/sqlite_wire.ts";

/** A value of a document that its row holds beside the JSON text, for the sake of an index. */
export interface ValueColumn {
  name: string;
  type: "INTEGER" | "TEXT";
  /** The field that it follows from. */
  field: string;
  valueOf(document: StoredDocument): SqlValue;
}

/** Zibs with one of these powerups are read by the graph index at every start. */
const ALWAYS_LOADED_POWERUPS = ["kc", "ilsl"];
export const ALWAYS_LOADED = "always_loaded";

const numberId = numberColumn(X_NUMBER_ID);
/** Every start asks what was written since a moment and what still has to be sent. */
const times = [Y_LAST_LOCAL_TIME, P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER].map(numberColumn);
/** Fields by which Zibs are found that are not in memory. */
const zibTexts = [
  ZibFieldKeys.REPRESENTS_POWERUP,
  ZibFieldKeys.SINGLETON_KEY,
  ZibFieldKeys.DUPLICATE_KEY_STRING,
  ZibFieldKeys.NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
].map(textColumn);
const alwaysLoaded: ValueColumn = {
  name: ALWAYS_LOADED,
  type: "INTEGER",
  field: ZibFieldKeys.APPLIED_POWERUPS,
  valueOf: ({ [ZibFieldKeys.APPLIED_POWERUPS]: powerups }) =>
    powerups && ALWAYS_LOADED_POWERUPS.some((code) => powerups[code]) ? 1 : null,
};

const columnsByTable: Record<string, ValueColumn[] | undefined> = {
  quanta: [numberId, ...times, ...zibTexts, alwaysLoaded],
  deleted_quanta: [numberId, ...times],
  cards: [numberId, ...times],
  deleted_cards: [numberId, ...times],
};

/**
 * The columns of a table besides `_id` and `doc`. In the tables named above, which can have millions of rows, each has an
 * index. An index on the JSON text would parse it several times for each written row.
 */
export function valueColumnsOf(table: string): ValueColumn[] {
  return columnsByTable[table] ?? [numberId];
}

export const largeTables = Object.keys(columnsByTable);

function numberColumn(name: string): ValueColumn {
  return { name, type: "INTEGER", field: name, valueOf: (document) => document[name] ?? null };
}

function textColumn(name: string): ValueColumn {
  return { name, type: "TEXT", field: name, valueOf: ({ [name]: text }) => (typeof text === "string" ? text : null) };
}

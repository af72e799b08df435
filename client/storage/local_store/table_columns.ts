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
  /** The field that it follows from. */
  field: string;
  valueOf(document: StoredDocument): SqlValue;
}

/** Zibs with one of these powerups are read by the graph index at every start. */
const ALWAYS_LOADED_POWERUPS = ["kc", "ilsl"];
export const ALWAYS_LOADED = "always_loaded";

const numberId: ValueColumn = columnOf(X_NUMBER_ID);
/** Every start asks what was written since a moment and what still has to be sent, of tables with millions of rows. */
const times = [Y_LAST_LOCAL_TIME, P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER].map(columnOf);
const alwaysLoaded: ValueColumn = {
  name: ALWAYS_LOADED,
  field: ZibFieldKeys.APPLIED_POWERUPS,
  valueOf: ({ [ZibFieldKeys.APPLIED_POWERUPS]: powerups }) =>
    powerups && ALWAYS_LOADED_POWERUPS.some((code) => powerups[code]) ? 1 : null,
};

const columnsByTable: Record<string, ValueColumn[] | undefined> = {
  quanta: [numberId, ...times, alwaysLoaded],
  deleted_quanta: [numberId, ...times],
  cards: [numberId, ...times],
  deleted_cards: [numberId, ...times],
};

/** An index on the JSON text would parse it several times for each written row. */
export function valueColumnsOf(table: string): ValueColumn[] {
  return columnsByTable[table] ?? [numberId];
}

function columnOf(name: string): ValueColumn {
  return { name, field: name, valueOf: (document) => document[name] ?? null };
}

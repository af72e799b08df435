import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ValueCell } from "#client/runtime/waiting/value_cell.ts";
import type { SqliteServerStateRecord } from "#libs/shared/sqlite_wire.ts";

export interface SqliteServerAddress {
  port: number;
  authToken: string;
}

/** Told on every change, so that a window can pass the state on to the heavy worker, which has no way to the main process. */
export const sqliteServerStateChanged = new EventHub<SqliteServerStateRecord>("sqliteServerStateChanged");

const state = new ValueCell<SqliteServerStateRecord | undefined>(undefined);

/** What the main process told last. Each restart of the server gives it another port. */
export function setSqliteServerState(record: SqliteServerStateRecord): void {
  state.set(record);
  sqliteServerStateChanged.dispatchEvent(record);
}

export function getSqliteServerState(): SqliteServerStateRecord | undefined {
  return state.get();
}

export function whenSqliteServerStarted(): Promise<SqliteServerAddress> {
  return state.whenAndGet((record) =>
    record?.type === "started" ? { port: record.port, authToken: record.authToken } : ValueCell.UNKNOWN,
  );
}

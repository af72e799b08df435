import { service } from "#libs/shared/service.ts";
import type { QueryRunnerDebugInfo } from "#libs/shared/sqlite_wire.ts";
import type { DatabaseBackend } from "./sqlite_database.ts";
import type { RetentionOptions } from "./sqlite_server_backend.ts";

/** What runs the SQL of one database. Not everything can do more than that. */
export interface DatabaseConnection extends DatabaseBackend {
  makeBackup?(retention?: RetentionOptions): Promise<void>;
  loadChineseFTSTokenizer?(): Promise<void>;
  replaceAndLoadDBFromURL?(signedURL: string): Promise<void>;
  getDebugInfo?(): Promise<QueryRunnerDebugInfo>;
  /** In bytes, by what they are for. */
  getMemUsage?(): Promise<Record<string, number>>;
}

/** Where the databases live. While nobody fills it, in the SQLite server. */
// Filled in client/storage/browser/database_worker_client.ts
export const databaseBackends = service<{ connect(databaseName: string): DatabaseConnection }>("databaseBackends");

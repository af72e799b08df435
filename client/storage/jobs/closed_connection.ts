import { isWorker } from "../locks/storage_mode.ts";
import { setDatabaseError } from "./database_error.ts";

const databaseClosingMessage = "The database connection is closing";

/** "blocked": somebody else wants to delete or to upgrade the database, and cannot while this thread holds it open. */
export function handleDatabaseConnectionClosed({ fileName, reason }: { fileName: string; reason: string }): void {
  if (reason !== "blocked") return;
  const options = { source: "blocked_connection_close" } as const;
  if (isWorker) globalThis.close();
  else setDatabaseError(`${databaseClosingMessage} (${fileName}).`, fileName, undefined, options);
}

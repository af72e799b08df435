import { isWorker } from "../../locks/storage_mode.ts";
import { TabSyncedSession } from "../../worker/tab_synced_session.ts";

/** The page that tells how far the building of the graph has come. It is shown while a progress is set. */
const progress = TabSyncedSession.migrationPageProgress;

export function showTinyGraphMigrationPage(reason: string): void {
  if (!isWorker && progress.getNonReactive() === undefined) progress.set(0, reason);
}

export function setTinyGraphMigrationProgress(value: number): void {
  if (progress.getNonReactive() !== undefined) progress.set(value, "TinyGraph is being built");
}

export function leaveTinyGraphMigrationPage(): void {
  if (progress.getNonReactive() !== undefined) progress.set(undefined, "TinyGraph has loaded");
}

import { isWorker } from "../../locks/storage_mode.ts";
import { TabSyncedSession } from "../../worker/tab_synced_session.ts";

/** The page that tells how far the building of the graph has come. It is shown while a progress is set. */
const VISIBLE_STEP = 0.02;
const progress = TabSyncedSession.migrationPageProgress;

export function showTinyGraphMigrationPage(reason: string): void {
  if (!isWorker && progress.getNonReactive() === undefined) progress.set(0, reason);
}

export function setTinyGraphMigrationProgress(value: number): void {
  const before = progress.getNonReactive();
  // Each value goes to all windows, which draw it.
  if (before !== undefined && value - before >= VISIBLE_STEP) progress.set(value, "TinyGraph is being built");
}

export function leaveTinyGraphMigrationPage(): void {
  if (progress.getNonReactive() !== undefined) progress.set(undefined, "TinyGraph has loaded");
}

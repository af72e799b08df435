import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/** The share of the whole that each stage takes: bringing older notes up to date, and the import itself. */
const STAGE_WEIGHTS = [20, 80] as const;
export type ImportStage = 0 | 1;

/** This window imports itself, and shows that in its own way. */
export const importRunsHere = new ReactiveVar(false, undefined, "importRunsHere");

/** What all windows show of a running import. Whoever starts it ends it, whatever happens. */
export function startImportingState(hidePopup = false): void {
  const { importing } = TabSyncedSession;
  importing.importPercent.set(0);
  importing.showImportScreen.set(!hidePopup);
  importing.importing.set(true);
}

/** `fraction`: how much of the stage is done, from 0 to 1. */
export function setImportProgress(stage: ImportStage, fraction: number): void {
  const before = STAGE_WEIGHTS.slice(0, stage).reduce((sum: number, weight) => sum + weight, 0);
  TabSyncedSession.importing.importPercent.set(before + fraction * STAGE_WEIGHTS[stage]);
}

export function endImportingState(): void {
  const { importing } = TabSyncedSession;
  importing.importing.set(false);
  importing.showImportScreen.set(false);
  importing.importPercent.set(undefined);
  importing.importStage.set(undefined);
  importing.importWarning.set(undefined);
}

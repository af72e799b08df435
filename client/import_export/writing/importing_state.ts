import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/** Of a backup, with the share of the whole that each takes. The window that shows it translates the words. */
const stages = {
  unpacking: { from: 0, share: 20, text: "Reading the backup" },
  writing: { from: 20, share: 60, text: "Restoring notes and cards" },
  upgrading: { from: 80, share: 20, text: "Bringing older notes up to date" },
};
export type ImportStage = keyof typeof stages;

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
  const { from, share, text } = stages[stage];
  TabSyncedSession.importing.importStage.set(text);
  TabSyncedSession.importing.importPercent.set(from + fraction * share);
}

/** A backup may take the place of what windows show: nobody should go on writing there. */
export function isRestoring(): boolean {
  const stage = TabSyncedSession.importing.importStage.getNonReactive();
  return Object.values(stages).some(({ text }) => text === stage);
}

export function endImportingState(): void {
  const { importing } = TabSyncedSession;
  importing.importing.set(false);
  importing.showImportScreen.set(false);
  importing.importPercent.set(undefined);
  importing.importStage.set(undefined);
  importing.importWarning.set(undefined);
}

import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { refreshOtherTabs } from "#client/runtime/refresh_other_tabs.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import { hasDatabaseError } from "#client/storage/jobs/database_error.ts";
import { keepUnstoredChanges, waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";

/** Set from the moment on at which the page has begun to leave. */
export const reloadTriggeredFlag = new WaitableFlag("reloadTriggered");

export interface ReloadOptions {
  /** Without waiting for what is being written: for a page whose store has failed. */
  force?: boolean;
  alsoOtherWindows?: boolean;
}

/** Loads the page anew. What has been written until now is stored first, unless it is forced. */
export function reloadPage(reason: string, { force, alsoOtherWindows }: ReloadOptions = {}): void {
  if (reloadTriggeredFlag.triggered) return;
  reloadTriggeredFlag.set(true);
  addPersistedLog("reload", reason);
  if (alsoOtherWindows) refreshOtherTabs(reason);
  void putAwayChanges(reason, force)
    .catch(() => {})
    .then(() => location.reload());
}

async function putAwayChanges(reason: string, force: boolean | undefined): Promise<void> {
  if (hasDatabaseError()) await keepUnstoredChanges();
  else if (!force) await waitUntilChangesAreStored(`reload.${reason}`);
}

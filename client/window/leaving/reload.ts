import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { ipcRestart } from "#client/runtime/window/desktop_host.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { putAwayChanges } from "./put_away.ts";

/** Set from the moment on at which the page has begun to leave. */
export const reloadTriggeredFlag = new WaitableFlag("reloadTriggered");

export interface ReloadOptions {
  /** Without waiting for what is being written: for a page whose store has failed. */
  force?: boolean;
  alsoOtherWindows?: boolean;
}

/** For the user's own wish to load the page anew, which a notice of unsaved lines may well raise. */
export async function reloadUnlessWordsAreLost(reason: string): Promise<void> {
  const { mayEndWork } = await import("./leaving.ts");
  if (await mayEndWork(translate("Load anew"))) reloadPage(reason);
}

/** Loads the page anew. What has been written until now is stored first, or kept for the next page. */
export function reloadPage(reason: string, { force, alsoOtherWindows }: ReloadOptions = {}): void {
  if (reloadTriggeredFlag.triggered) return;
  reloadTriggeredFlag.set(true);
  addPersistedLog("reload", reason);
  if (alsoOtherWindows) refreshOtherTabs(reason);
  void putAwayChanges(`reload.${reason}`, force).then(() => location.reload());
}

/** Leaves this page for another address, once what has been written is stored or kept. */
export async function navigateWithUnload(address: string, { force }: Pick<ReloadOptions, "force"> = {}): Promise<void> {
  reloadTriggeredFlag.set(true);
  await putAwayChanges("navigate", force);
  location.assign(address);
}

/** Ends the application with all its windows, and starts it again. */
export async function restartApp(): Promise<void> {
  await putAwayChanges("restart");
  await ipcRestart();
}

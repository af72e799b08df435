import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL } from "#libs/shared/ipc_channels.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";

/**
 * Takes over what earlier versions kept in the local storage of their `file:` pages. Answers true when the page has to load
 * anew for it: modules have read the storage while they loaded.
 */
export function takeOverOldLocalStorage(): boolean {
  if (!launchFacts.hasOldLocalStorage) return false;
  try {
    const dump: Record<string, string> = pageBridge()?.sendSync(READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL) ?? {};
    // What has been stored here meanwhile is newer.
    const missing = Object.entries(dump).filter(([key]) => localStorage.getItem(key) === null);
    for (const [key, value] of missing) localStorage.setItem(key, value);
    if (missing.length === 0) sendToHost("confirmFileOriginMigration");
    return missing.length > 0;
  } catch (error) {
    // The main process keeps it for the next start.
    console.error("The local storage of an earlier version could not be taken over", error);
    return false;
  }
}

import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { getOrCreateSQLiteDatabase } from "#client/storage/sqlite/databases.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";

/** The first minutes belong to the user. */
const FIRST_LOOK_MS = 2 * 60_000;
const LOOK_AGAIN_MS = 60 * 60_000;

/** Keeps a copy of the knowledge base of every day on which it is open. */
export function makeDailyBackups(knowledgeBaseId: KnowledgeBaseId): void {
  // A page in a plain browser has no files to put them in.
  if (!pageBridge()) return;
  let lastTry = "";
  const look = () => {
    // As the backups are named.
    const today = new Date(currentTimeMs()).toISOString().slice(0, 10);
    if (lastTry === today) return;
    lastTry = today;
    makeTodaysBackup(knowledgeBaseId, today).catch(() => {});
  };
  setTimeout(look, FIRST_LOOK_MS);
  setInterval(look, LOOK_AGAIN_MS);
}

/**
 * Once a day, whichever window is the first. The main process tells the user of a failure. What has failed, or was cut short by
 * the end of the application, is tried again at the next start.
 */
async function makeTodaysBackup(knowledgeBaseId: KnowledgeBaseId, today: string): Promise<void> {
  const key = `lastDailyBackup.${knowledgeBaseId}`;
  await navigator.locks.request(key, async () => {
    if (readLocalStorage(key) === today) return;
    const { daysToKeepNumber, weeksToKeepNumber, maxDiscBackupFolderSizeInGB } = UserDataStore;
    const database = await getOrCreateSQLiteDatabase(getDatabaseName(knowledgeBaseId), "makeTodaysBackup");
    await database.makeBackup({
      daysToKeepNumber: daysToKeepNumber.getNonReactive(),
      weeksToKeepNumber: weeksToKeepNumber.getNonReactive(),
      maxDiscBackupFolderSizeInGB: maxDiscBackupFolderSizeInGB.getNonReactive(),
    });
    localStorageIfAny()?.setItem(key, today);
  });
}

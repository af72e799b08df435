import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { getOrCreateSQLiteDatabase } from "#client/storage/sqlite/databases.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";
import { tellsOfMissingNotes } from "#libs/shared/sqlite_wire.ts";

/** The first moments belong to the user. */
const FIRST_LOOK_MS = 20_000;
const LOOK_AGAIN_MS = 60 * 60_000;

/**
 * The SQLite server brings the day's backup up to date when the application closes. What is left to do here: soon after a start,
 * when that has failed, and on the later days of a window that stays open.
 */
export function makeDailyBackups(knowledgeBaseId: KnowledgeBaseId): void {
  // A page in a plain browser has no files to put them in.
  if (!pageBridge()) return;
  // As the backups are named.
  const dayNow = () => new Date(currentTimeMs()).toISOString().slice(0, 10);
  let lastDay = dayNow();
  // The main process tells the user of a failure, here and below.
  setTimeout(() => backUp(knowledgeBaseId, { onlyIfMissed: true }).catch(() => {}), FIRST_LOOK_MS);
  setInterval(() => {
    const today = dayNow();
    if (today === lastDay) return;
    const dayBefore = lastDay;
    lastDay = today;
    makeTodaysBackup(knowledgeBaseId, today).catch((error) => {
      // People eject their disk in the evening.
      if (tellsOfMissingNotes(error.message)) lastDay = dayBefore;
    });
  }, LOOK_AGAIN_MS);
}

/** Once a day, whichever window is the first. */
async function makeTodaysBackup(knowledgeBaseId: KnowledgeBaseId, today: string): Promise<void> {
  const key = `lastDailyBackup.${knowledgeBaseId}`;
  await navigator.locks.request(key, async () => {
    if (readLocalStorage(key) === today) return;
    await backUp(knowledgeBaseId);
    localStorageIfAny()?.setItem(key, today);
  });
}

/** The main process tells the user of a failure. */
async function backUp(knowledgeBaseId: KnowledgeBaseId, options?: { onlyIfMissed: boolean }): Promise<void> {
  const { daysToKeepNumber, weeksToKeepNumber, maxDiscBackupFolderSizeInGB } = UserDataStore;
  const database = await getOrCreateSQLiteDatabase(getDatabaseName(knowledgeBaseId), "backUp");
  await database.makeBackup({
    ...options,
    isSignedIn: SignInStore.get() !== undefined,
    daysToKeepNumber: daysToKeepNumber.getNonReactive(),
    weeksToKeepNumber: weeksToKeepNumber.getNonReactive(),
    maxDiscBackupFolderSizeInGB: maxDiscBackupFolderSizeInGB.getNonReactive(),
  });
}

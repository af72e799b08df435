import { translate } from "#client/runtime/translate.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { ipcRestart } from "#client/runtime/window/desktop_host.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { isUserKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { getDatabaseErrorDatabaseName } from "#client/storage/jobs/database_error.ts";
import {
  DONT_ALLOW_BULK_INITIAL_BULK_DOWNLOAD_INDEXEDDB_KEY,
  reopenKeyValueStore,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import { serverSync } from "#client/storage/needs.ts";
import { moveDatabaseAside, repairDatabase } from "#client/storage/sqlite/damaged_database.ts";
import { removeFirstSyncMarker } from "#client/storage/sync/first_sync_marker.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";
import { messageOf } from "../errors/error_kinds.ts";
import { reloadPage } from "../leaving/reload.ts";
import { tellOfMissingRows } from "./missing_rows.ts";

/** When somebody last tried to repair these notes. */
const lastRepairOf = (databaseName: string) => `lastDatabaseRepair.${databaseName}`;
const LONGEST_QUESTION_MS = 5000;

/** The backend has the notes of this knowledge base, so they can be fetched again. */
export function isCurrentKnowledgeBaseSynced(): boolean {
  return serverSync().isConfigured && isUserKnowledgeBase(currentKnowledgeBaseId());
}

/**
 * Mends the database that has failed in place. When that was tried within the last hour with the notes on screen, it puts these
 * aside, if the backend has everything that is in them. Answers whether something was done; the application then starts anew.
 */
export async function repairLocalDatabase(): Promise<boolean> {
  const notes = getDatabaseName(currentKnowledgeBaseId());
  const failed = getDatabaseErrorDatabaseName() || notes;
  const lastRepair = failed === notes ? Number(readLocalStorage(lastRepairOf(notes)) ?? 0) : 0;
  if (failed === notes) localStorage.setItem(lastRepairOf(notes), String(Date.now()));
  // A database that came as a whole may be what is damaged.
  reopenKeyValueStore();
  await setIndexedDBKeyValue(DONT_ALLOW_BULK_INITIAL_BULK_DOWNLOAD_INDEXEDDB_KEY, "true").catch(console.error);
  try {
    if (Math.abs(Date.now() - lastRepair) > ONE_HOUR_MS) {
      console.log("Attempting repair");
      // What a backend has can be fetched again as a whole. Notes that were missing for a while would cost others their place.
      const mayMissRows = failed !== notes || !isCurrentKnowledgeBaseSynced();
      const damagedFile = await repairDatabase(failed, { mayMissRows });
      if (damagedFile) await tellOfMissingRows(damagedFile);
      reloadPage("repairLocalDatabase", { force: true, alsoOtherWindows: true });
      return true;
    }
    if (isCurrentKnowledgeBaseSynced() && !(await mayHaveUnsentChanges())) {
      console.log("Deleting local database");
      await restartWithoutDatabase(await putDatabaseAside());
      return true;
    }
  } catch (error) {
    console.error("Failed to repair the database", error);
  }
  toast.error(translate("Repairing local database failed. Please contact support or load a backup."));
  return false;
}

/** Answers where it lies now. A failure leaves everything as it was. */
export async function putDatabaseAside(): Promise<string> {
  const file = await moveDatabaseAside(getDatabaseName(currentKnowledgeBaseId()));
  removeFirstSyncMarker(currentKnowledgeBaseId());
  return file;
}

export async function restartWithoutDatabase(file: string): Promise<void> {
  await confirmUser(translate("The old database was not erased. It is here now: {{file}}", { file }), {
    title: translate("Kessaro starts again"),
    acceptButtonLabel: translate("Restart"),
    // Nothing can be written here any more.
    hasCancelButton: false,
  });
  await ipcRestart();
}

/** A database in trouble may not tell. Then it counts as the only place of what was written last. */
export async function mayHaveUnsentChanges(): Promise<boolean> {
  const asking = getOrCreateDatabaseForOwner(currentKnowledgeBaseId()).haveUnsyncedInformationAsync();
  const answer = await orAfter(LONGEST_QUESTION_MS, asking).catch(() => true);
  return answer !== false;
}

export function showFailure(error: unknown): void {
  toast.error(messageOf(error));
}

/*
 * Chooses between a bulk download of a knowledge base and the ordinary exchange. A stored key ends
 * later calls at once; otherwise the checks on this device come before the request that counts
 * notes, and the downloader runs when all of them agree. The decision is stored before anything
 * else happens, and a finished download then ends in a throw, which stops the sync run that is
 * waiting for it.
 */
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { callServerApi } from "../backend/backend_request.ts";
import type { Database } from "../documents/database.ts";
import { setDatabaseError, setPreventShowingDatabaseErrorPage } from "../jobs/database_error.ts";
import {
  DONT_ALLOW_BULK_INITIAL_BULK_DOWNLOAD_INDEXEDDB_KEY,
  getIndexedDBKeyValue,
} from "../local_store/device_key_value_store.ts";
import { getKeyValueStoreValue, setKeyValueStoreValue } from "../local_store/key_value_store.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { bulkDownloader } from "./needs.ts";
import { addToSyncHistoryGeneral } from "./sync_history.ts";
import { COUNT_NOTES_PATH } from "./sync_protocol.ts";

const MOST_NOTES_BY_EXCHANGE = 10_000;
const THROTTLED_WAIT_MS = 10_000;
const RELOADING = "Reloading after initial kb download";

/**
 * Decides once for each knowledge base whether it comes to this device as a whole. If so, it fails when the download is over:
 * all threads begin anew with the new database.
 */
export async function runInitialBulkDownloadIfWorthIt(database: Database): Promise<void> {
  const { owner, databaseName } = database;
  const key = `initialLoginDownload${owner}`;
  const isDone = async () => (await getKeyValueStoreValue(owner, key)) !== null;
  if (await isDone()) return;
  const downloader = bulkDownloader.slot.value;
  // Without a downloader the chain stops here, and the backend is not asked for a count.
  const isWorthIt =
    downloader && (await mayBeReplaced(database)) && (await hasEnoughZibToUseBulkDownloadMakesHTTPCall(database));
  const isDownloaded = isWorthIt && (await downloader.download(owner, databaseName, isDone)) === "finished";
  // Also written when the download was not worth it or ended as "aborted" or "need_to_upgrade", so
  // the ordinary exchange follows and later runs don't decide again. It must precede the throw
  // below, or the next run would start over.
  await setKeyValueStoreValue(owner, key, "true");
  TabSyncedSession.initialLoginDownload(owner).set(null);
  if (!isDownloaded) return;
  setPreventShowingDatabaseErrorPage(true);
  refreshOtherTabs(RELOADING);
  setDatabaseError(RELOADING);
  throw new Error(RELOADING);
}

/** Not a database that has had its first exchange, nor one that holds edits which the backend lacks. */
async function mayBeReplaced(database: Database): Promise<boolean> {
  if ((await getIndexedDBKeyValue(DONT_ALLOW_BULK_INITIAL_BULK_DOWNLOAD_INDEXEDDB_KEY)) === "true") return false;
  if (await database.haveUnsyncedInformationAsync()) return false;
  // Collections that don't sync have no say here.
  return !database.collections.some((collection) => collection.enableSyncing && collection.isNotDoingFirstSync());
}

async function hasEnoughZibToUseBulkDownloadMakesHTTPCall(database: Database): Promise<boolean> {
  const facts = { time: currentTimeMs(), database: database.databaseName };
  try {
    const data = { knowledgeBaseId: database.owner };
    const { count } = await callServerApi<{ count: number }>(COUNT_NOTES_PATH, { method: "POST", data });
    addToSyncHistoryGeneral("hasEnoughZibToUseBulkDownloadMakesHTTPCall", { ...facts, count });
    // Exactly 10,000 notes still go by exchange, 10,001 are worth a bulk download.
    return count > MOST_NOTES_BY_EXCHANGE;
  } catch (error) {
    const status = error instanceof DomainError ? error.transportStatusCode : undefined;
    addToSyncHistoryGeneral("error_hasEnoughZibToUseBulkDownloadMakesHTTPCall", {
      ...facts,
      error: String(error),
      status,
    });
    // Any other failure counts as worth it, also one without a status, such as an error that is no
    // DomainError.
    if (status !== 429) return true;
    await sleep(THROTTLED_WAIT_MS);
    // Asks again for as long as the answer is 429; the sync run waits meanwhile.
    return hasEnoughZibToUseBulkDownloadMakesHTTPCall(database);
  }
}

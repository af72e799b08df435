import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { typeOfExtension } from "#client/model/files/file_types.ts";
import {
  fileKept,
  isFileThere,
  LOCAL_FILE_PLACEHOLDER,
  nameOfStoredFile,
  namesOfFiles,
  pathOfFile,
  readStoredFile,
  writeWhole,
} from "#client/model/files/stored_files.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import {
  addressOfUserFile,
  statusOfFailedUpload,
  UploadRoute,
  UploadStatus,
  uploadersOf,
  uploadFile,
} from "#client/storage/backend/file_uploads.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { isUserKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import {
  getIndexedDBKeysWithPrefix,
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import { knowledgeBaseLists } from "#client/storage/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";

/*
 * The notes of an account are on all its devices, and so are their files: each that is kept here is uploaded under its own
 * name, and one that is not here is fetched by that name when somebody wants to see it. Knowledge bases that are only on this
 * computer send nothing.
 */

const PASS_DELAY_MS = 1000;
const RETRY_DELAY_MS = 60_000;
const ON_ITS_WAY_DELAYS_MS = [1000, 2000, 4000, 8000, 15_000];
const log = (message: string, data: unknown) => addPersistedLog("background_file_uploader", message, data);

/** An import keeps thousands of files at once. */
const soon = new NamedTimer("uploadFilesInBackground", () => void uploadFilesInBackground(), PASS_DELAY_MS);

const later = new NamedTimer("uploadFilesInBackground", () => void uploadFilesInBackground(), RETRY_DELAY_MS);

/** Once a page. */
export function startBackgroundUploads(): void {
  fileKept.addListener(async ({ url, knowledgeBaseId }) => {
    if (!isOfAccount(knowledgeBaseId)) return;
    await enter(nameOfStoredFile(url)!, knowledgeBaseId);
    soon.startIfNotRunning();
  });
  Tracker.autorun(() => isBackendInReach() && soon.startIfNotRunning(), "uploadFilesInBackground");
  void enterOlderFiles();
}

function enter(name: string, knowledgeBaseId: string): Promise<void> {
  // The account's own one has the same id as the account, and is named by nothing.
  const place = knowledgeBaseId === accountId() ? "" : `${knowledgeBaseId}/`;
  return setIndexedDBKeyValue(waiting() + place + name, true);
}

/** Once on each device: an earlier version sent only the files of the account's own knowledge base. */
async function enterOlderFiles(): Promise<void> {
  const isDone = `olderFilesEntered:${accountId()}`;
  if (await getIndexedDBKeyValue(isDone)) return;
  await storesLoadState.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
  for (const { _id } of knowledgeBaseLists().synced()) {
    if (_id === accountId()) continue;
    // What was said in a recording has files of its own on the server.
    const names = (await namesOfFiles(_id)).filter((name) => !/-words\.json$|\.unfinished$/.test(name));
    for (const name of names) await enter(name, _id);
  }
  await setIndexedDBKeyValue(isDone, true);
  soon.startIfNotRunning();
}

/** Names of files that are not on the account's server yet. */
export async function filesWaitingForUpload(): Promise<string[]> {
  const prefix = waiting();
  return (await getIndexedDBKeysWithPrefix(prefix)).map((key) => key.slice(prefix.length));
}

/** One pass over what waits. What fails waits for the next one. Of several windows one does it. */
async function uploadFilesInBackground(): Promise<void> {
  if (!accountId() || !Tracker.nonreactive(isBackendInReach)) return;
  await navigator.locks.request("uploadFilesInBackground", { ifAvailable: true }, async (lock) => {
    const tried = new Set<string>();
    // More may come meanwhile.
    const next = async () => (await getIndexedDBKeysWithPrefix(waiting())).find((key) => !tried.has(key));
    for (let key = lock && (await next()); key; key = await next()) {
      tried.add(key);
      const [name = "", owner = accountId()!] = key.slice(waiting().length).split("/").reverse();
      const status = await uploadKeptFile(name, owner);
      log("uploadFilesInBackground", { name, status });
      if (isSettled(status)) await removeIndexedDBKeyValue(key);
      else later.startIfNotRunning();
      if (status === UploadStatus.UploadSkippedTooLarge) {
        const text =
          "A file is larger than the server takes. It stays on this computer, and your other devices can't show it.";
        toast.warning(translate(text), { id: "tooLargeInBackground", autoClose: false });
      }
      if (status !== UploadStatus.UploadRateLimited) continue;
      const text = "Trying to upload in background, but you're currently rate limited.";
      toast.error(translate(text), { id: "ratelimitBackground" });
      return;
    }
  });
}

/** Trying again would change nothing. */
const isSettled = (status: UploadStatus) =>
  status === UploadStatus.UploadSuccess ||
  status === UploadStatus.UploadFailedDoesntExistLocally ||
  status === UploadStatus.UploadSkippedTooLarge;

async function uploadKeptFile(name: string, owner: string): Promise<UploadStatus> {
  const url = LOCAL_FILE_PLACEHOLDER + name;
  try {
    if (!(await isFileThere(url, owner))) return UploadStatus.UploadFailedDoesntExistLocally;
    const file = await readStoredFile(url, owner);
    const names = { fileName: name, forceFileName: name, knowledgeBaseId: owner };
    await uploadFile(routeOf(name), file, names);
    return UploadStatus.UploadSuccess;
  } catch (error) {
    return statusOfFailedUpload(error);
  }
}

function routeOf(name: string): UploadRoute {
  const type = typeOfExtension(name.split(".").at(-1)!);
  if (type === "application/pdf") return UploadRoute.UploadPDF;
  return /^(audio|video)\//.test(type) ? UploadRoute.UploadAudio : UploadRoute.Upload;
}

/** Brings a file that another device of the account has kept. Answers whether it is here now. */
export async function fetchFileOfAccount(
  url: string,
  knowledgeBaseId: string,
  { mayBeOnItsWay = false, anew = false } = {},
): Promise<boolean> {
  const name = nameOfStoredFile(url);
  if (name === undefined || !isOfAccount(knowledgeBaseId)) return false;
  for (const delay of mayBeOnItsWay ? ON_ITS_WAY_DELAYS_MS : [0]) {
    await sleep(delay);
    if (!Tracker.nonreactive(isBackendInReach)) return false;
    if (await withLock(`fetchFileOfAccount:${name}`, () => fetchNow(url, name, { knowledgeBaseId, anew }))) return true;
  }
  return false;
}

async function fetchNow(
  url: string,
  name: string,
  { knowledgeBaseId, anew }: { knowledgeBaseId: string; anew: boolean },
): Promise<boolean> {
  try {
    // Somebody else may have waited for the same one.
    if (!anew && (await isFileThere(url, knowledgeBaseId))) return true;
    const response = await findUploaded(name, knowledgeBaseId);
    if (!response) return false;
    await writeWhole(pathOfFile(url, knowledgeBaseId), await response.blob());
    return true;
  } catch (error) {
    log("fetchFileOfAccount.error", { name, error: String(error) });
    return false;
  }
}

async function findUploaded(name: string, knowledgeBaseId: string): Promise<Response | undefined> {
  for await (const userId of uploadersOf(knowledgeBaseId)) {
    const response = await fetch(addressOfUserFile(name, userId));
    if (response.ok) return response;
  }
  return undefined;
}

const accountId = () => SignInStore.get()?.user._id;
const isOfAccount = (knowledgeBaseId: string) =>
  isUserKnowledgeBase(knowledgeBaseId) && !!Tracker.nonreactive(accountId);

/** Each file that the backend doesn't have yet has a key of its own, which begins with this. */
const waiting = () => `fileToUpload:${accountId()}:`;

import { translate } from "#client/runtime/translate.ts";
import { ipcExists, ipcReadDir, ipcWriteFile, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId, setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName, getKnowledgeBaseIdFromDatabaseName } from "#client/storage/ids/database_name.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import {
  getDatabasesFolderPath,
  getKnowledgeBaseFolderPath,
  getListedFolder,
} from "#client/storage/ids/knowledge_base_folder.ts";
import {
  addKnowledgeBaseIdPrefix,
  type KnowledgeBaseId,
  KnowledgeBaseKind,
  type KnowledgeBaseRecord,
  LOCAL_KNOWLEDGE_BASE_PREFIX,
} from "#client/storage/ids/knowledge_base_forms.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { NEW_DATABASE_FILE } from "#libs/shared/sqlite_wire.ts";
import { navigateWithUnload } from "./leaving/reload.ts";

const LAST_KNOWLEDGE_BASE = "lastKnowledgeBaseId";
/** Stands in the place of an id: the window begins with a knowledge base that it makes. */
const NEW_ONE = "new";
const DATABASE_FILE = "kessaro.db";
const { knowledgeBases, localKnowledgeBases } = knowledgeBaseListSettings;

/** Makes the knowledge base current that this window had, or that was last in use on this computer. The very first start makes one. */
export async function openLastKnowledgeBase(): Promise<void> {
  const { Local, Sync } = SettingSyncType;
  await UserDataStoreUtils.waitUntilLoaded({ stores: accountKnowledgeBases().length > 0 ? [Local, Sync] : [Local] });
  const known = knownKnowledgeBases();
  const shownId = sessionStorage.getItem(LAST_KNOWLEDGE_BASE);
  const lastId = shownId ?? readLocalStorage(LAST_KNOWLEDGE_BASE);
  const last = lastId === NEW_ONE ? await makeKnowledgeBase(usualName(known.length)) : undefined;
  const { _id } = last ?? known.find((record) => record._id === lastId) ?? known[0] ?? (await makeFirstKnowledgeBase());
  if (shownId && shownId !== NEW_ONE && shownId !== _id) {
    // It was deleted, or its account has signed out. This window's address and its way back lead into it.
    sessionStorage.clear();
    rememberAsLast(_id);
    location.replace("/");
    return new Promise(() => {});
  }
  setCurrentKnowledgeBaseId(_id);
  void navigator.locks.request(shownLock(_id), { mode: "shared" }, () => new Promise(() => {}));
  rememberAsLast(_id);
  sendToHost("reportOpenKnowledgeBase");
}

const shownLock = (id: KnowledgeBaseId) => `shownKnowledgeBase:${id}`;

/** A window that goes lets go of its lock. Until the body has ended, none that begins with this knowledge base counts. */
export function whenNoWindowShows(id: KnowledgeBaseId, run: () => Promise<void>): Promise<void> {
  return navigator.locks.request(shownLock(id), run);
}

/** The window begins anew with the other one, whose tabs come back. Answers false when this computer has none with the id. */
export async function switchKnowledgeBase(id: KnowledgeBaseId, path = "/"): Promise<boolean> {
  if (id === currentKnowledgeBaseId()) return true;
  if (!knownKnowledgeBases().some((record) => record._id === id)) return false;
  await beginAnewWith(id, path, { force: false });
  return true;
}

/**
 * Without waiting for the database: for a window whose present knowledge base cannot be used. Without an id it begins with
 * a new one.
 */
export async function beginAnewWith(id?: KnowledgeBaseId, path = "/", options = { force: true }): Promise<void> {
  FastSession.switchingKnowledgebase.set(true);
  await navigateWithUnload(path, options);
  // The page lives on until this turn has ended.
  sessionStorage.clear();
  if (id) rememberAsLast(id);
  else sessionStorage.setItem(LAST_KNOWLEDGE_BASE, NEW_ONE);
}

/** Reactive. The account's own one first. */
export function knownKnowledgeBases(): KnowledgeBaseRecord[] {
  const ofAccount = knowledgeBases.get();
  // Once it has been renamed, the account's list names it too.
  const own = accountKnowledgeBases().map((record) => ({
    ...record,
    ...ofAccount.find(({ _id }) => _id === record._id),
  }));
  const others = own.length > 0 ? ofAccount.filter(({ _id }) => _id !== own[0]._id) : [];
  return [...own, ...others, ...localKnowledgeBases.get()];
}

/** Its database is made of the empty file when it is first opened. Without a folder of the user's it lies in one of its own. */
export async function makeKnowledgeBase(name: string, chosenFolder?: string): Promise<KnowledgeBaseRecord> {
  if (chosenFolder && (await holdsNotes(chosenFolder))) {
    throw new Error(translate("That folder holds notes already. Please choose another one."));
  }
  const _id = addKnowledgeBaseIdPrefix(generateId());
  const directory = chosenFolder ?? getKnowledgeBaseFolderPath(getDatabaseName(_id));
  const record = { _id, name, type: KnowledgeBaseKind.LOCAL_ONLY, directory };
  await ipcWriteFile(directory + desktopFolders().separator + NEW_DATABASE_FILE, "");
  await localKnowledgeBases.set((known) => [...known, record], NOT_FOR_UNDO);
  // The SQLite server looks the folder up in the stored list.
  await waitUntilChangesAreStored("makeKnowledgeBase");
  return record;
}

/** Every note names its own knowledge base: these cannot be opened as another one, and two would write to one file. */
async function holdsNotes(folder: string): Promise<boolean> {
  if (localKnowledgeBases.getNonReactive().some((record) => getListedFolder(record) === folder)) return true;
  return ipcExists(folder + desktopFolders().separator + DATABASE_FILE);
}

/** Two windows that open at once must not make one each. */
function makeFirstKnowledgeBase(): Promise<KnowledgeBaseRecord> {
  return navigator.locks.request("firstKnowledgeBase", async () => {
    if (localKnowledgeBases.getNonReactive().length === 0) await listKnowledgeBasesOnDisk();
    const known = localKnowledgeBases.getNonReactive();
    const last = known.find(({ _id }) => _id === readLocalStorage(LAST_KNOWLEDGE_BASE));
    return last ?? known[0] ?? makeKnowledgeBase(usualName(0));
  });
}

/** Their list was lost with the settings. Their names were too. */
async function listKnowledgeBasesOnDisk(): Promise<void> {
  const names = await ipcReadDir(getDatabasesFolderPath()).catch(() => []);
  const found = names.filter((name) => name.startsWith(getDatabaseName(LOCAL_KNOWLEDGE_BASE_PREFIX))).sort();
  if (found.length === 0) return;
  const records = found.map((name, index) => ({
    _id: getKnowledgeBaseIdFromDatabaseName(name),
    name: usualName(index),
    type: KnowledgeBaseKind.LOCAL_ONLY,
    directory: getKnowledgeBaseFolderPath(name),
  }));
  await localKnowledgeBases.set(records, NOT_FOR_UNDO);
  await waitUntilChangesAreStored("listKnowledgeBasesOnDisk");
}

const usualName = (index: number) => translate("My notes") + (index === 0 ? "" : ` ${index + 1}`);

function rememberAsLast(id: KnowledgeBaseId): void {
  sessionStorage.setItem(LAST_KNOWLEDGE_BASE, id);
  localStorageIfAny()?.setItem(LAST_KNOWLEDGE_BASE, id);
}

import { ipcMkdir } from "#client/runtime/desktop_host.ts";
import { translate } from "#client/runtime/translate.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId, setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getKnowledgeBaseFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import {
  type KnowledgeBaseId,
  type KnowledgeBaseRecord,
  LOCAL_KNOWLEDGE_BASE_PREFIX,
} from "#client/storage/ids/knowledge_base_forms.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const LAST_KNOWLEDGE_BASE = "lastKnowledgeBaseId";
const { localKnowledgeBases } = knowledgeBaseListSettings;

/** Makes the knowledge base current that was last in use on this computer. The very first start makes one. */
export async function openLastKnowledgeBase(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Local] });
  const known = knownKnowledgeBases();
  const lastId = readLocalStorage(LAST_KNOWLEDGE_BASE);
  const { _id } = known.find((record) => record._id === lastId) ?? known[0] ?? (await makeFirstKnowledgeBase());
  setCurrentKnowledgeBaseId(_id);
  rememberAsLast(_id);
}

/** The window begins anew with the other one, whose tabs come back. Answers false when this computer has none with the id. */
export async function switchKnowledgeBase(id: KnowledgeBaseId, path = "/"): Promise<boolean> {
  if (id === currentKnowledgeBaseId()) return true;
  if (!knownKnowledgeBases().some((record) => record._id === id)) return false;
  await waitUntilChangesAreStored("switchKnowledgeBase");
  beginAnewWith(id, path);
  return true;
}

/** For a window whose present knowledge base cannot be used: there is nothing to be stored. */
export function beginAnewWith(id: KnowledgeBaseId, path = "/"): void {
  rememberAsLast(id);
  sessionStorage.clear();
  location.assign(path);
}

export function knownKnowledgeBases(): KnowledgeBaseRecord[] {
  return [...accountKnowledgeBases(), ...localKnowledgeBases.getNonReactive()];
}

/** Its database comes into being when it is first opened, its folder now: later, a missing one means that it was moved. */
export async function makeKnowledgeBase(name: string): Promise<KnowledgeBaseRecord> {
  const _id = LOCAL_KNOWLEDGE_BASE_PREFIX + generateId();
  const directory = getKnowledgeBaseFolderPath(getDatabaseName(_id));
  const record = { _id, name, type: "local", directory };
  await ipcMkdir(directory, { recursive: true });
  await localKnowledgeBases.set((known) => [...known, record]);
  // The SQLite server looks the folder up in the stored list.
  await waitUntilChangesAreStored("makeKnowledgeBase");
  return record;
}

/** Two windows that open at once must not make one each. */
function makeFirstKnowledgeBase(): Promise<KnowledgeBaseRecord> {
  return navigator.locks.request("firstKnowledgeBase", async () => {
    return localKnowledgeBases.getNonReactive()[0] ?? makeKnowledgeBase(translate("My notes"));
  });
}

function rememberAsLast(id: KnowledgeBaseId): void {
  localStorageIfAny()?.setItem(LAST_KNOWLEDGE_BASE, id);
}

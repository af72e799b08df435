import { translate } from "#client/runtime/translate.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getKnowledgeBaseFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import { type KnowledgeBaseRecord, LOCAL_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const LAST_KNOWLEDGE_BASE = "lastKnowledgeBaseId";

/** Makes the knowledge base current that was last in use on this computer. The very first start makes one. */
export async function openLastKnowledgeBase(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Local] });
  const known = knowledgeBaseListSettings.localKnowledgeBases.getNonReactive();
  const lastId = readLocalStorage(LAST_KNOWLEDGE_BASE);
  const { _id } = known.find((record) => record._id === lastId) ?? known[0] ?? (await makeFirstKnowledgeBase());
  setCurrentKnowledgeBaseId(_id);
  localStorageIfAny()?.setItem(LAST_KNOWLEDGE_BASE, _id);
}

/** Two windows that open at once must not make one each. */
function makeFirstKnowledgeBase(): Promise<KnowledgeBaseRecord> {
  const { localKnowledgeBases } = knowledgeBaseListSettings;
  return navigator.locks.request("firstKnowledgeBase", async () => {
    const [existing] = localKnowledgeBases.getNonReactive();
    if (existing) return existing;
    const _id = LOCAL_KNOWLEDGE_BASE_PREFIX + generateId();
    const directory = getKnowledgeBaseFolderPath(getDatabaseName(_id));
    const record = { _id, name: translate("My notes"), type: "local", directory };
    await localKnowledgeBases.set([record]);
    // The SQLite server looks the folder up in the stored list.
    await waitUntilChangesAreStored("firstKnowledgeBase");
    return record;
  });
}

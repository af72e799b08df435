import { withoutRightsOfPlugins } from "#client/import_export/backup/restored_plugins.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { findSettingDocument, type SettingDocument, writeSettingDocument } from "#client/settings/setting_documents.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getSettingsCollection, SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { LOCAL_USER_ID } from "#client/storage/ids/knowledge_base_forms.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { afterSignIn } from "./after_sign_in.ts";
import { onboardingSettings } from "./onboarding_state.ts";

/** What belongs to one person's beginnings, or to one list of knowledge bases. */
const notBrought = new Set(["knowledgeBases", ...Object.values(onboardingSettings).map(({ keyInDb }) => keyInDb)]);

/**
 * Who has worked alone would lose all settings with the first sign-in: own keys, how Enter works, … They are copied once the
 * account's own have arrived. What the account has ever chosen counts more.
 */
export async function bringSettings(): Promise<void> {
  // All windows start together after a sign-in. Two that write one setting would make two documents.
  await navigator.locks.request("bringSettings", bringSettingsOnce);
}

async function bringSettingsOnce(): Promise<void> {
  const userId = SignInStore.get()?.user._id;
  if (!userId || afterSignIn.bringsSettingsTo.get() !== userId) return;
  const ofAccount = getSettingsCollection(SettingSyncType.Sync);
  await ofAccount.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  // From the file: a collection of that owner would be synchronised too.
  const rows = await execQuery<{ doc: string }>(LOCAL_USER_ID, { text: "SELECT doc FROM user_data", values: [] });
  const documents = rows.map(({ doc }) => JSON.parse(doc) as SettingDocument);
  const isKnown = (key: string) => Tracker.nonreactive(() => findSettingDocument(ofAccount, key)) !== undefined;
  const missing = documents.filter(({ key }) => !notBrought.has(key) && !key.startsWith("usage.") && !isKnown(key));
  // Whoever was here before may have allowed them what the person who signs in never would.
  const { settings, plugins } = await withoutRightsOfPlugins(missing);
  for (const { key, value } of settings) {
    await writeSettingDocument(ofAccount, key, () => ({ value }), NOT_FOR_UNDO.collectionMutationOptions);
  }
  afterSignIn.bringsSettingsTo.clear();
  if (plugins.length === 0) return;
  const names = plugins.join(", ");
  toast.info(translate("Plugins of this computer are off until you allow them again: {{names}}.", { names }), {
    autoClose: false,
  });
}

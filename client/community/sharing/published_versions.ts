import { createNestedSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** By document: a sign of what others read, to be told from what stands there now. */
export const publishedVersions = createNestedSetting<number>({
  key: "publishedDocumentVersions",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

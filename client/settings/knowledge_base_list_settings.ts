import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { createSetting } from "./setting_definition.ts";

export const knowledgeBaseListSettings = {
  /** Those of the account. The backend replaces the list as a whole. */
  knowledgeBases: createSetting<KnowledgeBaseRecord[]>({
    key: "knowledgeBases",
    syncType: SettingSyncType.Sync,
    defaultValue: [],
  }),
  /** Those that only this device has. The SQLite server reads `_id` and `directory` of this stored list. */
  localKnowledgeBases: createSetting<KnowledgeBaseRecord[]>({
    key: "localKnowledgeBases",
    syncType: SettingSyncType.Local,
    defaultValue: [],
  }),
};

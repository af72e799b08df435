import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

export interface UpgradeContext {
  knowledgeBaseId: string;
}

export type UpgradeAction = (context: UpgradeContext) => Promise<unknown>;

export interface GlobalUpgrade {
  name: string;
  action: UpgradeAction;
}

/** What a step leaves for later: links without a name of their own, with how often their pages told no title. */
export const linksToName = createSetting<Readonly<Record<string, number>>>({
  key: "linksToName",
  syncType: SettingSyncType.LocalKB,
  defaultValue: {},
});

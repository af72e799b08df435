/*
 * Supplies one settings group with a single switch, bound to the stored setting that turns AI on
 * or off. Each change also asks for the server's cached AI settings to be cleared, and a failure
 * of that is swallowed.
 */
import { translate } from "#client/runtime/translate.ts";
import { clearServerAiSettingsCache } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";

export function aiSettings(): SettingsGroup[] {
  return [
    {
      key: "features",
      options: [
        {
          kind: "switch",
          title: translate("Let AI help with notes"),
          description: translate("Texts that it works on are sent to the server. Private notes never are."),
          keywords: translate("artificial intelligence privacy formulas off"),
          setting: UserDataStore.enableAIFeatures,
          // The server hears of it with the next exchange at the latest.
          onChange: () => clearServerAiSettingsCache().catch(() => {}),
        },
      ],
    },
  ];
}

/*
 * Describes the "Reading" group of the settings, whose one switch is bound to
 * automaticallyCapitalizeNewZib.
 */
import { translate } from "#client/runtime/translate.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { automaticallyCapitalizeNewZib } from "./reader_settings.ts";

/**
 * This is a function so that the texts are translated at each call, not once when the module
 * loads.
 */
export const readerSettings = (): SettingsGroup[] => [
  {
    key: "reader",
    title: translate("Reading"),
    options: [
      {
        kind: "switch",
        title: translate("Capitalize new concepts"),
        description: translate("Each word of a concept that you make of a highlight begins with a capital letter."),
        keywords: translate("highlight pdf uppercase"),
        setting: automaticallyCapitalizeNewZib,
      },
    ],
  },
];

import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting } from "./setting_definition.ts";

/** In which the user speaks. Nothing while it is that of the interface. */
export const speechToTextLanguage = createSetting<string | null>({
  key: "speechToTextLanguage",
  syncType: SettingSyncType.Sync,
  defaultValue: null,
});

/** For whoever listens to the user: voice typing, and answers that are spoken. */
export const getSpeechToTextLanguage = (): string =>
  speechToTextLanguage.getNonReactive() || getInterfaceLocale() || "en";

import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** What is selected in a PDF or an article becomes a highlight at once. */
export const autoHighlightPDFs = createSetting({
  key: "autoHighlightPDFs",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** A PDF that is shown as text can be listened to. */
export const showAudioPlayback = createSetting({
  key: "showAudioPlayback",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Every word of a concept that is made of a highlight. */
export const automaticallyCapitalizeNewZib = createSetting({
  key: "automaticallyCapitalizeNewZib",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

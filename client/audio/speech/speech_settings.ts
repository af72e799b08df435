import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const { Local, Sync } = SettingSyncType;
const isOn = (key: string) => createSetting<boolean>({ key, syncType: Sync, defaultValue: false });

export const speechSettings = {
  /** 1 is how the voice speaks by itself. */
  textToSpeechRate: createSetting<number>({ key: "textToSpeechRate", syncType: Local, defaultValue: 1 }),
  /** From 0 to 1. */
  outputVolume: createSetting<number>({ key: "voiceOutputVolume", syncType: Local, defaultValue: 1 }),
  isOutputMuted: createSetting<boolean>({ key: "isVoiceOutputMuted", syncType: Local, defaultValue: false }),
  /** "premium": those of a server, where there is one. */
  aiTutorVoice: createSetting<"premium" | "onDevice">({
    key: "aiTutorVoice",
    syncType: Sync,
    defaultValue: "premium",
  }),
  /** Cards of all documents can be read aloud. */
  globalTextToSpeech: isOn("globalTextToSpeech"),
  /** Nobody has to press a button for it. */
  autoPlayTextToSpeech: isOn("autoPlayTextToSpeech"),
  readContentAloud: isOn("readContentAloud"),
};

import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const { Local, Sync } = SettingSyncType;
const isOn = (key: string) => createSetting<boolean>({ key, syncType: Sync, defaultValue: false });

export const speechSettings = {
  /** 1 is how the voice speaks by itself. */
  textToSpeechRate: createSetting<number>({ key: "textToSpeechRate", syncType: Local, defaultValue: 1 }),
  /** Cards of all documents can be read aloud. */
  globalTextToSpeech: isOn("globalTextToSpeech"),
  /** Nobody has to press a button for it. */
  autoPlayTextToSpeech: isOn("autoPlayTextToSpeech"),
  readContentAloud: isOn("readContentAloud"),
};

/** Of a voice that reads. */
export const speakingSpeedOptions = [0.5, 0.75, 1, 1.25, 1.5, 2] as const;

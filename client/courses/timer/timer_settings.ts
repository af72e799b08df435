/*
 * Declares the synced setting that stores the timer record; it names no default, so the store
 * spreads `noTimer` beneath it.
 */
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { TimerRecord } from "./timer_record.ts";

export const interactiveLearnPomodoro = createSetting<TimerRecord>({
  key: "interactiveLearnPomodoro",
  syncType: SettingSyncType.Sync,
});

import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { createSetting } from "./setting_definition.ts";

const syncType = SettingSyncType.Sync;

export interface StudyReminderSchedule {
  /** 0 is Sunday. */
  readonly days: readonly number[];
  readonly hour: number;
  readonly minute: number;
}

/** The server goes by the first two when it writes to the account's phones. */
export const studyReminders = {
  isOn: createSetting<boolean>({ key: "enableDailyPracticeNotifications", syncType, defaultValue: false }),
  hour: createSetting<number>({
    key: "dailyPracticeNotificationHour",
    syncType,
    defaultValue: 18,
    validateFn: (hour) => Number.isInteger(hour) && hour >= 0 && hour < 24,
  }),
  /** These two are for servers that can be so exact. */
  minute: createSetting<number>({ key: "dailyPracticeNotificationMinute", syncType, defaultValue: 0 }),
  days: createSetting<readonly number[]>({
    key: "dailyPracticeNotificationDays",
    syncType,
    defaultValue: [0, 1, 2, 3, 4, 5, 6],
  }),
  /** Of the phones that can be written to. */
  pushTokens: {
    ios: createSetting<string[]>({ key: "pushTokens.ios", syncType, defaultValue: [] }),
    android: createSetting<string[]>({ key: "pushTokens.android", syncType, defaultValue: [] }),
  },
  /** When the user last followed the way to the phone. */
  lastFollowed: createSetting<number>({ key: "immediatelyPromptToEnableNotifications", syncType }),
};

/** Reactive. The application for phones comes from the web application: without that, nobody is led to it. */
export function shouldShowStudyReminder(): boolean {
  const { isOn, lastFollowed, pushTokens } = studyReminders;
  if (!webAppBaseUrl || isOn.get()) return false;
  const hasPhone = pushTokens.ios.get().length + pushTokens.android.get().length > 0;
  return !hasPhone && currentTimeMs() - (lastFollowed.get() ?? 0) >= ONE_HOUR_MS;
}

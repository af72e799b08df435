/*
 * Builds the settings group for reminders, marketing mail and usage analytics. Most rows are bound
 * to a setting object, while the analytics switch reads and writes the privacy store through two
 * functions. The mail switch passes through `subscribe` first, which tells the server and answers
 * whether the change may happen.
 */
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { PrivacyConsentKeys, PrivacySettingsStore } from "#client/settings/privacy_settings.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { studyReminders } from "#client/settings/study_reminders.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { failureText } from "./failure_text.ts";

/**
 * Off until somebody turns it on. This value only remembers the choice; the subscription itself
 * changes through the request in `subscribe`.
 */
const marketingEmails = createSetting<boolean>({
  key: "enableMarketingEmails",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

export function reminderSettings(): SettingsGroup[] {
  // Writes the hours as the interface language does: 15 becomes "3:00 PM" in American English and
  // "15:00" in German. The dates below and the formatter both use local time, so label and value
  // agree.
  const timeFormat = new Intl.DateTimeFormat(getInterfaceLocale(), { hour: "numeric", minute: "2-digit" });
  return [
    {
      key: "reminders",
      title: translate("What you hear of"),
      options: [
        {
          kind: "switch",
          title: translate("Remind me to practise"),
          description: translate("On your phone, once a day."),
          keywords: translate("notification streak push"),
          setting: studyReminders.isOn,
        },
        choice({
          title: translate("Time for daily streak notification"),
          keywords: translate("hour reminder"),
          isShown: () => studyReminders.isOn.get(),
          setting: studyReminders.hour,
          values: Array.from({ length: 24 }, (_, hour) => ({
            value: hour,
            label: timeFormat.format(new Date(2024, 0, 1, hour)),
          })),
        }),
        {
          kind: "switch",
          title: translate("Marketing Emails"),
          description: translate("The latest updates, announcements and helpful articles, right in your inbox."),
          keywords: translate("newsletter subscribe unsubscribe"),
          setting: marketingEmails,
          beforeChange: subscribe,
        },
        {
          kind: "switch",
          title: translate("Help improve Kessaro"),
          description: translate("Sends which features you use, and never your notes."),
          keywords: translate("privacy analytics statistics tracking consent"),
          // Only an exact true counts as consent, so a choice that was never made shows as off.
          valueReactive: () => PrivacySettingsStore.get(PrivacyConsentKeys.AnalyticsConsent) === true,
          onChange: (isOn) => PrivacySettingsStore.set(PrivacyConsentKeys.AnalyticsConsent, isOn),
        },
      ],
    },
  ];
}

/** The switch only turns when the server has agreed. */
async function subscribe(isOn: boolean): Promise<boolean> {
  try {
    // The wanted state is in the path, not in the body: turning the switch on posts to
    // `/marketing_emails/subscribe`.
    await callServerApi(`/marketing_emails/${isOn ? "subscribe" : "unsubscribe"}`, { method: "POST", data: {} });
    return true;
  } catch (error) {
    // The failure is shown and answered with false rather than thrown on, so `beforeChange` gets a
    // boolean either way.
    toast.error(failureText(error));
    return false;
  }
}

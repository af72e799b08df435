/*
 * Builds the settings group for study reminders, marketing emails and privacy. Building it also
 * asks the backend for the current email subscription and writes the answer into the synced
 * setting, so that switch may turn shortly after the rows appear. The other way round, a change
 * made by the user goes to the backend first.
 */
import { z } from "zod";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { PrivacyConsentKeys, PrivacySettingsStore } from "#client/settings/privacy_settings.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { studyReminders } from "#client/settings/study_reminders.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { choice, type SettingsButton, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { router } from "#client/window/routes/page_router.ts";
import { failureText } from "./failure_text.ts";

const subscription = z.object({ subscribed: z.boolean() });
const marketingEmails = createSetting<boolean>({
  key: "enableMarketingEmails",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

export function reminderSettings(): SettingsGroup[] {
  // Not awaited, so the rows are there at once with the stored value. That value also remains when
  // the backend is out of reach or the request fails.
  if (isBackendInReach()) readSubscription().catch((error) => console.warn("The subscription is not known", error));
  // Labels follow the interface language, while the stored value stays a plain hour: 13 reads
  // "1:00 PM" in American English and "13:00" in German. The date used for them below only carries
  // the hour.
  const timeFormat = new Intl.DateTimeFormat(getInterfaceLocale(), { hour: "numeric", minute: "2-digit" });
  return [
    {
      key: "reminders",
      title: translate("Reminders and privacy"),
      options: [
        {
          kind: "switch",
          title: translate("Remind me to practice"),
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
          // Compared with true, so a question not yet answered shows as off.
          valueReactive: () => PrivacySettingsStore.get(PrivacyConsentKeys.AnalyticsConsent) === true,
          onChange: (isOn) => PrivacySettingsStore.set(PrivacyConsentKeys.AnalyticsConsent, isOn),
        },
        {
          kind: "buttons",
          title: translate("Privacy"),
          description: translate("What is kept about you, and for how long."),
          // With neither page among the routes, the row is hidden instead of standing there
          // without buttons.
          isShown: () => privacyPages().length > 0,
          buttons: privacyPages(),
        },
      ],
    },
  ];
}

/** Those that a build has. */
function privacyPages(): SettingsButton[] {
  // The keys are route names: the filter looks them up in the router, and the button goes to the
  // same name. Their order is that of the buttons.
  const pages = { PrivacyPolicy: translate("Privacy Policy"), PrivacyHub: translate("Privacy Hub") };
  return Object.entries(pages)
    .filter(([route]) => router.has(route))
    .map(([route, settingButtonName]) => ({
      settingButtonName,
      async action() {
        await settingsPage().close();
        router.go(route);
      },
    }));
}

/** It may have been changed by the link in a letter. */
async function readSubscription(): Promise<void> {
  // Empty data asks for the current state; the same path with "subscribed" in the data changes it.
  const asks = { method: "POST", data: {}, schema: subscription } as const;
  const { subscribed } = await callServerApi("/auth/marketing_emails", asks);
  // The request to the backend hangs on the row's beforeChange and not on the setting, so writing
  // here does not send the answer back.
  await marketingEmails.set(subscribed, NOT_FOR_UNDO);
}

/** The switch only turns when the server has agreed. */
async function subscribe(isOn: boolean): Promise<boolean> {
  // Answering false leaves the switch as it was. Both ways of refusing show a toast, as the switch
  // alone would not tell why it stays.
  if (!isBackendInReach()) {
    toast.info(translate("Please reconnect to the internet to change this option"));
    return false;
  }
  try {
    await callServerApi("/auth/marketing_emails", { method: "POST", data: { subscribed: isOn }, schema: subscription });
    return true;
  } catch (error) {
    toast.error(failureText(error));
    return false;
  }
}

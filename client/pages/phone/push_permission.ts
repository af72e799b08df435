import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { incrementRequestAlertCount, mayAskForNotifications } from "#client/settings/usage/significant_events.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { type PermissionAnswer, phoneShell } from "./shell/shell.ts";

/** "indeterminate": the person puts it off, or the phone has answered neither. */
export type PermissionResult = "granted" | "denied" | "indeterminate";

interface PrePrompt {
  title: string;
  message: string;
  grantActionTitle?: string;
  dismissActionTitle?: string;
  /** In place of the usual question. */
  showCustomDialog?(): Promise<boolean>;
}

/**
 * A phone asks for a permission once, and takes the answer for good. So the page asks first, and again another day. Once the
 * phone knows, nobody is asked.
 */
async function requestPermissionWithPrePrompt(
  kind: "notifications",
  check: () => Promise<PermissionAnswer>,
  request: () => Promise<PermissionAnswer>,
  { title, message, grantActionTitle, dismissActionTitle, showCustomDialog }: PrePrompt,
): Promise<PermissionResult> {
  const known = (await check()).receive;
  if (known === "granted" || known === "denied") return known;
  void recordUsage("notificationsRequestedPrompt");
  const ask = () =>
    confirmUser(message, {
      title,
      acceptButtonLabel: grantActionTitle ?? translate("Allow Access"),
      cancelButtonLabel: dismissActionTitle ?? translate("Not Now"),
    });
  const isAccepted = await (showCustomDialog ?? ask)();
  incrementRequestAlertCount();
  if (!isAccepted) {
    void recordUsage("notificationsDismissedPrompt");
    const { preferences } = phoneShell();
    const key = `permission.${kind}.count`;
    await preferences.set(key, String(Number((await preferences.get(key)) ?? 0) + 1));
    return "indeterminate";
  }
  void recordUsage("notificationsAcceptedPrompt");
  const { receive } = await request();
  const result = receive === "granted" || receive === "denied" ? receive : "indeterminate";
  const events = { granted: "Accepted", denied: "Denied", indeterminate: "Indeterminate" };
  void recordUsage(`notifications${events[result]}`);
  return result;
}

interface RegisterOptions {
  alertTitle?: string;
  alertMessage?: string;
  /** "none" goes straight to the question of the phone. */
  displayMode?: "dialog" | "none";
}

/** So that the account's reminders reach this phone. */
export async function registerPushNotifications(options: RegisterOptions = {}): Promise<PermissionResult> {
  const { check, register, request } = phoneShell().pushNotifications;
  const result = await requestPermissionWithPrePrompt("notifications", check, request, {
    title: options.alertTitle ?? translate("Let us send you notifications?"),
    message:
      options.alertMessage ??
      translate("Consistency is key to learning. We'll send you reminders when it's time to study!"),
    showCustomDialog: options.displayMode === "none" ? async () => true : undefined,
  });
  if (result === "granted") await register();
  console.log("[notifications] permission status:", result);
  return result;
}

/** After something that the person was pleased about. */
export async function maybeAskForNotifications(): Promise<void> {
  if (phoneShell().isConnected() && mayAskForNotifications()) await registerPushNotifications();
}

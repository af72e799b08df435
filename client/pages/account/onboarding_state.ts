import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const setting = <T>(key: string, defaultValue: T) =>
  createSetting({ key, syncType: SettingSyncType.Sync, defaultValue });

/** What decides whether somebody is led through the first steps, for the first time or again. */
export const onboardingSettings = {
  status: setting<"STARTED" | "COMPLETED" | "SKIPPED" | null>("onboarding.status", null),
  hasClickedSidebarCreateButton: setting("hasClickedSidebarCreateButton", false),
  onboardingDec2025FolderInfographicClosed: setting("onboardingDec2025FolderInfographicClosed", false),
  onboardingDec2025UploadPillTooltipClosed: setting("onboardingDec2025UploadPillTooltipClosed", false),
  warnUserAboutExistingPassword: setting("warnUserAboutExistingPassword", false),
  /** In milliseconds, like the next. */
  lastActiveTime: setting<number | null>("lastActiveTime", null),
  reActivationDates: setting<number[]>("reActivationDates", []),
  isResurrectingUser: setting("isResurrectingUser", false),
  isResurrectingUserTeachCardsAgain: setting("isResurrectingUserTeachCardsAgain", false),
  showedWelcomeBackSlide: setting("showedWelcomeBackSlide", false),
};

/** Set once the account's settings are known. What the pages store ends them; who skips one takes it back, to be away at once. */
export const pendingOnboardingRedirects = {
  onboardingDec2025Experiment3: new ReactiveVar<boolean>(false, Object.is, "onboardingDec2025Experiment3"),
};

/** Reactive, like the next. The account has them behind it, or has gone past them. */
export function areFirstStepsOver(): boolean {
  const status = onboardingSettings.status.get();
  return status === "COMPLETED" || status === "SKIPPED";
}

export function isOnboardingDue(): boolean {
  return pendingOnboardingRedirects.onboardingDec2025Experiment3.get() && !areFirstStepsOver();
}

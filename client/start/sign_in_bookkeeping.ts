import { signedUpOnThisDevice } from "#client/settings/account/account_facts.ts";
import { isAnalyticsTrackingBlocked } from "#client/settings/privacy_settings.ts";
import { captureAnalyticsEvent, registerAnalyticsGroup } from "#client/settings/usage/analytics.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const LAST_SIGNED_IN = "lastSignedInUserId";

/** Counts the first start after a sign-up or a sign-in. The one user that there is without a backend does neither. */
export async function trackSignUpOrSignIn(): Promise<void> {
  const userId = SignInStore.get()?.user._id ?? null;
  const lastUserId = readLocalStorage(LAST_SIGNED_IN);
  if (!userId && !isAnalyticsTrackingBlocked()) void registerAnalyticsGroup();
  if (userId === lastUserId) return;
  if (!userId) {
    localStorageIfAny()?.removeItem(LAST_SIGNED_IN);
    return;
  }
  // At once: another window may be starting too.
  localStorageIfAny()?.setItem(LAST_SIGNED_IN, userId);
  const inviteUserId = readLocalStorage("INVITE_SENDER_ID") ?? undefined;
  for (const event of eventsOf({ isSignUp: signedUpOnThisDevice && !lastUserId, isInvited: Boolean(inviteUserId) })) {
    await recordUsage(event, { inviteUserId });
    if (!isAnalyticsTrackingBlocked()) await captureAnalyticsEvent(event);
  }
}

/** The pages before the sign-in leave notes of what was seen and clicked. */
function eventsOf({ isSignUp, isInvited }: { isSignUp: boolean; isInvited: boolean }): string[] {
  const isNoted = (key: string) => readLocalStorage(key) === "true";
  const hasClicked = isNoted("clickedSignUp");
  const events = isSignUp
    ? [
        Trackables.SignUp,
        isInvited && Trackables.SignedUpAfterInvitation,
        hasClicked && Trackables.ClickSignUpThenSignedUp,
        isNoted("VIEWED_LOCAL_STORAGE_VOZOVADA_KEY") && Trackables.SignedUpAfterVozovada,
      ]
    : [Trackables.SignIn, hasClicked && Trackables.ClickSignUpThenSignedIn];
  return events.filter((event) => event !== false);
}

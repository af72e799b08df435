/*
 * Connects the account routes to their pages: each function checks whether the page makes sense
 * for the present sign-in, then mounts it or redirects to the start. A path to return to after
 * signing in is stored first, before that check. Logging out has no page, only a question.
 */
import type { ComponentType } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { router } from "#client/window/routes/page_router.ts";
import { setPathToRedirectToAfterLogin } from "#client/window/routes/path_after_login.ts";
import type { RouteParams } from "#client/window/routes/route_table.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { ForgotPasswordPage } from "./forgot_password_page.tsx";
import { PrivacyHub } from "./privacy_hub.tsx";
import { signOut } from "./session.ts";
import { SignInPage } from "./sign_in_page.tsx";
import { SignUpPage } from "./sign_up_page.tsx";

/** Somebody is asked to prove who they are, although this device knows them. */
const mustSignInAgain = () =>
  TabSyncedSession.needToReAuthenticate.getNonReactive() || TabSyncedSession.loggingOut.getNonReactive();

/** It is a required page itself, so it must not ask whether one is required. */
export function showSignIn(_: RouteParams, { error, forceShow, redirectTo }: RouteParams): void {
  // Stored before the decision below, so it is kept even when the window is redirected at once.
  if (redirectTo) setPathToRedirectToAfterLogin(redirectTo);
  // Somebody signed in sees the form only if it is forced, or if they must sign in again or are
  // just being logged out. Otherwise they go to the start.
  if (!isSignedOut() && !forceShow && !mustSignInAgain()) router.redirect("/");
  else mount(SignInPage, { error });
}

export function showSignUp({ email }: RouteParams, query: RouteParams): void {
  if (query.redirectTo) setPathToRedirectToAfterLogin(query.redirectTo);
  // Unlike signing in, this has no exception: an account that is signed in can't open the form.
  if (!isSignedOut()) router.redirect("/");
  else {
    // Query values are texts, so a flag counts only when it reads "true"; "1" or a missing value
    // leaves it off.
    mount(SignUpPage, {
      email,
      disableEmailField: query.disableEmailField === "true",
      redirectedFromSignInOfMissingEmail: query.redirectedFromSignInOfMissingEmail === "true",
    });
  }
}

/**
 * Takes nothing from the route and doesn't look at the sign-in, so it opens for anybody.
 */
export const showForgotPassword = (): void => mount(ForgotPasswordPage as ComponentType, {});

export const showPrivacyHub = (): void => mount(PrivacyHub as ComponentType, {});

/** A link from anywhere can lead here. */
export async function askToLogOut(): Promise<void> {
  // The sign-in is checked first, so somebody signed out isn't asked anything.
  const isMeant =
    !isSignedOut() &&
    (await confirmUser(translate("Do you want to log out?"), { acceptButtonLabel: translate("Log out") }));
  // Leaves this address whatever the answer was, and before signing out, so that the question
  // isn't left behind as the current page.
  router.redirect("/");
  if (isMeant) await signOut();
}

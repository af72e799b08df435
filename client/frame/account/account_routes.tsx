/*
 * Declares the routes for signing in and up, logging out, invitations, generated accounts and
 * OAuth. Pages and the functions behind the other routes are imported only when they are needed,
 * so the table itself stays light. Each route carries a `disabled` test: all of them are off
 * without a backend, and the OAuth ones also in the desktop application. The callback routes are
 * added in a loop once the table exists, one for each path.
 */
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { mount } from "../routes/mount.tsx";
import { router } from "../routes/page_router.ts";
import { makeRouteDefinitionTable } from "../routes/route_table.ts";
import { oauthCallbackPaths } from "./oauth_session_cookie.ts";

const spinner = <CenteredSpinner />;
/**
 * The import sits inside the function given to `lazyComponent`, so naming the page here doesn't
 * load its module. The pages below follow the same pattern and share one spinner element.
 */
const SignInPage = lazyComponent(async () => (await import("./sign_in_page.tsx")).SignInPage, spinner);
const SignUpPage = lazyComponent(async () => (await import("./sign_up_page.tsx")).SignUpPage, spinner);
const ForgotPasswordPage = lazyComponent(
  async () => (await import("./forgot_password_page.tsx")).ForgotPasswordPage,
  spinner,
);
const BrowserCallbackPage = lazyComponent(
  async () => (await import("./browser_callback_page.tsx")).BrowserCallbackPage,
  spinner,
);

const isWithoutBackend = () => backendBaseUrl === "";
/** Links reach every route. One that sends the window away belongs to browsers, not to the application. */
const isNoBrowser = () => isWithoutBackend() || Env.app.isDesktop;

/** Somebody is asked to prove who they are, although this device knows them. */
const mustSignInAgain = () =>
  TabSyncedSession.needToReAuthenticate.getNonReactive() || TabSyncedSession.loggingOut.getNonReactive();

export const accountRoutes = makeRouteDefinitionTable()
  .route({
    name: "SignIn",
    path: "/sign-in",
    title: "Sign in",
    disabled: isWithoutBackend,
    // It is a required page itself, so it must not ask whether one is required.
    action(_, { error, forceShow }) {
      // Somebody who is signed in goes to the start page, unless `forceShow` is set or one of the
      // two session flags is up. The flags are read without reactivity, as the action decides
      // once.
      if (!isSignedOut() && !forceShow && !mustSignInAgain()) return router.redirect("/");
      mount(SignInPage, { error });
    },
  })
  .route({
    name: "SignUp",
    path: "/sign-up/:email?",
    title: "Make an account",
    disabled: isWithoutBackend,
    // Both flags are compared with the text "true", so a missing value or "1" counts as false.
    action({ email }, { disableEmailField, redirectedFromSignInOfMissingEmail }) {
      if (!isSignedOut()) return router.redirect("/");
      mount(SignUpPage, {
        email,
        disableEmailField: disableEmailField === "true",
        redirectedFromSignInOfMissingEmail: redirectedFromSignInOfMissingEmail === "true",
      });
    },
  })
  .route({
    name: "ForgotPassword",
    path: "/forgot-password",
    title: "Forgot your password?",
    disabled: isWithoutBackend,
    action: () => mount(ForgotPasswordPage, {}),
  })
  .route({
    name: "LogOutManager",
    path: "/log-out",
    disabled: isWithoutBackend,
    // Whatever the answer, the window goes to "/" before anything is signed out. Only a yes then
    // loads the session module, so a refused question leaves the session as it was.
    async action() {
      if (isSignedOut()) return router.redirect("/");
      // A link from anywhere can lead here.
      const isMeant = await confirmUser(translate("Do you want to log out?"), {
        acceptButtonLabel: translate("Log out"),
      });
      router.redirect("/");
      if (isMeant) await (await import("./session.ts")).signOut();
    },
  })
  .route({
    name: "AcceptInviteRoute",
    path: "/invite/:token",
    disabled: isWithoutBackend,
    // The token is part of the path, while the other two values come from the second argument and
    // are handed on as they are.
    action: async ({ token }, { email, resourceType }) =>
      (await import("./invitations.ts")).followInvitation(token, email, resourceType),
  })
  .route({
    name: "GeneratedAccount",
    path: "/try_it",
    disabled: isWithoutBackend,
    action: async () => (await import("./generated_account.tsx")).startWithGeneratedAccount(),
  })
  .route({
    name: "DesktopLoginStart",
    path: "/desktop_login_start/:provider/:key",
    disabled: isNoBrowser,
    action: async (params) =>
      (await import("./browser_sign_in.ts")).oauthSetKeyRedirect({ key: params.key }, params.provider),
  });

// The path becomes part of the name, which keeps the names apart: "/a" would give
// "OAuthSignInCallback/a".
for (const path of oauthCallbackPaths) {
  accountRoutes.route({
    name: `OAuthSignInCallback${path}`,
    path,
    disabled: isNoBrowser,
    // The ending of the path tells whom the sign-in is for: `_electron` makes `isForApplication`
    // true, any other ending false.
    action: () => mount(BrowserCallbackPage, { isForApplication: path.endsWith("_electron") }),
  });
}

import { translate } from "#client/runtime/translate.ts";
import { joinServerUrl, requestFromBackend } from "#client/storage/backend/backend_request.ts";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { navigateWithUnload } from "#client/window/leaving/reload.ts";
import { router } from "#client/window/routes/page_router.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { encryptDesktopLoginToken } from "./desktop_login_crypto.ts";
import { takeOauthSessionCookie } from "./oauth_session_cookie.ts";
import { completeProviderSignIn, signInAnswer } from "./session.ts";

/* What a page in a browser does for a sign-in with Google or Apple. The application's windows never run it. */

const KEY_OF_APPLICATION = "electronOauthKey";

/** The way back of a sign-in for the web application. */
export async function runOauthCallbackEffects(): Promise<void> {
  clearProviderFragment();
  const session = takeOauthSessionCookie();
  const signIn = session && (await readSession(session));
  if (signIn) return completeProviderSignIn(signIn);
  toast.error(translate("Login failed. Try signing in again."));
  router.redirect(router.pathFor("SignIn"));
}

/** The application has opened the browser with a key of its own: it is needed again at the way back. */
export function oauthSetKeyRedirect({ key }: { key?: string }, provider: string): void {
  if (!key) {
    toast.error(translate("Sign in failed, please contact support."));
    return;
  }
  localStorageIfAny()?.setItem(KEY_OF_APPLICATION, key);
  const path = provider === "google" ? "/auth/google_electron" : "/auth/apple_electron";
  void navigateWithUnload(backendBaseUrl + path);
}

/** The way back of a sign-in for the application: the browser offers to open it with the encrypted session. */
export async function runOauthSignInEffectsDesktop(): Promise<void> {
  clearProviderFragment();
  const session = takeOauthSessionCookie();
  const key = readLocalStorage(KEY_OF_APPLICATION);
  localStorageIfAny()?.removeItem(KEY_OF_APPLICATION);
  if (!session || !key) {
    toast.error(translate("Desktop login failed. Please try again."));
    return;
  }
  const token = await encryptDesktopLoginToken(JSON.stringify(session), key);
  location.assign(`kessaro://desktop_login?token=${token}`);
}

/** Asks the backend whose session it is. Nothing when it does not know. */
export async function readSession(session: string): Promise<SignIn | undefined> {
  try {
    const { data } = await requestFromBackend(joinServerUrl("/auth/session"), {
      method: "POST",
      data: {},
      headers: { "x-auth-token": session },
    });
    return signInAnswer.parse(data) as SignIn;
  } catch (error) {
    console.warn("The session could not be read", error);
    return undefined;
  }
}

/** Some providers leave this behind. */
function clearProviderFragment(): void {
  if (location.hash === "#_=_") location.hash = "";
}

import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { readSession } from "./browser_sign_in.ts";
import { createDesktopLoginKey, decryptDesktopLoginToken, takeDesktopLoginKey } from "./desktop_login_crypto.ts";
import { completeProviderSignIn } from "./session.ts";

const LINK = /^\/?desktop_login\/?\?(.*)$/;

/** Google and Apple are asked in the user's own browser, which then opens the application again. */
export async function signInWithBrowser(provider: "google" | "apple"): Promise<void> {
  const key = encodeURIComponent(createDesktopLoginKey());
  await ipcOpenExternal(`${webAppBaseUrl}/desktop_login_start/${provider}/${key}`);
}

/** Any web page can open such a link. It counts only for a sign-in that this window has begun, and once. */
export async function receiveDesktopLogin(link: string): Promise<void> {
  const key = takeDesktopLoginKey();
  const token = new URLSearchParams(LINK.exec(link)?.[1]).get("token");
  const session = key && token && (await decryptDesktopLoginToken(token, key).catch(() => undefined));
  const signIn = typeof session === "string" ? await readSession(session) : undefined;
  if (signIn) await completeProviderSignIn(signIn);
  else toast.error(translate("Desktop login failed. Please try again."));
}

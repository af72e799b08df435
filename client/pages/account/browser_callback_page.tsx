/*
 * Mounts the page on which a browser sign-in ends, and starts the remaining work once that page is
 * on the screen. One flag picks both the work and what is shown meanwhile: completing the sign-in
 * here, or passing the session on to the application.
 */
import { type ReactElement, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { mount } from "#client/window/screen/mount.tsx";
import { runOauthCallbackEffects, runOauthSignInEffectsDesktop } from "./browser_sign_in.ts";

export { oauthSetKeyRedirect } from "./browser_sign_in.ts";

export const showBrowserCallback = (isForApplication: boolean): void =>
  mount(BrowserCallbackPage, { isForApplication });

/** Where a sign-in with Google or Apple ends. */
function BrowserCallbackPage({ isForApplication }: { isForApplication: boolean }): ReactElement {
  useEffect(() => {
    void (isForApplication ? runOauthSignInEffectsDesktop() : runOauthCallbackEffects());
  }, [isForApplication]);
  // A failure here redirects to the sign-in page, so a spinner is enough.
  if (!isForApplication) return <CenteredSpinner />;
  return (
    <FullWindow title={translate("Desktop App Login")}>
      {translate("Press")} <b>“{translate("Open Kessaro")}”</b>{" "}
      {translate("in the popup, and then close this tab. Welcome to Kessaro!")}
    </FullWindow>
  );
}

import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { AppleIcon, GoogleWhiteIcon } from "#client/ui/icons/icons.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { signInWithBrowser } from "./desktop_sign_in.ts";

/** They lead to an account, whether it exists already or not. */
export function ProviderButtons(): ReactElement | null {
  // A provider sends people back to a page of the web.
  if (!webAppBaseUrl) return null;
  return (
    <div className="flex flex-col gap-2">
      <Button size="large" startEnhancer={GoogleWhiteIcon} onClick={() => void signInWithBrowser("google")}>
        {translate("Continue with Google")}
      </Button>
      <Button size="large" startEnhancer={AppleIcon} onClick={() => void signInWithBrowser("apple")}>
        {translate("Continue with Apple")}
      </Button>
    </div>
  );
}

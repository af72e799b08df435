import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { PrivacyConsentKeys, PrivacySettingsStore } from "#client/settings/privacy_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { router } from "#client/window/routes/page_router.ts";
import { AccountPage } from "./account_page.tsx";

/** Asks whether the use of the application may be measured. New users come here by themselves where the law wants that. */
export function PrivacyHub(): ReactElement {
  const isAsked = FastSession.redirectToPrivacyConsentPage.getNonReactive();
  const answer = async (isAllowed: boolean) => {
    await PrivacySettingsStore.set(PrivacyConsentKeys.AnalyticsConsent, isAllowed);
    await PrivacySettingsStore.set(PrivacyConsentKeys.HasSeenConsent, true);
    // Whoever was sent here goes on to where they wanted to go.
    if (isAsked) FastSession.redirectToPrivacyConsentPage.set(false);
    else router.redirect("/");
  };
  return (
    <AccountPage title={translate("Help improve Kessaro?")} hideBackButton={isAsked}>
      <p>
        {translate(
          "With your consent, Kessaro sends which of its features you use. Your notes, cards and files are never part of it.",
        )}
      </p>
      <p className="zq-clr-content-secondary">{translate("You can change this at any time in the settings.")}</p>
      <div className="flex gap-2">
        <Button size="large" className="flex-1" onClick={() => void answer(false)}>
          {translate("No, thanks")}
        </Button>
        <Button size="large" className="flex-1" onClick={() => void answer(true)}>
          {translate("Yes, allow")}
        </Button>
      </div>
    </AccountPage>
  );
}

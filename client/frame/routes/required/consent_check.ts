/*
 * Decides whether a user who signed up on this device is to be sent to the privacy consent page,
 * and leaves that wish as a flag in FastSession.
 */
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { signedUpOnThisDevice } from "#client/settings/account/account_facts.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { PrivacyConsentKeys, PrivacySettingsStore } from "#client/settings/privacy_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { consentRules } from "../../needs.ts";

const { HasImportedFromOsano, HasSeenConsent } = PrivacyConsentKeys;

/** A new user is asked once, where the law wants that. */
export async function checkRedirectToConsentPage(): Promise<void> {
  const { findCountryCode, configurationOf } = consentRules();
  if (!findCountryCode || !signedUpOnThisDevice) return;
  await UserDataStoreUtils.waitUntilLoaded();
  // Either mark ends the matter before a country is looked up.
  if (PrivacySettingsStore.get(HasImportedFromOsano) || PrivacySettingsStore.get(HasSeenConsent)) return;
  const countryCode = await findCountryCode();
  addInMemoryLog("checkRedirectToConsentPage", "In `checkRedirectToConsentPage`, countryCode is", countryCode);
  // Where no consent is called for it is marked as seen, so the next call stops at the check
  // above.
  if (configurationOf(countryCode) === "NoConsentConfig") await PrivacySettingsStore.set(HasSeenConsent, true);
  else FastSession.redirectToPrivacyConsentPage.set(true);
}

import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { signedUpOnThisDevice } from "#client/settings/account/account_facts.ts";
import { ConsentBannerVariant, mustAskFirst, variantOfCountry } from "#client/settings/consent_rules.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { getPrivacyDefault, PrivacyConsentKeys, PrivacySettingsStore } from "#client/settings/privacy_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

const { CountryCode, HasImportedFromOsano, HasSeenConsent } = PrivacyConsentKeys;

/** A new user is asked once, where the law wants that. Without a backend nothing is ever measured. */
export async function checkRedirectToConsentPage(): Promise<void> {
  if (!backendBaseUrl || !signedUpOnThisDevice) return;
  await UserDataStoreUtils.waitUntilLoaded();
  if (PrivacySettingsStore.get(HasImportedFromOsano) || PrivacySettingsStore.get(HasSeenConsent)) return;
  await ensureConsentCountryCode();
  const countryCode = String(getPrivacyDefault(CountryCode));
  addInMemoryLog("checkRedirectToConsentPage", "In `checkRedirectToConsentPage`, countryCode is", countryCode);
  if (mustAskFirst(variantOfCountry(countryCode)!)) FastSession.redirectToPrivacyConsentPage.set(true);
  else await PrivacySettingsStore.set(HasSeenConsent, true);
}

/** By the settings of the system: no server has to know where somebody is. */
async function ensureConsentCountryCode(): Promise<void> {
  if (typeof PrivacySettingsStore.get(CountryCode) === "string") return;
  const { region = "FALLBACK" } = new Intl.Locale(navigator.language).maximize();
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  // Many in Europe read their computer in English as it is written in America.
  const isAsked = mustAskFirst(variantOfCountry(region) ?? ConsentBannerVariant.Hidden);
  await PrivacySettingsStore.set(CountryCode, timeZone.startsWith("Europe/") && !isAsked ? "IS" : region);
}

import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { createSetting } from "./setting_definition.ts";

export const PrivacyConsentKeys = {
  AnalyticsConsent: "privacy.consent.analytics",
  CountryCode: "privacy.country-code",
  HasSeenConsent: "privacy.has-seen-consent",
  HasImportedFromOsano: "privacy.has-imported-from-osano",
} as const;

export type PrivacyConsentKey = (typeof PrivacyConsentKeys)[keyof typeof PrivacyConsentKeys];

/** What stands for a value until the account's settings have loaded. */
export interface NotYetInitialized {
  notYetInitialized: true;
  default: boolean | string;
}

const defaults: Record<PrivacyConsentKey, boolean | string> = {
  [PrivacyConsentKeys.AnalyticsConsent]: false,
  [PrivacyConsentKeys.CountryCode]: "IS",
  [PrivacyConsentKeys.HasSeenConsent]: false,
  [PrivacyConsentKeys.HasImportedFromOsano]: false,
};

export const PrivacySettingsStore = {
  /** Reactive. Nothing when the user was never asked. */
  get(key: PrivacyConsentKey): boolean | string | NotYetInitialized | undefined {
    const hasLoaded = storesLoadState.hasLoaded({ stores: [SettingSyncType.Sync] });
    return hasLoaded ? settingOf(key).get() : { notYetInitialized: true, default: defaults[key] };
  },

  set(key: PrivacyConsentKey, value: boolean | string): Promise<void> {
    return settingOf(key).set(value);
  },
};

function settingOf(key: PrivacyConsentKey) {
  return createSetting<boolean | string>({ key, syncType: SettingSyncType.Sync });
}

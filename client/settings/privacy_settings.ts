/*
 * Keeps the privacy answers in synced settings of the account and derives what holds where there
 * is no answer. Reads go through one store object, which hands out a placeholder until the synced
 * settings have loaded. The default for measuring is worked out from the stored country, while the
 * check for blocking looks at the stored consent alone and never at that default. Values from
 * outside can be tested against the key before they are written.
 */
import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { allowsAnalyticsUnasked, type ConsentBannerVariant, variantOfCountry } from "./consent_rules.ts";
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

/**
 * These stand inside the placeholder, and their types are what outside values are checked against.
 */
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

export function isNotYetInitialized(value: unknown): value is NotYetInitialized {
  return typeof value === "object" && value !== null && (value as NotYetInitialized).notYetInitialized === true;
}

/** What counts for somebody who was never asked: it follows from the law of the country. */
export function getPrivacyDefault(key: PrivacyConsentKey): boolean | string {
  const stored = PrivacySettingsStore.get(PrivacyConsentKeys.CountryCode);
  // The placeholder is an object, so before loading the country is "FALLBACK", not the "IS" it
  // carries. A stored "us" becomes "US", and "xx", which has no variant, becomes "FALLBACK".
  const countryCode = typeof stored === "string" && variantOfCountry(stored) ? stored.toUpperCase() : "FALLBACK";
  if (key === PrivacyConsentKeys.CountryCode) return countryCode;
  return key === PrivacyConsentKeys.AnalyticsConsent
    ? allowsAnalyticsUnasked(variantOfCountry(countryCode) as ConsentBannerVariant)
    : false;
}

/** A value that comes from outside. */
export function isValidConsentValue(key: PrivacyConsentKey, value: unknown): boolean {
  // A country must be a known one, in either case of letters. A value that is no string falls
  // through to the comparison of types and fails there.
  if (key === PrivacyConsentKeys.CountryCode && typeof value === "string") return variantOfCountry(value) !== undefined;
  return typeof value === typeof defaults[key];
}

/** Nothing is measured unless the user has agreed. */
export function isAnalyticsTrackingBlocked(): boolean {
  try {
    // Compared with true itself, because a missing answer, the text "true" and the truthy
    // placeholder must all block.
    return PrivacySettingsStore.get(PrivacyConsentKeys.AnalyticsConsent) !== true;
  } catch {
    // A read that throws counts as no consent.
    return true;
  }
}

function settingOf(key: PrivacyConsentKey) {
  // Has no default value, so that a question never asked reads as undefined and can be told from a
  // refusal.
  return createSetting<boolean | string>({ key, syncType: SettingSyncType.Sync });
}

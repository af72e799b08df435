/*
 * Checks which privacy answers hold for a given stored value, without opening any storage. The
 * store's reader is replaced by a stub, and the exported functions run for real on what it
 * returns, down to the country rules they consult.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  getPrivacyDefault,
  isAnalyticsTrackingBlocked,
  isValidConsentValue,
  PrivacyConsentKeys,
  PrivacySettingsStore,
} from "./privacy_settings.ts";

const { AnalyticsConsent, CountryCode } = PrivacyConsentKeys;
afterEach(() => void vi.restoreAllMocks());

/**
 * The stub ignores the key, so the country and the consent read the same value. It takes effect
 * because the functions call the reader through the exported object.
 */
const withStored = (value: unknown) => vi.spyOn(PrivacySettingsStore, "get").mockReturnValue(value as never);

test.each([
  [{ notYetInitialized: true, default: "IS" }, "FALLBACK", true],
  [undefined, "FALLBACK", true],
  ["xx", "FALLBACK", true],
  ["us", "US", true],
  ["DE", "DE", false],
  ["BR", "BR", false],
])("from %j, %s counts as the country, and measuring unasked is allowed: %s", (stored, country, isAllowed) => {
  withStored(stored);
  expect([getPrivacyDefault(CountryCode), getPrivacyDefault(AnalyticsConsent)]).toEqual([country, isAllowed]);
});

// The text "true" is no consent: the answer has to be the boolean itself.
test.each([
  [true, false],
  ["true", true],
  [undefined, true],
])("with %j as the answer nothing is measured: %s", (stored, isBlocked) => {
  withStored(stored);
  expect(isAnalyticsTrackingBlocked()).toBe(isBlocked);
});

test.each([
  [CountryCode, "de", true],
  [CountryCode, "xx", false],
  [CountryCode, 5, false],
  [AnalyticsConsent, "true", false],
  [AnalyticsConsent, false, true],
])("%s may be %j: %s", (key, value, isValid) => expect(isValidConsentValue(key, value)).toBe(isValid));

import { readLocalStorage } from "#libs/shared/local_storage.ts";

export const DEVICE_LANGUAGE_KEY = "translation_languagecode";

/** Which language the interface speaks, and since when, in milliseconds; 0 when nobody knows. */
export interface LanguageSetting {
  languageCode: string;
  lastChangedAt: number;
}

export function isLanguageSetting(value: unknown): value is LanguageSetting {
  const { languageCode, lastChangedAt } = (value ?? {}) as Partial<LanguageSetting>;
  return typeof languageCode === "string" && typeof lastChangedAt === "number";
}

export function readDeviceLanguage(): LanguageSetting {
  return parseDeviceLanguage(readLocalStorage(DEVICE_LANGUAGE_KEY));
}

/** What this device has stored: the setting as JSON, or from older versions the code alone. */
export function parseDeviceLanguage(stored: string | null): LanguageSetting {
  if (stored === null) return { languageCode: "en", lastChangedAt: 0 };
  try {
    const parsed: unknown = JSON.parse(stored);
    if (isLanguageSetting(parsed)) return parsed;
  } catch {
    // A code alone.
  }
  return { languageCode: stored, lastChangedAt: 0 };
}

/** The language was chosen on this device or on another one of the account: the later choice counts, else that of the device. */
export function reconcile(device: LanguageSetting, account: LanguageSetting) {
  const isFromAccount = account.lastChangedAt > device.lastChangedAt;
  const isSame = device.languageCode === account.languageCode;
  return {
    chosen: isFromAccount ? account : device,
    isSame,
    // Texts are on screen already in the language of the device.
    needsRestart: !isSame && isFromAccount,
  };
}

/*
 * Chooses the language of the interface, remembers it on the device and in the account, and loads
 * its texts and date formats. At the start, the choice of the device and that of the account are
 * reconciled; later changes go through setTranslationLanguageCode. Both paths set the code, store
 * it and then load, and a restart comes last, since texts on screen do not change by themselves.
 */
import dayjs from "dayjs";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { ipcRestart } from "#client/runtime/desktop_host.ts";
import { sleep } from "#client/runtime/sleep.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import {
  getInterfaceLanguageCode,
  installTranslations,
  setInterfaceLanguageCode,
  translate,
} from "#client/runtime/translate.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { sendRequest } from "#libs/shared/http_request.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { findInterfaceLanguage, getLanguageDirection, platformLanguageCode } from "./interface_languages.ts";
import { isLanguageSetting, type LanguageSetting, parseDeviceLanguage, reconcile } from "./language_choice.ts";

const DEVICE_KEY = "translation_languagecode";
const TIME_TO_READ_MS = 1000;

const { Sync } = SettingSyncType;
/**
 * Carries the time of the choice along with the code. The setting below has the code alone, and is
 * read only when this one holds no valid value.
 */
const currentLanguageSetting = createSetting<LanguageSetting>({ key: "currentLanguageSetting", syncType: Sync });
const currentLanguageCode = createSetting<string>({ key: "currentLanguageCode", syncType: Sync });
const weekStartsOnMonday = createSetting<boolean>({ key: "weekStartsOnMonday", syncType: Sync });
/** The interface is laid out from right to left. */
export const globalRTLMode = createSetting({ key: "globalRTLMode", syncType: Sync, defaultValue: false });

/**
 * Also becomes true when the texts could not be fetched, as that failure is reported and not
 * thrown. Whoever waits is then not held up by a missing connection.
 */
const translationsLoaded = new WaitableFlag("translationsLoaded");
export const waitForTranslationsLoaded = () => translationsLoaded.waitUntilTrue();

/** Runs once, after the start: speaks the language that was chosen last, on this device or on another one of the account. */
export async function applyStoredInterfaceLanguage(): Promise<void> {
  const device = parseDeviceLanguage(readLocalStorage(DEVICE_KEY));
  // The settings of the account may be read only after this; earlier, a stored choice could look
  // like none.
  await UserDataStoreUtils.waitUntilLoaded({ stores: [Sync] });
  Tracker.autorun(() => {
    document.documentElement.dir = globalRTLMode.get() ? "rtl" : "ltr";
  }, "globalRTLMode");
  const stored = currentLanguageSetting.getNonReactive();
  // A code without a time gets 0, the earliest one, so it does not pass for a recent choice. If
  // the account has no code either, that of the device stands in.
  const account = isLanguageSetting(stored)
    ? stored
    : { languageCode: currentLanguageCode.getNonReactive() ?? device.languageCode, lastChangedAt: 0 };
  const { chosen, isSame, needsRestart } = reconcile(device, account);
  setInterfaceLanguageCode(chosen.languageCode);
  // Has to be finished before the restart below, which reads the choice again.
  if (!isSame) await storeLanguage(chosen);
  await Promise.all([fetchAndCacheTranslations(chosen.languageCode), loadDateLocales(chosen.languageCode)]);
  translationsLoaded.set(true);
  // Only now, with the texts installed, can the message appear in the new language. The pause
  // leaves time to read it.
  if (!needsRestart) return;
  toast.info(translate("Reloading to apply your new translation language"));
  await sleep(TIME_TO_READ_MS);
  await ipcRestart();
}

/** Texts that are on screen stay as they are until the application starts again. */
export async function setTranslationLanguageCode(code: string): Promise<void> {
  // Turns the page around at once, through the autorun above. It is set before storeLanguage, so
  // that the wait for stored changes in there comes after this setting too.
  await globalRTLMode.set(getLanguageDirection(code) === "rtl");
  setInterfaceLanguageCode(code);
  await storeLanguage({ languageCode: code, lastChangedAt: currentTimeMs() });
  await Promise.all([fetchAndCacheTranslations(code), loadDateLocales(code)]);
}

/**
 * For languages whose code in the interface differs from the one used for study: "pt" becomes
 * "pt-br". Codes that are not listed are used as they are.
 */
const interfaceCodesByStudyCode: Record<string, string> = { el: "gr", pt: "pt-br" };

/** For the language menu. */
export async function changeLanguageAndRestart(code: string): Promise<void> {
  await setTranslationLanguageCode(code);
  await ipcRestart();
}

/** For a language that somebody learns in. Answers whether the interface speaks another one now. */
export async function setStudyInterfaceLanguage(studyCode: string): Promise<boolean> {
  const code = interfaceCodesByStudyCode[studyCode] ?? studyCode;
  // A language that the interface does not have changes nothing, nor does the one it already
  // speaks. This spares a needless download and a new time of change.
  if (!findInterfaceLanguage(code) || code === getInterfaceLanguageCode()) return false;
  await setTranslationLanguageCode(code);
  return true;
}

async function storeLanguage(setting: LanguageSetting): Promise<void> {
  // The device keeps its own copy because it can be read at the start before the settings are
  // loaded. Where there is no local storage, this step is left out.
  localStorageIfAny()?.setItem(DEVICE_KEY, JSON.stringify(setting));
  await Promise.all([currentLanguageSetting.set(setting), currentLanguageCode.set(setting.languageCode)]);
  // Callers may restart right after this, so it returns only when the writes have been waited for.
  await waitUntilChangesAreStored("interfaceLanguage");
}

/** The texts come from the web application. Without one, or without it within reach, they stay as they are. */
async function fetchAndCacheTranslations(code: string): Promise<void> {
  if (code === "en" || !webAppBaseUrl) return;
  try {
    const catalogue = await fetchCatalogue(code);
    if (!catalogue) throw new Error(`Translation catalog ${code}.json is not a JSON object`);
    // This second catalogue is optional, and a failure to get it is ignored. Where both have a
    // text, the one from here wins, as it is spread last.
    const overrides = await fetchCatalogue(`${code}_static`).catch(() => undefined);
    installTranslations(code, { ...catalogue, ...overrides });
  } catch (error) {
    reportErrorToSentry(`Failed to fetch translations for ${code}`, {}, error);
  }
}

async function fetchCatalogue(name: string): Promise<Record<string, string> | undefined> {
  const address = `${webAppBaseUrl}/assets/translations/${name}.json`;
  const { data } = await sendRequest(address, { method: "GET", responseType: "json" });
  // An array is turned away, and null, whose type is also "object", becomes undefined. The texts
  // themselves are not checked.
  return typeof data === "object" && !Array.isArray(data) ? (data ?? undefined) : undefined;
}

async function loadDateLocales(code: string): Promise<void> {
  const load = findInterfaceLanguage(code)?.loadDateLocale;
  // Undefined when the language has no loader, false when loading failed. Both lead to the English
  // locale, so dates stay readable.
  const isLoaded = await load?.().then(
    () => true,
    () => false,
  );
  const locale = isLoaded ? platformLanguageCode(code) : "en";
  dayjs.locale(locale);
  const { Ls } = dayjs as unknown as { Ls: Record<string, { weekStart?: number }> };
  // Writes into the locale object that dayjs shares, so it applies wherever dayjs uses this
  // locale. The locale must be registered under this very name. 1 is Monday and 0 is Sunday, which
  // also holds while the setting is unset; a later change of it has no effect here until this runs
  // again.
  Ls[locale].weekStart = weekStartsOnMonday.getNonReactive() ? 1 : 0;
}

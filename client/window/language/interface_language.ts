import dayjs from "dayjs";
import { refreshPowerupNamesForLanguage } from "#client/model/powerups/powerup_zibs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import {
  firstDayOfWeek,
  getInterfaceLanguageCode,
  setInterfaceLanguageCode,
  translate,
} from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { mayEndWork } from "../leaving/leaving.ts";
import { restartApp } from "../leaving/reload.ts";
import { fetchAndCacheTranslations, installStoredTranslations } from "./catalogues.ts";
import { findInterfaceLanguage, getLanguageDirection, platformLanguageCode } from "./interface_languages.ts";
import {
  DEVICE_LANGUAGE_KEY,
  isLanguageSetting,
  type LanguageSetting,
  readDeviceLanguage,
  reconcile,
} from "./language_choice.ts";

const POWERUP_NAMES_KEY = "lastPowerupNameLanguage";
const TIME_TO_READ_MS = 1000;

const { Sync } = SettingSyncType;
const currentLanguageSetting = createSetting<LanguageSetting>({ key: "currentLanguageSetting", syncType: Sync });
const currentLanguageCode = createSetting<string>({ key: "currentLanguageCode", syncType: Sync });
/** The interface is laid out from right to left. Nothing while no language was ever chosen. */
export const globalRTLMode = createSetting<boolean>({ key: "globalRTLMode", syncType: Sync });

const translationsLoaded = new WaitableFlag("translationsLoaded");
export const waitForTranslationsLoaded = () => translationsLoaded.waitUntilTrue();

let hasStoredTranslations = false;

/** Before the first screen, without the store and the network: the language of the last start. */
export async function speakDeviceLanguage(): Promise<void> {
  const code = speak(readDeviceLanguage().languageCode);
  document.dir = getLanguageDirection(code);
  [hasStoredTranslations] = await Promise.all([installStoredTranslations(code), loadDateLocales(code)]);
}

/** Runs once, after the start: speaks the language that was chosen last, on this device or on another one of the account. */
export async function applyStoredInterfaceLanguage(): Promise<void> {
  const device = readDeviceLanguage();
  await UserDataStoreUtils.waitUntilLoaded({ stores: [Sync] });
  const stored = currentLanguageSetting.getNonReactive();
  const account = isLanguageSetting(stored)
    ? stored
    : { languageCode: currentLanguageCode.getNonReactive() ?? "en", lastChangedAt: 0 };
  const { chosen, isSame, needsRestart } = reconcile(device, account);
  const code = speak(chosen.languageCode);
  if (!isSame) await storeLanguage(chosen);
  const [isFetched] = await Promise.all([fetchAndCacheTranslations(code), loadDateLocales(code)]);
  followLayoutSettings(code);
  translationsLoaded.set(true);
  if (needsRestart) {
    toast.info(translate("Reloading to apply your new translation language"));
    await sleep(TIME_TO_READ_MS);
    await restartApp();
  } else if ((isFetched || hasStoredTranslations) && (readLocalStorage(POWERUP_NAMES_KEY) ?? "en") !== code) {
    await refreshPowerupNamesForLanguage();
    localStorageIfAny()?.setItem(POWERUP_NAMES_KEY, code);
  }
}

/** Texts that are on screen stay as they are until the application starts again. */
async function chooseLanguage(code: string): Promise<void> {
  await globalRTLMode.set(getLanguageDirection(code) === "rtl", NOT_FOR_UNDO);
  speak(code);
  await storeLanguage({ languageCode: code, lastChangedAt: currentTimeMs() });
}

/** `beforehand` runs once nothing is in the way. Answers false when nothing has changed. */
export async function changeLanguageAndRestart(code: string, beforehand?: () => Promise<void>): Promise<boolean> {
  if (!(await mayEndWork(translate("Restart")))) return false;
  // Else the application would come back in English.
  if (!(await fetchAndCacheTranslations(code))) {
    const { name = code } = findInterfaceLanguage(code) ?? {};
    toast.error(translate("The texts in {{name}} could not be fetched. Please try again later.", { name }));
    return false;
  }
  await beforehand?.();
  await chooseLanguage(code);
  await restartApp();
  return true;
}

const interfaceCodesByStudyCode: Record<string, string> = { el: "gr", pt: "pt-br" };

/** For a language that somebody learns in. Answers whether the interface speaks another one now. */
export async function setStudyInterfaceLanguage(studyCode: string): Promise<boolean> {
  const code = interfaceCodesByStudyCode[studyCode] ?? studyCode;
  if (!findInterfaceLanguage(code) || code === getInterfaceLanguageCode()) return false;
  await chooseLanguage(code);
  await Promise.all([fetchAndCacheTranslations(code), loadDateLocales(code)]);
  return true;
}

/** Answers what is spoken. A stored code may be anything, and the platform formats nothing for one that it does not know. */
function speak(storedCode: string): string {
  const code = findInterfaceLanguage(storedCode) ? storedCode : "en";
  setInterfaceLanguageCode(code);
  document.documentElement.lang = platformLanguageCode(code);
  return code;
}

async function storeLanguage(setting: LanguageSetting): Promise<void> {
  localStorageIfAny()?.setItem(DEVICE_LANGUAGE_KEY, JSON.stringify(setting));
  await Promise.all([
    currentLanguageSetting.set(setting, NOT_FOR_UNDO),
    currentLanguageCode.set(setting.languageCode, NOT_FOR_UNDO),
  ]);
  await waitUntilChangesAreStored("language_setting_utils.setLanguageSettingToUserDataStore");
}

async function loadDateLocales(code: string): Promise<void> {
  try {
    await findInterfaceLanguage(code)?.loadDateLocale?.();
    dayjs.locale(platformLanguageCode(code));
  } catch (error) {
    console.warn(`Dates cannot be written in ${code}`, error);
    dayjs.locale("en");
  }
}

function followLayoutSettings(code: string): void {
  Tracker.autorun(() => {
    const isRightToLeft = globalRTLMode.get() ?? getLanguageDirection(code) === "rtl";
    document.dir = isRightToLeft ? "rtl" : "ltr";
    const { Ls } = dayjs as unknown as { Ls: Record<string, { weekStart?: number }> };
    for (const locale of Object.values(Ls)) locale.weekStart = firstDayOfWeek();
  }, "layoutSettings");
}

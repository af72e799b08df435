/*
 * Gathers the settings of several modules into one object and finds a setting by the key it is
 * stored under. The lookup flattens that object anew with each call and takes the first match.
 */
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { coreUserSettings } from "./core_user_settings.ts";
import { editingSettings } from "./editing_settings.ts";
import { SettingDefinition } from "./setting_definition.ts";
import { settingsTable } from "./settings_table.ts";
import { getStoredUsageDataItem } from "./usage/record_usage.ts";

/**
 * On equal names the later spread wins.
 */
export const UserDataStore = {
  ...coreUserSettings,
  ...editingSettings,
  ...settingsTable,
  appUsage: getStoredUsageDataItem,
};
export const UserDataStoreUtils = storesLoadState;

/** The setting in use that has this stored key: not one that an upgrade has replaced. */
export function mapSettingNameToStore(keyInDb: string): SettingDefinition<any> | undefined {
  return inUse().find((setting) => setting.keyInDb === keyInDb);
}

/**
 * Tested against the property's name, not the stored key.
 */
const REPLACED = /LegacyUserLevel|__DEPRECATED__|^oldDarkMode$/;

function inUse(): SettingDefinition<any>[] {
  return Object.entries(UserDataStore).flatMap(([name, entry]) => {
    // A function such as appUsage makes a setting per event, so it has no single key to compare.
    if (REPLACED.test(name) || typeof entry === "function") return [];
    // Anything else is a group of settings, one level deep.
    return entry instanceof SettingDefinition ? [entry] : Object.values(entry);
  });
}

/*
 * Reads and writes what plugins keep in the synced settings collection. A write waits for the
 * collection, takes all stored entries and lets checkPluginStorage judge the new value beside
 * them. An error ends the write, while warnings only go to the console and the value is stored all
 * the same.
 */
import { isDeeperThan, MOST_FOREIGN_LEVELS } from "#client/runtime/values/records.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { findSettingDocument, type SettingDocument, writeSettingDocument } from "#client/settings/setting_documents.ts";
import { getSettingsCollection, SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const LONGEST_KEY = 1000;
/**
 * 900 times 1024, the 900 KB of the message below; MUCH_BYTES is 10 times 1024 times 1024.
 */
const LARGEST_ENTRY_BYTES = 921_600;
const MANY_ENTRIES = 1000;
const MUCH_BYTES = 10_485_760;

/** What plugins store with the account. A plugin owns all whose keys begin with one of its own two beginnings. */
export const storedKeyOf = (pluginId: string, key: string): string => `plugin|${pluginId}|${key}`;
export const getPluginSettingKey = (pluginId: string, settingId: string): string =>
  `pluginSetting.${pluginId}.${settingId}`;

const collection = () => getSettingsCollection(SettingSyncType.Sync);

export async function readPluginStorage(storedKey: string): Promise<unknown> {
  // Before the store has loaded, an entry that exists could be taken for a missing one, which
  // reads as undefined.
  await collection().waitUntilReactiveStoreLoaded();
  return findSettingDocument(collection(), storedKey)?.value;
}

/** One write of a plugin after the other, so that each counts what the one before has stored. */
export function writePluginSyncedStorage(
  pluginId: string,
  key: string,
  storedKey: string,
  value: unknown,
): Promise<void> {
  // The lock carries the plugin's id, so writes of different plugins don't wait for each other.
  return withLock(`pluginStorage.${pluginId}`, async () => {
    await collection().waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    const stored = collection().findAllNonReactive() as SettingDocument[];
    const problem = checkPluginStorage(pluginId, { key, storedKey, value }, stored);
    if (problem.error) throw new Error(problem.error);
    for (const warning of problem.warnings) console.warn(warning);
    await writeSettingDocument(collection(), storedKey, () => ({ value }), NOT_FOR_UNDO.collectionMutationOptions);
  });
}

/** What speaks against an entry, beside all that is stored. */
export function checkPluginStorage(
  pluginId: string,
  { key, storedKey, value }: { key: string; storedKey: string; value: unknown },
  stored: readonly Pick<SettingDocument, "key" | "value">[],
): { error?: string; warnings: string[] } {
  const warnings: string[] = [];
  // With an empty key only the beginnings are left, "plugin|p|" and "pluginSetting.p." for a
  // plugin "p". The separator at their end keeps "p" from owning what "p2" has stored.
  const beginnings = [storedKeyOf(pluginId, ""), getPluginSettingKey(pluginId, "")];
  const owned = stored.filter((entry) => beginnings.some((beginning) => entry.key?.startsWith(beginning)));
  const former = owned.find((entry) => entry.key === storedKey);
  if (key.length > LONGEST_KEY) {
    return { warnings, error: "Plugin synced storage key rejected because it exceeds the 1000 character limit." };
  }
  // Overwriting adds no key, so only a new one counts: with 1000 owned, the next new key brings
  // the warning.
  if (!former && owned.length >= MANY_ENTRIES) {
    warnings.push(
      "Plugin synced storage warning: the plugin has exceeded the temporary limit of 1000 synced keys. This write is allowed for now.",
    );
  }
  // Comes before the size is taken, so JSON.stringify is not given a value nested deeper than
  // this.
  if (isDeeperThan(MOST_FOREIGN_LEVELS, value)) {
    return {
      warnings,
      error: `Plugin synced storage write rejected because it has more than ${MOST_FOREIGN_LEVELS} levels.`,
    };
  }
  const size = sizeOf({ value });
  const formerSize = former ? sizeOf(former) : 0;
  // An entry that is already too large may still shrink: from 1,000,000 to 950,000 bytes passes,
  // though it stays above the limit, while the same size again is refused.
  if (size > LARGEST_ENTRY_BYTES && size >= formerSize) {
    return {
      warnings,
      error: "Plugin synced storage write rejected because it would exceed the 900 KB per-item limit.",
    };
  }
  const formerTotal = owned.reduce((sum, entry) => sum + sizeOf(entry), 0);
  // The former value gives way to the new one. With 10,000,000 bytes owned, replacing 200,000 by
  // 900,000 makes 10,700,000, which is above the limit and more than before, so it warns.
  const total = formerTotal - formerSize + size;
  if (total > MUCH_BYTES && total >= formerTotal) {
    warnings.push(
      "Plugin synced storage warning: the plugin has exceeded the temporary 10 MB total limit. This write is allowed for now.",
    );
  }
  return { warnings };
}

/** Of what the plugin has stored there, as it is sent. */
const sizeOf = ({ value }: { value: unknown }) =>
  new TextEncoder().encode(typeof value === "string" ? value : (JSON.stringify(value) ?? "")).length;

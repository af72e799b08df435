import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting, type SettingDefinition } from "../setting_definition.ts";

export interface UsageItem {
  count: number;
  /** In milliseconds. */
  lastUsed?: number;
}

/** How often the user has done something, on all devices. Tips and tutorials go by it. */
export function appUsage(event: string): SettingDefinition<UsageItem> {
  return createSetting<UsageItem>({
    key: `usage.${event}`,
    syncType: SettingSyncType.Sync,
    defaultValue: { count: 0 },
  });
}

/** Counts one more use. Nobody needs to wait for it, and no failure of it reaches the caller. */
export async function recordUsage(event: string, options: { onlyRecordOnce?: boolean } = {}): Promise<void> {
  const countOne = (usage: UsageItem): UsageItem =>
    options.onlyRecordOnce && usage.count > 0 ? usage : { count: usage.count + 1, lastUsed: currentTimeMs() };
  try {
    await appUsage(event).set(countOne, { collectionMutationOptions: { dontAddToUndoRedo: true } });
  } catch (error) {
    console.error(`Failed to record the use of ${event}`, error);
  }
}

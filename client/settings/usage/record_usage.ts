import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting, NOT_FOR_UNDO, type SettingDefinition } from "../setting_definition.ts";

export interface UsageItem {
  count: number;
  /** In milliseconds. */
  lastUsed?: number;
}

/** How it came about, such as `{ triggeredBy: "shortcut" }`. Never the text of a note. */
export type UsageData = Record<string, string | number | boolean | null | undefined>;

/** How often the user has done something, on all devices. Tips and tutorials go by it. */
export function getStoredUsageDataItem(event: string): SettingDefinition<UsageItem> {
  return createSetting<UsageItem>({
    key: `usage.${event}`,
    syncType: SettingSyncType.Sync,
    defaultValue: { count: 0 },
  });
}

/** Counts one more use, in a window or in the heavy worker. Nobody needs to wait for it, and no failure reaches the caller. */
export async function recordUsage(
  event: string,
  data?: UsageData,
  { onlyRecordOnce = false }: { onlyRecordOnce?: boolean } = {},
): Promise<void> {
  const countOne = (usage: UsageItem): UsageItem => {
    if (onlyRecordOnce && usage.count > 0) return usage;
    pushRecentTrackable(event);
    if (data) addInMemoryLog("usage", event, data);
    return { count: usage.count + 1, lastUsed: currentTimeMs() };
  };
  try {
    await getStoredUsageDataItem(event).set(countOne, NOT_FOR_UNDO);
  } catch (error) {
    console.error(`Failed to record the use of ${event}`, error);
  }
}

/** Reactive. */
export function getTaskCount(event: string): number {
  return getStoredUsageDataItem(event).get()?.count ?? 0;
}

/** Reactive. Whether the user has ever done it. */
export function isTaskCompleted(event: string): boolean {
  return getTaskCount(event) > 0;
}

export function useIsTaskCompleted(event: string): boolean {
  return useTrackerReactive(() => isTaskCompleted(event), [event], "useIsTaskCompleted");
}

const RECENT_EVENTS = 100;
const recentTrackables = new ReactiveVar<readonly string[]>([], Object.is, "recentTrackables");

/** Reactive. What was counted lately in this page, the oldest first. */
export function getRecentTrackables(): readonly string[] {
  return recentTrackables.get();
}

function pushRecentTrackable(event: string): void {
  if (event) recentTrackables.set([...recentTrackables.getNonReactive().slice(1 - RECENT_EVENTS), event]);
}

import { readQueueCount } from "#client/queue/queue_count.ts";
import { sendToHost } from "#client/runtime/desktop_host.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const enableDueCardsBadge = createSetting({
  key: "enableDueCardsBadge",
  syncType: SettingSyncType.Sync,
  defaultValue: true,
});

/** Shows on the application's icon and in its menu how many cards wait. The icon stops asking once the day's goal is reached. */
export function followDueCards(): void {
  Tracker.autorun(() => {
    const { toGoal, remainingToDailyTarget } = readQueueCount();
    sendToHost("setDesktopMenuDueCount", toGoal);
    sendToHost("setDueCardsBadgeCount", enableDueCardsBadge.get() ? remainingToDailyTarget : 0);
  }, "dueCardsBadge");
}

import { getQueueCount } from "#client/queue/queue_count.ts";
import { sendToHost } from "#client/runtime/desktop_host.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const enableDueCardsBadge = createSetting({
  key: "enableDueCardsBadge",
  syncType: SettingSyncType.Sync,
  defaultValue: true,
});

/** Shows on the application's icon and in its menu how many cards wait. */
export function followDueCards(): void {
  Tracker.autorun(() => {
    const count = getQueueCount();
    sendToHost("setDesktopMenuDueCount", count);
    sendToHost("setDueCardsBadgeCount", enableDueCardsBadge.get() ? count : 0);
  }, "dueCardsBadge");
}

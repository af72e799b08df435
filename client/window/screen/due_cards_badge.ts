import { readQueueCount } from "#client/queue/goal/queue_count.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { settingsTable } from "#client/settings/settings_table.ts";

/** Shows on the application's icon and in its menu how many cards wait. The icon stops asking once the day's goal is reached. */
export function followDueCards(): void {
  Tracker.autorun(() => {
    const { toGoal, remainingToDailyTarget } = readQueueCount();
    sendToHost("setDesktopMenuDueCount", toGoal);
    sendToHost("setDueCardsBadgeCount", settingsTable.enableDueCardsBadge.get() ? remainingToDailyTarget : 0);
  }, "dueCardsBadge");
}

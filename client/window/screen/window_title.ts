import { Tracker } from "#client/runtime/signals/tracker.ts";
import { lookOfTab } from "../looks/tab_look.ts";
import { tabs } from "../tabs/window_tabs.ts";

/** The title by which the system's task bar names the window. */
export function followWindowTitle(): void {
  Tracker.autorun(() => {
    const { current } = tabs;
    const title = current && (current.customTitle ?? lookOfTab(current).title);
    document.title = title ? `Kessaro | ${title}` : "Kessaro";
  }, "windowTitle");
}

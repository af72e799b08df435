/*
 * Registers a tab of the right sidebar that stays unlisted until a global function is called, and
 * defines that function. The two share one reactive flag: the function raises it and closing the
 * tab lowers it. The debugger's code loads when its view is first needed.
 */
import { openPractices } from "#client/queue/open_practices.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { openRightSidebar, RightSidebarTabId, registerRightSidebarTab } from "../sidebar/right_sidebar_tabs.ts";

const isWanted = new ReactiveVar<boolean>(false, Object.is, "queueDebugger");

/** On the console `openQueueDebugger()` shows beside practice what the queue holds. */
export function provideDeveloperTools(): void {
  registerRightSidebarTab({
    id: RightSidebarTabId.DevTools,
    title: () => translate("Queue Debugger"),
    // Both are needed: without an open practice the tab stays away even after the call.
    isListed: () => isWanted.get() && openPractices.get().length > 0,
    View: lazyComponent(async () => (await import("#client/queue/debugging/queue_debugger.tsx")).QueueDebugger),
    onClose: () => isWanted.set(false),
  });
  Object.assign(globalThis, {
    openQueueDebugger() {
      // Raised before the sidebar opens, as isListed reads it.
      isWanted.set(true);
      openRightSidebar(RightSidebarTabId.DevTools);
    },
  });
}

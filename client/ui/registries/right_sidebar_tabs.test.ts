/*
 * Checks what happens when a tab is asked for that is not listed: the request is kept for two
 * seconds, and the tab opens if it gets listed in that time. `listed` decides which of the
 * registered tabs count as listed, and fake timers move the wait.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import {
  closeRightSidebar,
  openedRightSidebarTab,
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "./right_sidebar_tabs.ts";

const listed = new ReactiveVar<string[]>([]);
for (const id of Object.values(RightSidebarTabId)) {
  registerRightSidebarTab({ id, title: () => id, isListed: () => listed.get().includes(id), View: () => null });
}
const awaited = () => FastSession.lazyOpenRightSidebarTab.get();

beforeEach(() => {
  vi.useFakeTimers();
  listed.set(["Document", "AI Tools"]);
  closeRightSidebar();
});
afterEach(() => vi.useRealTimers());

test("of two tabs that are not listed only the second is awaited, for two seconds from its call", () => {
  openRightSidebar("Editor");
  vi.advanceTimersByTime(900);
  openRightSidebar("Highlights");
  // This is 2899 ms after the first call but 1999 after the second, which restarted the timer, so
  // 1 ms is left.
  vi.advanceTimersByTime(1999);
  expect(awaited()).toBe("Highlights");
  vi.advanceTimersByTime(1);
  expect(awaited()).toBeNull();
});

test("an awaited tab opens when it appears, unless another was opened meanwhile", () => {
  openRightSidebar("Highlights");
  listed.set(["Document", "Highlights"]);
  Tracker.flush();
  expect([openedRightSidebarTab()?.id, awaited()]).toEqual(["Highlights", null]);

  openRightSidebar("Editor");
  // Document is listed, so it opens at once and clears the awaited Editor, whose later listing
  // then changes nothing.
  openRightSidebar("Document");
  listed.set(["Document", "Editor"]);
  Tracker.flush();
  expect(openedRightSidebarTab()?.id).toBe("Document");
});

import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { router } from "../routes/page_router.ts";
import { openRightSidebar, RightSidebarTabId } from "./right_sidebar_tabs.ts";

/** The document beside the screen, whatever that is: practice goes on while a note is looked up. */
export const sideDocument = new ReactiveVar<string | undefined>(undefined, undefined, "sidebarDocument");

/** The address with which it goes again. */
let boundPath: string | undefined;

export function setSidebarDocument(zibId: string): void {
  boundPath = undefined;
  sideDocument.set(zibId);
  openRightSidebar(RightSidebarTabId.Document);
}

/** For a document that belongs to what the screen shows: it is gone on the next one. */
export function setFlashcardHomeSidebarDocument(zibId: string): void {
  setSidebarDocument(zibId);
  boundPath = Tracker.nonreactive(() => router.current().path);
}

Tracker.autorun(() => {
  const { path } = router.current();
  if (boundPath === undefined || path === boundPath) return;
  boundPath = undefined;
  sideDocument.set(undefined);
}, "routeBoundSidebarDocument");

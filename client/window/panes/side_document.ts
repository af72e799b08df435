import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { openRightSidebar, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";

/** The document beside the screen, whatever that is: practice goes on while a note is looked up. */
export const sideDocument = new ReactiveVar<string | undefined>(undefined, undefined, "sidebarDocument");

export function setSidebarDocument(zibId: string): void {
  sideDocument.set(zibId);
  openRightSidebar(RightSidebarTabId.Document);
}

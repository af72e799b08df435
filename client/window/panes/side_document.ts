import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { openRightSidebar, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";

/** The document beside the screen, whatever that is: practice goes on while a note is looked up. */
export const sideDocument = new ReactiveVar<string | undefined>(undefined, undefined, "sidebarDocument");

/** The source whose notes these are: they make way for those of the next one. A note that was looked up stays. */
export const sideSource = new ReactiveVar<string | undefined>(undefined, undefined, "sidebarSource");

export function setSidebarDocument(zibId: string, sourceId?: string): void {
  sideDocument.set(zibId);
  sideSource.set(sourceId);
  openRightSidebar(RightSidebarTabId.Document);
}

import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";

const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;

/** The document beside the screen, whatever that is: practice goes on while a note is looked up. */
export const sideDocument = new ReactiveVar<string | undefined>(undefined, undefined, "sidebarDocument");

export function setSidebarDocument(zibId: string): void {
  sideDocument.set(zibId);
  rightSidebarCollapsed.set(false);
}

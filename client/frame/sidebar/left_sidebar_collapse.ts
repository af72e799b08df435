import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib } from "../documents/documents.ts";
import { panes } from "../tabs/window_tabs.ts";

const { leftSidebarCollapsed } = LocalReactiveDataStore.sidebar;

/** What was on screen when somebody opened the sidebar beside pages that want its room. */
const openedBeside = new ReactiveVar("");

export function isLeftSidebarCollapsed(): boolean {
  const pages = pagesWithoutSidebar();
  return pages ? openedBeside.get() !== pages : leftSidebarCollapsed.get();
}

/** Beside pages that want its room it counts for them alone: elsewhere the sidebar stays as it was. */
export function collapseLeftSidebar(isCollapsed: boolean): void {
  const pages = pagesWithoutSidebar();
  if (pages) openedBeside.set(isCollapsed ? "" : pages);
  else leftSidebarCollapsed.set(isCollapsed);
}

function pagesWithoutSidebar(): string {
  return [...panes.panes.values()]
    .filter(({ zibId, prefix }) => prefix && sourceViews.viewOf(findZib(zibId), prefix)?.hidesLeftSidebar)
    .map(({ zibId, prefix }) => `${prefix} ${zibId}`)
    .join();
}

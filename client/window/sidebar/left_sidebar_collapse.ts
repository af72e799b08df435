import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib } from "../looks/note_look.ts";
import { panes } from "../tabs/window_tabs.ts";

const besideReading = new ReactiveVar(true);

/** Whether the left sidebar is collapsed. Pages for reading have a flag of their own: elsewhere the sidebar stays as it was. */
export const leftSidebarCollapse = (): Pick<ReactiveVar<boolean>, "get" | "set"> =>
  [...panes.panes.values()].some(
    ({ zibId, prefix }) => prefix && sourceViews.viewOf(findZib(zibId), prefix)?.hidesLeftSidebar,
  )
    ? besideReading
    : LocalReactiveDataStore.sidebar.leftSidebarCollapsed;

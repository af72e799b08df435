import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib } from "../looks/note_look.ts";
import { learning } from "../needs.ts";
import { router } from "../routes/page_router.ts";
import { panes } from "../tabs/window_tabs.ts";

type Collapse = Pick<ReactiveVar<boolean>, "get" | "set">;

const besideReading = new ReactiveVar(true);

/** The visit of a page over which the sidebar lies. */
const coveredVisit = new ReactiveVar<object | undefined>(undefined);
const overLearning: Collapse = {
  get: () => coveredVisit.get() !== router.current().context,
  set: (isCollapsed) => coveredVisit.set(isCollapsed ? undefined : router.current().context),
};

/** Whether the left sidebar is collapsed. Pages for learning and reading have flags of their own: elsewhere the sidebar stays as it was. */
export function leftSidebarCollapse(): Collapse {
  if (learning().isInLearningSession()) return overLearning;
  return [...panes.panes.values()].some(
    ({ zibId, prefix }) => prefix && sourceViews.viewOf(findZib(zibId), prefix)?.hidesLeftSidebar,
  )
    ? besideReading
    : LocalReactiveDataStore.sidebar.leftSidebarCollapsed;
}

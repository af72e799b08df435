/*
 * Builds the route table for search, for loading its cache anew, and for tags and trash. Each
 * action hands a lazy component to showScreen, and the import of its module waits until that
 * component is needed. Building the table shows nothing by itself: the definitions have to be
 * registered with a router first.
 */
import { Suspense } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { makeRouteDefinitionTable, type RouteDefinitionTable } from "./route_table.ts";
import { showScreen } from "./show_screen.tsx";

const SearchPage = lazyComponent<object>(async () => (await import("#client/finder/search_page.tsx")).SearchPage);
const ReloadSearchCache = lazyComponent<object>(
  async () => (await import("#client/finder/reload_search_page.tsx")).ReloadSearchCache,
);
const Tags = lazyComponent<object>(async () => (await import("#client/frame/notes/tags_page.tsx")).Tags);
const Trash = lazyComponent<object>(async () => (await import("#client/frame/trash/trash_page.tsx")).Trash);

/** The screens of features. Their code loads when they are first shown. */
export const featureRoutes: RouteDefinitionTable = makeRouteDefinitionTable()
  .route({
    name: "Search",
    path: "/search",
    title: "Search",
    // Suspense has no fallback here, so this place stays empty while the module is on its way.
    // Without the boundary the wait would pass to one further up and blank more of the window.
    action: () =>
      showScreen(
        <Suspense>
          <SearchPage />
        </Suspense>,
      ),
  })
  .route({
    name: "ReloadSearchCache",
    path: "/reload-search-cache",
    title: "Search",
    action: () =>
      showScreen(
        <Suspense>
          <ReloadSearchCache />
        </Suspense>,
      ),
  })
  .route({
    name: "Tags",
    path: "/tags",
    title: "Tags",
    action: () =>
      showScreen(
        <Suspense>
          <Tags />
        </Suspense>,
      ),
  })
  .route({
    name: "Trash",
    path: "/trash",
    title: "Trash",
    action: () =>
      showScreen(
        <Suspense>
          <Trash />
        </Suspense>,
      ),
  });

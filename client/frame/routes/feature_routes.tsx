import { Suspense } from "react";
import { QueueActions, QueuePage, StandaloneQueue, StreakHistoryPage } from "#client/queue/lazy_queue.tsx";
import type { QueuePageProps } from "#client/queue/screen/queue_page.tsx";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";
import { checkRedirects } from "./required_pages.tsx";
import { makeRouteDefinitionTable, type RouteDefinitionTable } from "./route_table.ts";
import { showScreen } from "./show_screen.tsx";

const SearchPage = lazyComponent<object>(async () => (await import("#client/finder/search_page.tsx")).SearchPage);
const ReloadSearchCache = lazyComponent<object>(
  async () => (await import("#client/finder/reload_search_page.tsx")).ReloadSearchCache,
);

/** The screens of features. Their code loads when they are first shown. */
export const featureRoutes: RouteDefinitionTable = makeRouteDefinitionTable()
  .route({
    name: "Search",
    path: "/search",
    title: "Search",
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
    name: "Flashcards",
    path: "/flashcards",
    title: "Flashcards",
    action() {
      LocalReactiveDataStore.sidebar.rightSidebarCollapsed.set(true);
      practise({});
    },
  })
  .route({ name: "QueueRedirect", path: "/queue", action: () => router.redirect(router.pathFor("Flashcards")) })
  .route({
    name: "FlashcardsClose",
    path: "/flashcards/close",
    action: () => router.redirect(router.pathFor("Notes")),
  })
  .route({
    name: "Flashcards.standalone",
    path: "/flashcards/standalone",
    title: "Flashcards",
    action: () => {
      if (!checkRedirects()) mount(StandaloneQueue, {});
    },
  })
  .route({
    name: "Flashcards.streak",
    path: "/flashcards/streak",
    title: "Streak",
    action: () => showScreen(<StreakHistoryPage />),
  });

/** Ways to practise: one deck, or the cards that were chosen elsewhere. Names and flags belong together. */
const decks: Record<string, QueuePageProps> = {
  subQueue: {},
  subQueueFull: { subQueueAllMode: true },
  subQueueFullNoSRS: { subQueueAllMode: true, noSRS: true },
  subQueueOrdered: { subQueueAllMode: true, showInOrder: true },
  subQueueOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};
const chosenCards: Record<string, QueuePageProps> = {
  queueFiltered: {},
  allQueueFiltered: { subQueueAllMode: true },
  allNoSRSQueueFiltered: { subQueueAllMode: true, noSRS: true },
  queueFilteredOrdered: { subQueueAllMode: true, showInOrder: true },
  queueFilteredOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};

for (const [name, flags] of Object.entries(decks)) {
  featureRoutes.route({
    name: `Flashcards.${name}`,
    path: name === "subQueue" ? "/flashcards/deck/:id" : `/flashcards/${name}/:id`,
    title: "Flashcards",
    action: ({ id }) => practise({ ...flags, subQueueId: id }),
  });
}
for (const [name, flags] of Object.entries(chosenCards)) {
  featureRoutes.route({
    name: `Flashcards.${name}`,
    path: `/flashcards/${name}/:knowledgeBaseId`,
    title: "Flashcards",
    action: ({ knowledgeBaseId }) => practise({ ...flags, knowledgeBaseId, filtered: true }),
  });
}

let visits = 0;

function practise(props: QueuePageProps): void {
  // Another deck is another practice.
  showScreen(<QueuePage key={JSON.stringify(props)} {...props} visit={++visits} />, { actions: <QueueActions /> });
}

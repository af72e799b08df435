/*
 * Maps addresses to the screens of single features, such as search, settings, recording and the
 * trash. Most actions wrap a lazily loaded component in Suspense and pass it to showScreen, with
 * parameters from the path or the query as props. Some look at a setting first and redirect to the
 * root when the feature is off, and the address of a summary only leads on to a document. Routes
 * that depend on the device or on a backend are disabled by a function.
 */
import { Suspense } from "react";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable, type RouteDefinitionTable } from "#client/window/routes/route_table.ts";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { toWindowString } from "#client/window/tabs/window_string.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";

/**
 * The import has to stay inside the function: a static one at the top would load the screen
 * together with the routes. Each loader picks the one export that is the component.
 */
const SearchPage = lazyComponent<object>(async () => (await import("#client/finder/search_page.tsx")).SearchPage);
const MobileStartRecording = lazyComponent<{ folderId?: string }>(
  async () => (await import("#client/audio/phone/start_page.tsx")).MobileStartRecordingPage,
);
const RecordingProcessing = lazyComponent<{ documentId: string }>(
  async () => (await import("#client/audio/phone/processing_screen.tsx")).RecordingProcessingScreen,
);
const MobileLearn = lazyComponent<{ zibId: string }>(
  async () => (await import("#client/learning/plan_screens/phone/mobile_learn_page.tsx")).MobileLearnPage,
);
const ReloadSearchCache = lazyComponent<object>(
  async () => (await import("#client/finder/reload_search_page.tsx")).ReloadSearchCache,
);
const AIAgentPage = lazyComponent<object>(
  async () => (await import("#client/ai_agent/views/agent_chat.tsx")).AIAgentScreen,
);
const StudyDeckPage = lazyComponent(
  async () => (await import("#client/community/study_decks/study_deck_page.tsx")).StudyDeckPage,
);
const SettingsPage = lazyComponent(async () => (await import("#client/pages/settings/settings_page.tsx")).SettingsPage);
const Tags = lazyComponent<object>(async () => (await import("#client/pages/notes/tags_page.tsx")).Tags);
const TodosPage = lazyComponent<object>(async () => (await import("#client/pages/todos/todos_page.tsx")).TodosPage);
const Trash = lazyComponent(async () => (await import("#client/pages/trash_page.tsx")).Trash);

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
    name: "AIAgent",
    path: "/ai_tutor",
    title: "AI Tutor",
    // Hands back a function instead of showing something itself, so the screen or the redirect
    // comes after the import. The setting is read when that function runs, and a change made
    // during the import still counts.
    async action() {
      const { isAiTutorEnabled } = await import("#client/settings/ai_features.ts");
      return () =>
        isAiTutorEnabled()
          ? showScreen(
              <Suspense>
                <AIAgentPage />
              </Suspense>,
            )
          : router.redirect(router.pathFor("Root"));
    },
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
  // Links name a summary by its key; on screen it is a pane of its source.
  .route({
    name: "LearnSummary",
    path: "/learn_summary/:summaryId",
    // No screen of its own: the key becomes a pane, the pane a window string, and the address of
    // the document tree takes over. The prefix is set after the spread, so "summary" replaces any
    // that paneOfSummary may give.
    async action({ summaryId }) {
      const { paneOfSummary } = await import("#client/learning/plan/summaries/summary_keys.ts");
      const windowString = toWindowString({ ...paneOfSummary(summaryId), prefix: "summary" });
      const knowledgeBaseId = getKnowledgeBaseOrGuestForURL() ?? "";
      return () => router.redirect(router.pathFor("WithoutTabIdDocumentTree.show", { knowledgeBaseId, windowString }));
    },
  })
  .route({
    name: "MobileStartRecording",
    path: "/record",
    title: "Record Lecture",
    // The folder comes from the query, as the path has no parameters. It is also the key, so React
    // builds the page anew for another folder and does not carry over the state of a recording
    // page that belonged to the first.
    action: (_, { folderId }) =>
      showScreen(
        <Suspense>
          <MobileStartRecording key={folderId} folderId={folderId} />
        </Suspense>,
      ),
  })
  .route({
    name: "MobileLearn",
    path: "/mobile_learn/:zibId",
    title: "Learn",
    // A function, so the device is asked when the route is considered and not when this table is
    // built.
    disabled: () => !Env.mobile.mode.isPhone,
    action: ({ zibId }) =>
      showScreen(
        <Suspense>
          <MobileLearn key={zibId} zibId={zibId} />
        </Suspense>,
      ),
  })
  .route({
    name: "MobileRecordingProcessing",
    path: "/recording-processing/:documentId",
    title: "Recording",
    // Keyed by the document, so that the progress of one recording is not shown for the next.
    action: ({ documentId }) =>
      showScreen(
        <Suspense>
          <RecordingProcessing key={documentId} documentId={documentId} />
        </Suspense>,
      ),
  })
  .route({
    name: "Settings",
    path: "/settings/:pane?",
    title: "Settings",
    // A pane is chosen through the address: onOpenPane redirects to the path with the next pane,
    // this action runs with it, and the new key makes React mount the page afresh. State kept
    // inside the page is therefore lost between panes.
    action: ({ pane }) =>
      showScreen(
        <Suspense>
          <SettingsPage
            key={pane}
            pane={pane}
            onOpenPane={(next) => router.redirect(router.pathFor("Settings", { pane: next }))}
          />
        </Suspense>,
      ),
  })
  .route({
    name: "StudyDeck",
    path: "/study_deck/:studyDeckId",
    title: "Study deck",
    // Without the address of a backend there is nowhere to get a shared deck from.
    disabled: () => !backendBaseUrl,
    action: ({ studyDeckId = "" }) =>
      showScreen(
        <Suspense>
          <StudyDeckPage key={studyDeckId} studyDeckId={studyDeckId} />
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
    name: "Todos",
    path: "/todos",
    title: "To-dos",
    action() {
      // Read once, without subscribing: switching the setting off later does not close a page that
      // is already open.
      if (!UserDataStore.enableTodoPage.getNonReactive()) return router.redirect(router.pathFor("Root"));
      showScreen(
        <Suspense>
          <TodosPage />
        </Suspense>,
      );
    },
  })
  .route({
    name: "Trash",
    path: "/trash",
    title: "Trash",
    // Has no key, unlike the recording pages, so React can keep the page and merely pass it
    // another zibId.
    action: (_, { zibId }) =>
      showScreen(
        <Suspense>
          <Trash zibId={zibId} />
        </Suspense>,
      ),
  });

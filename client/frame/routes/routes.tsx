/*
 * Registers the routes of the window and holds the actions for its start and for documents. The
 * root address redirects to the last tab or to the list of notes, and a document address ends in
 * showDocumentTreeRoute, which applies the panes, tells the tabs and mounts the layout. An address
 * of another knowledge base leaves that path and goes through a switch first.
 */
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DocumentActions } from "../documents/document_actions.tsx";
import { NotesActions, NotesPage } from "../notes/notes_page.tsx";
import { MultipleWindows } from "../panes/multiple_windows.tsx";
import { fromWindowString } from "../panes/window_string.ts";
import { leavesOf } from "../panes/window_tree.ts";
import { AppContainer } from "../screen/app_container.tsx";
import { switchKnowledgeBase } from "../startup/open_knowledge_base.ts";
import type { Tab } from "../tabs/tab_store.ts";
import { panes, pathOfTab, tabs } from "../tabs/window_tabs.ts";
import { featureRoutes } from "./feature_routes.tsx";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";
import { checkRedirects } from "./required_pages.tsx";
import { makeRouteDefinitionTable, type RouteParams } from "./route_table.ts";
import { showScreen } from "./show_screen.tsx";

const workspaceRoutes = makeRouteDefinitionTable()
  .route({ name: "Root", path: "/", action: openRoot })
  .route({
    name: "Notes",
    path: "/notes",
    title: "All notes",
    action: () => showScreen(<NotesPage />, { actions: <NotesActions /> }),
  })
  .route({
    name: "WithTabIdDocumentTree.show",
    path: "/w/:knowledgeBaseId/:tabId/:windowString",
    action: showDocumentTreeRoute,
  })
  .route({
    name: "WithoutTabIdDocumentTree.show",
    path: "/d/:knowledgeBaseId/:windowString",
    action: showDocumentTreeRoute,
  });

export function registerRoutes(): void {
  for (const definition of workspaceRoutes.merge(featureRoutes).defsByPath.values()) {
    // Asked once, at registration. A route that is disabled at that moment stays unknown to the
    // router, and its address falls to the redirect below.
    if (definition.disabled?.() !== true) router.register(definition);
  }
  router.setNotFound({ action: () => router.redirect("/") });
}

/** At the start of the application: where the user was at the end of the last one. */
function openRoot(): void {
  // With a tab already current this is not the start, so the last one is ignored and the list of
  // notes opens.
  const last = tabs.currentId ? undefined : tabs.lastShown;
  if (!last) {
    router.redirect(router.pathFor("Notes"));
    return;
  }
  router.redirect(pathOfTab(last), last.id);
  // Not awaited: the old page shows at once, and today's is made behind it.
  void makeTodaysPageAfter(last);
}

/** Who left off at the page of a day finds that of today in the list. */
async function makeTodaysPageAfter({ windowString }: Tab): Promise<void> {
  // The first pane decides. A window string without leaves gives undefined, and nothing is made.
  const [first] = leavesOf(fromWindowString(windowString));
  const zib = first && (await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(first.zibId));
  if (zib?.hasPowerup(BuiltInPowerupCode.DailyDocument)) await getTodaysDocument();
}

/**
 * Serves both document addresses. The knowledge base is compared first, because the window string
 * has a meaning only within its own.
 */
function showDocumentTreeRoute({ knowledgeBaseId, windowString, tabId }: RouteParams): void {
  if (knowledgeBaseId !== getKnowledgeBaseOrGuestForURL()) {
    void openInOtherKnowledgeBase(knowledgeBaseId);
    return;
  }
  if (checkRedirects()) return;
  // Applies the panes as well as testing them, so it must come after both checks above. A string
  // it does not accept leads to the list of notes.
  if (!panes.apply(windowString)) {
    router.redirect(router.pathFor("Notes"));
    return;
  }
  // The address without a tab id takes the one the router holds for this visit.
  tabs.arrive(tabId ?? router.current().tabId, { windowString, screenPath: undefined });
  mount(AppContainer, { main: <MultipleWindows />, actions: <DocumentActions /> });
}

async function openInOtherKnowledgeBase(id: string): Promise<void> {
  // Read before the redirect, after which the router stands at the notes and the wanted path would
  // be lost.
  const { path } = router.current();
  router.redirect(router.pathFor("Notes"));
  if (!(await switchKnowledgeBase(id, path))) toast.error(translate("This knowledge base is not on this computer."));
}

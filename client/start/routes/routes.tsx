/*
 * Builds the table of routes, registers it with the router and decides what the window shows for
 * the root, for a document address and for an unknown one. The first tables are there at once;
 * others are imported and handed to `registerRoutes`, and the linked ones load only when asked
 * for. The root action redirects to the path wanted before signing in, to the last tab, or to the
 * notes. Document addresses end in `showDocumentTreeRoute`, which mounts the tab's windows.
 */
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { NotesActions, NotesPage } from "#client/pages/notes/lazy_notes_page.tsx";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentKnowledgeBaseId, getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { DocumentActions, MultipleWindows } from "#client/window/documents/lazy_document_view.tsx";
import { router } from "#client/window/routes/page_router.ts";
import {
  clearPathToRedirectToAfterLogin,
  getPathToRedirectToAfterLogin,
} from "#client/window/routes/path_after_login.ts";
import {
  makeRouteDefinitionTable,
  type RouteDefinitionTable,
  type RouteParams,
} from "#client/window/routes/route_table.ts";
import { AppContainer } from "#client/window/screen/app_container.tsx";
import { mount } from "#client/window/screen/mount.tsx";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import type { Tab } from "#client/window/tabs/tab_store.ts";
import { fromWindowString } from "#client/window/tabs/window_string.ts";
import { applyAddress, pathOfTab, tabs } from "#client/window/tabs/window_tabs.ts";
import { leavesOf } from "#client/window/tabs/window_tree.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { featureRoutes } from "./feature_routes.tsx";
import { flashcardRoutes } from "./flashcard_routes.ts";
import { noteOpening, stoodStillWith, tellOfSkipped } from "./last_opening.ts";
import { switchKBOrShowMissingKBErrorWithLoader } from "./other_knowledge_base.tsx";
import { checkRedirects } from "./required/check_redirects.ts";

const MobileHome = lazyComponent<object>(
  async () => (await import("#client/pages/phone/mobile_home.tsx")).MobileHome,
  null,
);

const workspaceRoutes = makeRouteDefinitionTable()
  .route({ name: "Root", path: "/", action: rootRouteAction })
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
  })
  // A phone's own screen. Anywhere else its address leads to the page that says the same.
  .route({
    name: "MobileHome",
    path: "/mobile_home",
    action: () => (Env.mobile.mode.isPhone ? showScreen(<MobileHome />) : redirectTo("Notes")),
  });

/** Without a backend there are no accounts: nobody waits for their routes then. */
export function loadFurtherRoutes(): Promise<({ routes: RouteDefinitionTable } | "" | false | undefined)[]> {
  // Without a backend two entries are falsy values in place of modules, which `registerRoutes`
  // passes over.
  return Promise.all([
    backendBaseUrl && import("#client/pages/account/account_routes.ts"),
    import("./learning_routes.tsx"),
    import("./quiz_routes.tsx"),
    backendBaseUrl && import("./onboarding_routes.tsx"),
  ]);
}

export function registerRoutes(further: Awaited<ReturnType<typeof loadFurtherRoutes>>): void {
  const routes = workspaceRoutes.merge(featureRoutes).merge(flashcardRoutes());
  // The result of `merge` is dropped, so this relies on it changing `routes` in place.
  for (const table of further) if (table) routes.merge(table.routes);
  register(routes);
  router.setNotFound({ title: "Missing Page", action: lookAmongLinkedRoutes });
}

function register(routes: RouteDefinitionTable): void {
  for (const definition of routes.defsByPath.values()) {
    // `disabled` is asked once, at registration. A route left out here is unknown to `router.has`,
    // so a required page that names it is not shown either.
    if (definition.disabled?.() !== true) router.register(definition);
  }
}

/** Mostly links from outside lead to them, so they load behind the first screen, or with an address that nobody else knows. */
export async function registerLinkedRoutes(): Promise<() => void> {
  const { linkedRoutes, tellOfMissingPage } = await import("./linked_routes.ts");
  register(linkedRoutes);
  return tellOfMissingPage;
}

async function lookAmongLinkedRoutes(): Promise<() => void> {
  // The path is read before waiting, since the router may be elsewhere by the time the linked
  // routes have loaded.
  const { path } = router.current();
  const tellOfMissingPage = await registerLinkedRoutes();
  // Hands back the next step instead of taking it. If the path now has a definition, reloading
  // runs its action; otherwise the user is told and sent to the root.
  return () => {
    if (router.definitionAt(path)) return router.reload();
    tellOfMissingPage();
    router.redirect("/");
  };
}

/** At the start of the application: where the user wanted to go before signing in, or was at the end of the last time. */
function rootRouteAction(): void {
  // Read and then cleared at once, so that a later visit to the root does not lead there again.
  // The last tab is taken in either case, even when the wanted path wins.
  const wanted = getPathToRedirectToAfterLogin();
  clearPathToRedirectToAfterLogin();
  const last = tabs.takeLastShown();
  // Also to an address whose route loads with it.
  if (wanted) router.redirect(wanted);
  else if (!last) redirectTo("Notes");
  else openLast(last);
}

function openLast(tab: Tab): void {
  const path = pathOfTab(tab);
  // Asked before `noteOpening` is told of this opening, so the answer concerns an earlier one. A
  // skipped tab leads to the notes, with a message about it.
  if (stoodStillWith(path)) {
    redirectTo("Notes");
    void tellOfSkipped(tab);
    return;
  }
  // Noted before the redirect, so the record exists by the time the tab begins to open.
  noteOpening(path, tab);
  router.redirect(path, tab.id);
  void makeTodaysPageAfter(tab);
}

function redirectTo(route: string): void {
  router.redirect(router.pathFor(route));
}

/** Who left off at the page of a day finds that of today in the list. */
async function makeTodaysPageAfter({ windowString }: Tab): Promise<void> {
  // Only the first window of the tab counts. A tab without any gives undefined, and nothing is
  // made.
  const [first] = leavesOf(fromWindowString(windowString));
  const zib = first && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(first.zibId));
  if (zib?.hasPowerup(BuiltInPowerupCode.DailyDocument)) await getTodaysDocument();
}

function showDocumentTreeRoute({ knowledgeBaseId, windowString, tabId }: RouteParams): void {
  // Comes first, because the rest works on the current knowledge base. For a different one the
  // switch takes over and this action draws nothing.
  if (knowledgeBaseId !== getKnowledgeBaseOrGuestForURL()) {
    void switchKBOrShowMissingKBErrorWithLoader(knowledgeBaseId);
    return;
  }
  // True means that a required page has the window already, and mounting the documents would
  // replace it.
  if (checkRedirects()) return;
  // Addresses under "/d/" carry no tab id, so the router's current one is used. When the address
  // cannot be applied, the notes are shown instead.
  if (!applyAddress({ windowString, screenPath: undefined }, tabId ?? router.current().tabId)) {
    redirectTo("Notes");
    return;
  }
  // `currentId` is read after the address was applied, and as the key it makes another tab mount
  // its windows anew.
  mount(AppContainer, { main: <MultipleWindows key={tabs.currentId} />, actions: <DocumentActions /> });
}

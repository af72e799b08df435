import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { setUpConsole } from "#client/diagnostics/console.ts";
import { setUpErrorReports } from "#client/diagnostics/error_reporter.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { onAppStarted, startApp } from "#client/runtime/window/app_start.ts";
import { startBrowserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { startFirstLoad } from "#client/runtime/window/first_load.ts";
import { requestNativeNavigationHistoryClear } from "#client/runtime/window/navigation_history.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { hasDatabaseErrorFlag, setDatabaseError } from "#client/storage/jobs/database_error.ts";
import { QueryRunError } from "#client/storage/jobs/query_run_error.ts";
import { readSnapshotAhead } from "#client/storage/tinygraph/snapshots/stored_snapshots.ts";
import { startWindowStorage } from "#client/storage/worker/start_window_storage.ts";
import { PopupLayer } from "#client/ui/popups/popup_layer.tsx";
import { loadEditor } from "#client/window/documents/lazy_document_view.tsx";
import { followMergedZibs } from "#client/window/documents/zib_navigation.tsx";
import { readDeviceLanguage } from "#client/window/language/language_choice.ts";
import { openLastKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { beginToWrite, goToPane, typingAhead } from "#client/window/panes/pane_carets.ts";
import { router } from "#client/window/routes/page_router.ts";
import { followDueCards } from "#client/window/screen/due_cards_badge.ts";
import { MountedScreen, mount } from "#client/window/screen/mount.tsx";
import { keepQuietWhileTyping } from "#client/window/screen/quiet_typing.ts";
import { keepSessionFacts } from "#client/window/screen/session_facts.ts";
import { followThemeSetting } from "#client/window/screen/theme.ts";
import { followWindowTitle } from "#client/window/screen/window_title.ts";
import { panes, restoreTabs } from "#client/window/tabs/window_tabs.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { forgetEarlyKeys, pressEarlyKeys } from "./early_keys.ts";
import { firstLinesAreThere, firstScreenIsReady } from "./first_screen.ts";
import { followSqliteServer, listenToMainProcess } from "./host_events.ts";
import { removeLoader, tellIfDiskIsAwaited } from "./loader.ts";
import { providePageServices } from "./page_services.ts";
import { installRequiredPageRedirects } from "./routes/required/check_redirects.ts";
import { loadFurtherRoutes, registerRoutes } from "./routes/routes.tsx";
import { provideSharedServices } from "./shared_services.ts";

const ERROR_IS_KNOWN_MS = 1000;
/** Nobody waits long for the first screen because of it. */
const LONGEST_LOOK_MS = 500;
const loadLanguage = () => import("#client/window/language/interface_language.ts");

/** Brings a window from its empty page to its first screen. */
export async function startPage(heavyWorkerAddress: string): Promise<void> {
  try {
    await start(heavyWorkerAddress);
  } catch (error) {
    if (error instanceof QueryRunError) setDatabaseError(error.message, error.dbName, error);
    // What builds on a damaged database may fail a moment before that is known.
    await orAfter(ERROR_IS_KNOWN_MS, hasDatabaseErrorFlag.waitUntilTrue());
    if (!hasDatabaseErrorFlag.triggered) throw error;
    drawTrouble();
  }
}

async function start(heavyWorkerAddress: string): Promise<void> {
  performance.mark("heavy-worker:bootstrap-tab-loaded");
  startFirstLoad();
  setUpConsole();
  // Before anything is translated. English costs no time.
  if (readDeviceLanguage().languageCode !== "en") await (await loadLanguage()).speakDeviceLanguage();
  provideSharedServices();
  providePageServices();
  setUpErrorReports();
  if (launchFacts.areNotesLost) {
    const { areDatabasesThere, LostNotes } = await import("#client/window/trouble/lost_notes.tsx");
    if (!(await areDatabasesThere())) {
      mount(LostNotes, {});
      drawTrouble();
      return;
    }
  }
  followSqliteServer();
  startWindowStorage(heavyWorkerAddress);
  readSnapshotAhead();
  tellIfDiskIsAwaited();
  // These load while the store opens. Without the keys the browser's own would work.
  const editor = loadEditor(import("./editor.ts"));
  const globalKeys = import("./global_keys.ts");
  const carets = import("#client/window/panes/caret_over_reloads.ts");
  const furtherRoutes = loadFurtherRoutes();

  // Its settings name the knowledge bases. When they cannot be read, there is nothing to wait for.
  const hasFailed = hasDatabaseErrorFlag.waitUntilTrue().then(() => true);
  if (await Promise.race([openLastKnowledgeBase(), hasFailed])) {
    drawTrouble();
    return;
  }
  followThemeSetting();
  await restoreTabs();
  registerRoutes(await furtherRoutes);
  installRequiredPageRedirects();
  router.start();
  requestNativeNavigationHistoryClear("page started");
  const documentIsRead = readOpenDocument();
  await firstScreenIsReady(editor);
  // On a busy disk the answer may come after the first screen.
  await orAfter(LONGEST_LOOK_MS, documentIsRead);
  followWindowTitle();
  keepSessionFacts();
  startBrowserFocusEvents();
  followMergedZibs();
  (await globalKeys).listenToGlobalKeys();

  drawMountedScreen();
  await firstLinesAreThere();
  removeLoader();
  listenToMainProcess();
  void import("#client/window/screen/dropped_files.ts").then((files) => files.keepPageOnFileDrop());
  keepQuietWhileTyping();
  followDueCards();
  const [{ keepCaretOverReloads }] = await Promise.all([carets, editor]);
  void typingAhead(() => goToPane(panes.focusedPaneId, beginToWrite));
  keepCaretOverReloads();
  pressEarlyKeys();
  startApp();
}

/** A window that comes back with a single document may not find it, because a backup was put in place: then it leaves it. */
async function readOpenDocument(): Promise<void> {
  const zibId = onlyOpenZibId();
  if (!zibId) return;
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  // Its first lines are wanted before the names of all other documents.
  if (zib) await zib.fetchBeginningOfTree();
  else if (onlyOpenZibId() === zibId) router.redirect(router.pathFor("Notes"));
}

function onlyOpenZibId(): string | undefined {
  const [pane, ...others] = panes.panes.values();
  return others.length === 0 ? pane?.zibId : undefined;
}

/** In place of the first screen. */
function drawTrouble(): void {
  drawMountedScreen();
  removeLoader();
  forgetEarlyKeys();
}

let root: Root | undefined;

function drawMountedScreen(): void {
  const shown = (root ??= createRoot(document.getElementById("root")!));
  // At once: the loader must not go before the screen is there.
  flushSync(() =>
    shown.render(
      <>
        <MountedScreen />
        <PopupLayer />
      </>,
    ),
  );
}

onAppStarted(() => void import("#client/window/leaving/leaving.ts").then((leaving) => leaving.stayUntilStored()));
onAppStarted(() => void loadLanguage().then((language) => language.applyStoredInterfaceLanguage()));
onAppStarted(() => void import("./start_up_jobs.ts").then((jobs) => jobs.runStartUpJobs(currentKnowledgeBaseId())));

/*
 * Runs the steps of a window's start in a fixed order: services, then storage, then the knowledge
 * base, its tabs and the routes, and last the first render. Later steps rely on earlier ones, so
 * the order must be kept when a step is added. A failure in an awaited step rejects the promise,
 * and nothing is rendered.
 */
import { createRoot } from "react-dom/client";
import { setUpConsole } from "#client/diagnostics/console.ts";
import { setUpErrorReports } from "#client/diagnostics/error_reporter.ts";
import { listenToHost } from "#client/runtime/desktop_host.ts";
import { setSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { startWindowStorage } from "#client/storage/worker/start_window_storage.ts";
import { PopupLayer } from "#client/ui/popups/popup_layer.tsx";
import { MountedScreen } from "../routes/mount.tsx";
import { router } from "../routes/page_router.ts";
import { registerRoutes } from "../routes/routes.tsx";
import { restoreTabs } from "../tabs/window_tabs.ts";
import { startApp } from "./app_started.ts";
import { openLastKnowledgeBase } from "./open_knowledge_base.ts";
import { providePageServices } from "./page_services.ts";
import { provideSharedServices } from "./shared_services.ts";

/** Brings a window from its empty page to its first screen. */
export async function startPage(heavyWorkerAddress: string): Promise<void> {
  setUpConsole();
  provideSharedServices();
  providePageServices();
  setUpErrorReports();
  // Listens before storage starts, which needs the state of the SQLite server to read anything.
  listenToHost("ipcListenOnSqliteServerState", setSqliteServerState);
  startWindowStorage(heavyWorkerAddress);
  // Tabs belong to a knowledge base, so one has to be current before they are restored.
  await openLastKnowledgeBase();
  await restoreTabs();
  registerRoutes();
  // The routes are registered by now, so the first address finds its page.
  router.start();
  createRoot(document.getElementById("root")!).render(
    <>
      <MountedScreen />
      <PopupLayer />
    </>,
  );
  startApp();
}

import { listenToHost } from "#client/runtime/desktop_host.ts";
import { refusalIn } from "#client/storage/sqlite/refused_writes.ts";
import { setSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DesktopMenuAction } from "#libs/shared/ipc_channels.ts";
import { router } from "../routes/page_router.ts";
import { reloadUnlessWordsAreLost } from "../routes/reload.ts";
import { openNewTab } from "../tabs/window_tabs.ts";
import { hasScreenOfItsOwn } from "../trouble/storage_trouble.tsx";

/** What the main process tells the window. Messages from before its first screen have waited. */
export function listenToMainProcess(): void {
  listenToHost("ipcListenOnErrorToast", (text) => {
    // A disk that refuses to be written has a banner.
    if (!refusalIn(text) && !hasScreenOfItsOwn(text)) toast.error(text, { id: text });
  });
  listenToHost("ipcListenOnNavigateBack", () => router.back());
  listenToHost("ipcListenOnNavigateForward", () => router.forward());
  listenToHost("ipcListenOnReloadApp", () => void reloadUnlessWordsAreLost("ipcListenOnReloadApp"));
  listenToHost("ipcListenOnDeepLink", openDeepLink);
  listenToHost("ipcListenOnDesktopMenuAction", (action) => {
    if (action === DesktopMenuAction.NEW_TAB) openNewTab();
    if (action === DesktopMenuAction.OPEN_QUICK_ADD)
      void import("../documents/quick_add.tsx").then((popup) => popup.openQuickAdd());
  });
}

/** The server's address, without which nothing can be read: before all else. */
export function followSqliteServer(): void {
  listenToHost("ipcListenOnSqliteServerState", setSqliteServerState);
}

/** "new" for a new tab; anything else is an address of the application. */
function openDeepLink(link: string): void {
  if (link === "new") openNewTab();
  else router.goToPath(router.coerce(`/${link}`));
}

/*
 * Connects the messages of the pages to the windows, the menus, the shortcuts, the settings and
 * the native history. Some handlers act on the window that sent the message, others on the whole
 * application. No state is kept here: each handler passes the work on to the object that owns it.
 */
import type { Shell } from "#libs/shell/shell.ts";
import type { PageIpc } from "../page_ipc.ts";
import type { SettingsStore } from "../settings_store.ts";
import type { AppWindowRegistry } from "./app_windows.ts";
import type { GlobalShortcuts } from "./global_shortcuts.ts";
import type { Menus } from "./menus.ts";
import type { NativeHistory } from "./native_history.ts";

export interface WindowOperationsOptions {
  ipc: PageIpc;
  shell: Pick<Shell, "app" | "system">;
  settings: SettingsStore;
  windows: AppWindowRegistry;
  menus: Menus;
  shortcuts: GlobalShortcuts;
  nativeHistory: NativeHistory;
}

/** What the page may do with its window and tell the menus. */
export function registerWindowOperations(options: WindowOperationsOptions): void {
  const { ipc, shell, settings, windows, menus, shortcuts, nativeHistory } = options;

  ipc.handle("PRINT_TO_PDF", ({ window }) => window.printToPdf());
  ipc.handle("RUN_SUPPORT_SCRIPT", ({ window }, script) => window.runScript(script));
  ipc.handle("MINIMIZE", ({ window }) => window.minimize());
  ipc.handle("MAXIMIZE", ({ window }) => (window.isMaximized() ? window.restore() : window.maximize()));
  // The application ends with its last window. Those that still store or ask are not to be closed again: the browser would ask there.
  ipc.handle("CLOSE", ({ window }) => (shell.app.isQuitting ? window.close() : window.resumeLeaving()));
  ipc.on("closeAppWindow", ({ window }) => window.close());
  // Staying concerns more than this window: a quit of the whole application is called off as well.
  ipc.on("reportStaying", ({ window }) => {
    window.stay();
    shell.app.cancelQuit();
  });
  ipc.on("reportWriting", () => shell.app.giveTime());
  ipc.on("openNewAppWindow", () => void windows.createWindow());
  // Answers with the same notifications that the focus and blur events send, so a page that missed
  // those events can still learn the state.
  ipc.on("requestWindowFocusState", ({ window }) => {
    windows.notify(window, window.isFocused() ? "ipcListenOnWindowFocus" : "ipcListenOnWindowBlur");
  });

  ipc.on("requestApplicationMenu", ({ window }) =>
    windows.notify(window, "ipcListenOnApplicationMenu", menus.describe()),
  );
  // An id that matches no item, or an item without a click, does nothing.
  ipc.on("runApplicationMenuItem", ({ window }, id) => menus.run(id, window));
  ipc.on("setDesktopMenuDueCount", (_sender, count) => menus.setDueCount(count));
  ipc.on("setDesktopMenuAppearance", (_sender, appearance) => {
    // Other values are dropped silently and the theme stays as it was.
    if (["light", "dark", "system"].includes(appearance)) shell.system.setTheme(appearance);
  });
  ipc.on("setDueCardsBadgeCount", (_sender, count) => {
    console.log("Setting due cards badge to", count);
    shell.app.setBadge(count);
  });
  // For an unknown id the returned promise rejects; for the keys already in force nothing is
  // registered again.
  ipc.on("changeGlobalShortcut", (_sender, id, accelerator) => shortcuts.change(id, accelerator));

  // An unset value counts as false, so a page that reports false on fresh settings causes no
  // write.
  ipc.on("setNavigationHistoryDebugging", (_sender, isOn) => {
    // Every page says it when it starts.
    if (isOn !== (settings.get("debugNavigationHistory") ?? false)) settings.set("debugNavigationHistory", isOn);
  });
  ipc.on("requestNativeNavigationHistoryClear", ({ window }, reason) => nativeHistory.clear(window, reason));
}

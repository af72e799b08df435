/*
 * Creates the application's windows, finds the one that menu actions and shortcuts go to, and
 * passes notifications to the pages. A new window is placed, created, given its listeners and
 * prepared before its page starts to load. From then on its events drive the rest: focus moves the
 * main window, navigation goes on inside or is handed outside, and a failed load leads to
 * recovery. The list of windows belongs to the shell; kept here are the last focused window and,
 * in the process environment, the number of failed loads.
 */
import { DesktopMenuAction, NOTIFICATION_CHANNEL, type Notifications } from "#libs/shared/ipc_channels.ts";
import type { Shell, ShellWindow } from "#libs/shell/shell.ts";
import { reportError } from "../logs/error_reports.ts";
import type { SettingsStore } from "../settings_store.ts";
import type { NativeHistory } from "./native_history.ts";
import { placeWindow, trackWindowState } from "./window_placement.ts";

export interface AppWindowRegistryOptions {
  shell: Pick<Shell, "app" | "windows">;
  settings: SettingsStore;
  nativeHistory: NativeHistory;
  pageAddress: string;
  /** What the page finds as globals. */
  globals(): Record<string, unknown>;
  developerTools: boolean;
  /** The window is about to load its page for the first time. */
  prepare(window: ShellWindow): void;
  /** The page has loaded and can be told the state of things. */
  greet(window: ShellWindow): void;
  /** Whether an address is one of the application's pages, which stay inside. */
  isOwnPage(address: string): boolean;
  openOutside(address: string, window: ShellWindow): void;
}

/** A load that fails again and again must not restart the application for ever. Counted from one start to the next. */
const FAILED_LOADS_VARIABLE = "KESSARO_FAILED_LOADS";
const MAX_RESTARTS = 3;

const AFTER_A_CRASH = "This window stopped working and was loaded again. Please check the last words that you typed.";

/** The windows that show the application's page. */
export class AppWindowRegistry {
  /**
   * Set on creation as well as on focus, so a new window counts before any focus event has
   * arrived.
   */
  private lastFocused?: ShellWindow;

  constructor(private readonly options: AppWindowRegistryOptions) {}

  /** In order of creation. */
  getAllAppWindows(): ShellWindow[] {
    return this.options.shell.windows.all();
  }

  /** The one that menu actions, deep links and global shortcuts are meant for. */
  getMainWindow(): ShellWindow | undefined {
    // The order is the focused window, the last focused one that still exists, then the oldest.
    // With none open the result is undefined: bringToFront and notifyMain then do nothing, and
    // createWindow falls back to the stored placement.
    const lastFocused = this.lastFocused?.destroyed ? undefined : this.lastFocused;
    return this.options.shell.windows.focused() ?? lastFocused ?? this.getAllAppWindows()[0];
  }

  createWindow(): ShellWindow {
    const { shell, settings, pageAddress, globals, developerTools } = this.options;
    // The opener is looked up before the new window becomes the last focused one, or it would be
    // its own opener.
    const placement = placeWindow({
      opener: this.getMainWindow(),
      stored: settings.get("windowState"),
      displays: shell.windows.displays(),
    });
    const window = shell.windows.create({ ...placement, globals: globals(), developerTools });
    this.lastFocused = window;
    this.listen(window);
    trackWindowState(window, settings);
    this.options.prepare(window);
    // Comes last, so that the listeners and whatever prepare sets up are in place before the first
    // load can finish or fail.
    window.load(pageAddress);
    return window;
  }

  createWindowIfMissing(): void {
    if (this.getAllAppWindows().length === 0) this.createWindow();
  }

  /**
   * Opens nothing when no window is left; createWindowIfMissing is there for that.
   */
  bringToFront(): void {
    const window = this.getMainWindow();
    if (window?.isMinimized()) window.restore();
    window?.focus();
  }

  /** One window that cannot be told doesn't keep the others from hearing it. */
  broadcastToAppWindows<Name extends keyof Notifications>(name: Name, ...args: Notifications[Name]): void {
    for (const window of this.getAllAppWindows()) this.notify(window, name, ...args);
  }

  sendDesktopMenuAction(action: DesktopMenuAction): void {
    this.notifyMain("ipcListenOnDesktopMenuAction", action);
  }

  notifyMain<Name extends keyof Notifications>(name: Name, ...args: Notifications[Name]): void {
    const window = this.getMainWindow();
    if (window) this.notify(window, name, ...args);
  }

  /**
   * An error in sending is logged and reported but not thrown, so the caller cannot tell whether
   * the page was reached.
   */
  notify<Name extends keyof Notifications>(window: ShellWindow, name: Name, ...args: Notifications[Name]): void {
    try {
      window.send(NOTIFICATION_CHANNEL[name], ...args);
    } catch (error) {
      console.warn(`A window could not be told ${name}:`, error);
      reportError(error);
    }
  }

  private listen(window: ShellWindow): void {
    const { nativeHistory, isOwnPage, openOutside, greet } = this.options;
    window.on("focus", () => {
      this.lastFocused = window;
      this.notify(window, "ipcListenOnWindowFocus");
    });
    window.on("blur", () => this.notify(window, "ipcListenOnWindowBlur"));
    window.on("closed", () => {
      // Another window may have had the focus since, and its entry must survive the closing of
      // this one.
      if (this.lastFocused === window) this.lastFocused = undefined;
    });

    window.on("load-finished", () => {
      // One successful load sets the count back, so the limit is on failures in a row.
      delete process.env[FAILED_LOADS_VARIABLE];
      greet(window);
    });
    window.on("crashed", () => {
      console.warn("A page has ended by itself");
      this.notify(window, "ipcListenOnErrorToast", AFTER_A_CRASH);
    });
    window.on("load-failed", (failure) => this.recover(window, failure));

    window.on("will-navigate", ({ address, prevent }) => {
      // Logged before the decision, so that refused addresses show up too.
      void nativeHistory.log("will-navigate", window, { target: address });
      if (isOwnPage(address)) return;
      prevent();
      openOutside(address, window);
    });
    window.on("new-window", ({ address }) => openOutside(address, window));
    window.on("language-settings", () =>
      this.notify(window, "ipcListenOnDesktopMenuAction", DesktopMenuAction.CHOOSE_SPELLING),
    );
    window.on("navigation-started", (details) => void nativeHistory.log("did-start-navigation", window, details));
    window.on("navigated-in-page", ({ address, isMainFrame }) => {
      void nativeHistory.log("did-navigate-in-page", window, { target: address, isMainFrame });
      // Steps inside an embedded frame are logged but do not clear the history.
      if (isMainFrame) void nativeHistory.clear(window, "after did-navigate-in-page");
    });
    window.on("command", (command) => {
      // Any command other than "browser-back" is treated as forward.
      const isBack = command === "browser-back";
      const reason = `${isBack ? "navigateBack" : "navigateForward"} app-command`;
      void nativeHistory.log(`app-command ${command}`, window, { preventedDefault: true });
      void nativeHistory.clear(window, `before ${reason}`);
      this.notify(window, isBack ? "ipcListenOnNavigateBack" : "ipcListenOnNavigateForward");
      // The first clearing is not awaited, so the page hears of the command without delay. The
      // timer starts the second one in a later turn, after the notification was sent.
      setTimeout(() => void nativeHistory.clear(window, `after ${reason}`), 0);
    });
  }

  private recover(window: ShellWindow, failure: { error: string; isMainFrame: boolean }) {
    if (!failure.isMainFrame) return console.warn("Ignoring iframe load failure, no reload necessary");
    console.error("did-fail-load", failure);
    // While other windows are open, only the failed one is given up and the application goes on
    // running.
    if (this.getAllAppWindows().length > 1) return window.close();
    // A missing variable counts as 0. Failures that find 0, 1 or 2 restart the application; the
    // fourth in a row finds 3 and is only logged.
    const restarts = Number(process.env[FAILED_LOADS_VARIABLE] ?? 0);
    if (restarts >= MAX_RESTARTS) return console.error("The page cannot be loaded, restarting doesn't help");
    // Raised before the relaunch, since the next start has to find the higher number.
    process.env[FAILED_LOADS_VARIABLE] = String(restarts + 1);
    void this.options.shell.app.relaunch();
  }
}

/*
 * Wires the parts of the shell together and brings the browser back when it ends unexpectedly.
 * Building them launches no browser: App receives callbacks for starting and ending it. The first
 * start and each restart go through the same inner function, while the page server listens once
 * and keeps its port across restarts. Too many unexpected ends make the application exit with code
 * 1.
 */
import path from "node:path";
import { App } from "./app.ts";
import type { WindowSurroundings } from "./app_window.ts";
import { Browser } from "./browser.ts";
import { Companion } from "./companion.ts";
import { Dialogs } from "./dialogs.ts";
import { findBrowser } from "./find_browser.ts";
import { Ipc } from "./ipc.ts";
import { Menus } from "./menus.ts";
import { PageServer } from "./page_server.ts";
import { Session } from "./session.ts";
import type { Shell, ShellOptions } from "./shell.ts";
import { Shortcuts } from "./shortcuts.ts";
import { System } from "./system.ts";
import { Windows } from "./windows.ts";

/** The browser is started again when it ends by itself, but not more often than this within a minute. */
const MAX_RESTARTS = 3;

/** The real shell. Nothing runs before `app.lock` and `app.start`. */
export function createShell(options: ShellOptions): Shell {
  const server = new PageServer(options.developmentServer);
  const ipc = new Ipc();
  const profileFolder = path.join(options.userDataFolder, "browser");
  const browser = new Browser({ profileFolder, windowClass: options.name });
  const companion = new Companion(browser);
  const session = new Session(browser, companion, server, options.developmentServer);
  const around: WindowSurroundings = {
    browser,
    companion,
    session,
    server,
    ipc,
    developmentServer: options.developmentServer,
    menuAccelerators: [],
  };
  const windows = new Windows(around, () => app.allWindowsClosed());
  // Set before the browser is closed on purpose, so that its exit event isn't taken for an
  // unexpected end.
  let isEnding = false;

  const startBrowser = async () => {
    const program = findBrowser();
    if (!program) throw new Error("No Chromium-family browser was found. KESSARO_BROWSER can name one.");
    await browser.start(program, server.port);
    await browser.watchPages();
    session.start();
    await Promise.all([companion.start(), windows.start()]);
  };

  const app = new App(options, {
    async startBrowser() {
      await server.listen();
      // This calls the outer function, not the method itself. The exit listener is added
      // afterwards, so a failed first start rejects to the caller instead of causing a restart.
      await startBrowser();
      const ends: number[] = [];
      browser.on("exit", async () => {
        if (isEnding) return;
        // When a session ends, the system tells all programs at once. Its windows would come once more, and be cut off.
        if (app.isToldToEnd) return app.allWindowsClosed();
        ends.push(Date.now());
        console.warn("The browser has ended by itself");
        windows.lose();
        // The end just noted counts too: after ends at 0, 10 and 20 seconds the browser starts
        // again, but a fourth at 30 makes 4 > 3 and exits.
        if (ends.filter((time) => Date.now() - time < 60_000).length > MAX_RESTARTS) return void app.exit(1);
        try {
          await startBrowser();
          windows.restore();
        } catch (error) {
          console.error(error);
          await app.exit(1);
        }
      });
    },
    async endBrowser() {
      isEnding = true;
      await browser.close();
      server.close();
    },
    openWindows: () => windows.all(),
  });

  return {
    app,
    windows,
    ipc,
    session,
    dialogs: new Dialogs(browser),
    menus: new Menus(windows, companion),
    shortcuts: new Shortcuts(),
    system: new System(),
  };
}

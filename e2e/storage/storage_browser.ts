/*
 * Builds the test page in memory with Vite, serves it on a local port and opens it in windows of a
 * real browser. The build happens once in start; reset replaces the browser context, and with it
 * local storage, IndexedDB and shared workers, so that tests do not meet each other's data.
 * Windows opened between two resets belong to one context and share all of these. If a database
 * server is given, openWindow tells each new page of it, but after a reload the test has to call
 * tellOfServer itself.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { build, type Rollup } from "vite";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import { launchBrowser } from "../built_page.ts";
import type { storage as pageStorage } from "./page.ts";

declare global {
  /** What the test page offers to the functions that tests run in it. */
  var storage: typeof pageStorage;
}

/**
 * Browsers refuse to run a module script that comes with a type other than JavaScript.
 */
const contentTypes: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".wasm": "application/wasm",
};

interface WindowOptions {
  hasSharedWorkers?: boolean;
  backend?: { url: string; signIn: SignIn };
}

/** Windows of one profile with the storage engine and its heavy worker, in a real browser. */
export class StorageBrowser {
  /**
   * Set by reset, which start awaits before it hands the object out.
   */
  private context!: BrowserContext;

  private constructor(
    private readonly browser: Browser,
    private readonly server: Server,
    private readonly sqliteServer?: { port: number; authToken: string },
  ) {}

  static async start(
    sqliteServer?: { port: number; authToken: string },
    pageName = "index.html",
  ): Promise<StorageBrowser> {
    const { output } = (await build({
      root: import.meta.dirname,
      configFile: false,
      logLevel: "warn",
      worker: { format: "es" },
      build: { write: false, minify: false, rollupOptions: { input: path.join(import.meta.dirname, pageName) } },
    })) as Rollup.RollupOutput;
    const server = createServer((request, response) => {
      // The path "/" leaves an empty name and so gives the page itself; "/assets/a.js" becomes
      // "assets/a.js", the form in which the build names its files.
      const name = new URL(request.url!, "http://127.0.0.1").pathname.slice(1) || pageName;
      const file = output.find(({ fileName }) => fileName === name);
      response.writeHead(file ? 200 : 404, { "Content-Type": contentTypes[path.extname(name)] ?? "text/plain" });
      response.end(file && (file.type === "chunk" ? file.code : file.source));
    });
    // Port 0 lets the system choose a free one, which openWindow reads from the server's address.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const browser = await launchBrowser();
    const storageBrowser = new StorageBrowser(browser, server, sqliteServer);
    await storageBrowser.reset();
    return storageBrowser;
  }

  /** Closes all windows and forgets the profile. */
  async reset(): Promise<void> {
    // On the first call, from start, there is no context yet.
    await this.context?.close();
    this.context = await this.browser.newContext();
  }

  async openWindow({ hasSharedWorkers = true, backend }: WindowOptions = {}): Promise<Page> {
    const page = await this.context.newPage();
    // Init scripts run before the page's own ones and again on each load, so the window lacks
    // shared workers after a reload as well.
    if (!hasSharedWorkers) await page.addInitScript("delete globalThis.SharedWorker");
    if (backend) {
      await page.addInitScript(({ url, signIn }) => {
        Object.assign(globalThis, { kessaroLaunch: { backendBaseUrl: url } });
        localStorage.setItem("signIn", JSON.stringify(signIn));
      }, backend);
    }
    if (process.env.KESSARO_TEST_LOG) {
      page.on("console", (message) => console.log("[window]", message.text()));
      page.on("pageerror", (error) => console.log("[window]", error));
    }
    await page.goto(`http://127.0.0.1:${(this.server.address() as AddressInfo).port}/`);
    await page.waitForFunction(() => globalThis.storage);
    if (this.sqliteServer) await this.tellOfServer(page);
    return page;
  }

  /** As the main process does on each change. */
  async tellOfServer(page: Page): Promise<void> {
    const { port, authToken } = this.sqliteServer!;
    const state = { type: "started", port, authToken, pid: 1, managerId: "test" } as const;
    await page.evaluate((record) => storage.setSqliteServerState(record), state);
  }

  async stop(): Promise<void> {
    // Ends the browser's connections first, since a server closes fully only when its connections
    // have ended.
    await this.browser.close();
    this.server.close();
  }
}

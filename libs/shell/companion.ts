import { EventEmitter, once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools_pipe.ts";
import type { EditableMenuItem, Rect, RequestFailure } from "./shell.ts";

/** A browser window as an extension sees it; its id is the one that the debugging protocol uses too. */
export interface WindowFacts {
  id: number;
  focused: boolean;
  state: "normal" | "minimized" | "maximized" | "fullscreen";
  left: number;
  top: number;
  width: number;
  height: number;
}

export type CompanionEvents = {
  ready: [];
  /** All windows, after something about any of them has changed. */
  windows: [WindowFacts[]];
  zoom: [windowId: number, factor: number];
  "menu-item": [itemId: string, windowId: number];
  "request-error": [RequestFailure];
};

/**
 * A small extension of our own. It tells what the debugging protocol doesn't: windows that were moved or focused, failed
 * requests of all pages and workers. And it does what only extensions can: zoom, displays, items of the context menu.
 * A browser that refuses it still shows the application; then these things are missing.
 */
export class Companion extends EventEmitter<CompanionEvents> {
  private session: DevToolsSession | undefined;
  private starting: Promise<unknown> | undefined;

  constructor(private browser: Browser) {
    super();
    browser.on("service-worker", (session, address) => {
      if (!address.startsWith("chrome-extension:")) return;
      void session.send("Runtime.addBinding", { name: "tellShell" });
      session.on("Runtime.bindingCalled", ({ payload }) => {
        const [event, ...args] = JSON.parse(payload);
        this.emit(event, ...args);
      });
      session.once("Inspector.targetCrashed", () => this.startAnew(session));
      session.once("detached", () => this.startAnew(session));
      this.session = session;
    });
  }

  /**
   * For each new browser process. Answers once the browser has taken the extension, which ends requests that are on their way.
   * What is asked of the extension waits until it runs.
   */
  async start() {
    const ready = once(this, "ready", { signal: AbortSignal.timeout(5000) });
    const loading = this.load();
    this.starting = Promise.all([loading, ready]).catch((error) =>
      console.warn("The browser refused the shell's extension:", error),
    );
    await Promise.race([loading.catch(() => {}), this.starting]);
  }

  private async load() {
    const folder = path.join(this.browser.profileFolder, "companion");
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, "manifest.json"), JSON.stringify(manifest));
    writeFileSync(path.join(folder, "background.js"), `(${runInExtension})();`);
    await this.browser.pipe.browser.send("Extensions.loadUnpacked", { path: folder });
  }

  /** The browser leaves an extension whose process has ended as it is. */
  private startAnew(lost: DevToolsSession) {
    if (this.session !== lost) return;
    this.session = undefined;
    // Not at once: the browser must have noticed it too. If that has ended itself, its next start brings the extension.
    setTimeout(() => this.session || void this.start(), 1000).unref();
  }

  displays(): Promise<Rect[]> {
    return this.run(async (chrome) => {
      const displays = await chrome.system.display.getInfo();
      displays.sort((a: any, b: any) => Number(b.isPrimary) - Number(a.isPrimary));
      return displays.map(({ workArea: { left, top, width, height } }: any) => ({ x: left, y: top, width, height }));
    });
  }

  async focus(windowId: number) {
    await this.run((chrome, windowId) => chrome.windows.update(windowId, { focused: true }), windowId);
  }

  async setZoom(windowId: number, factor: number) {
    await this.run(
      async (chrome, windowId, factor) => {
        const [tab] = await chrome.tabs.query({ windowId });
        await chrome.tabs.setZoom(tab.id, factor);
      },
      windowId,
      factor,
    );
  }

  async setEditableItems(items: Omit<EditableMenuItem, "click">[]) {
    await this.run(async (chrome, items) => {
      await chrome.contextMenus.removeAll();
      for (const { id, label } of items) chrome.contextMenus.create({ id, title: label, contexts: ["editable"] });
    }, items);
  }

  async clearHttpCache() {
    await this.run((chrome) => chrome.browsingData.removeCache({}));
  }

  async watchRequestErrors() {
    await this.run(async (chrome) => {
      const tell = (failure: any) => {
        const { requestId, timeStamp, url, method, type, error } = failure;
        const record = { id: requestId, time: timeStamp, url, method, kind: type, error };
        (globalThis as any).tellShell(JSON.stringify(["request-error", record]));
      };
      chrome.webRequest.onErrorOccurred.addListener(tell, { urls: ["<all_urls>"] });
    });
  }

  /** Runs a function there. It travels as text, so it uses nothing but its arguments. */
  async run<Args extends any[]>(work: (chrome: any, ...args: Args) => Promise<any>, ...args: Args): Promise<any> {
    await this.starting;
    if (!this.session) throw new Error("The browser has not taken the shell's extension");
    return this.session.evaluate(`(${work})(chrome, ...${JSON.stringify(args)})`);
  }
}

const manifest = {
  manifest_version: 3,
  name: "Kessaro",
  version: "1.0",
  permissions: ["tabs", "contextMenus", "system.display", "webRequest", "browsingData"],
  host_permissions: ["<all_urls>"],
  background: { service_worker: "background.js" },
};

function runInExtension() {
  const { chrome } = globalThis as any;
  const tell = (...event: unknown[]) => (globalThis as any).tellShell?.(JSON.stringify(event));
  // The browser's own events come in bursts, and its focus event is sometimes wrong. So: wait, then look at all windows.
  let willLook = false;
  const look = async () => {
    willLook = false;
    tell("windows", await chrome.windows.getAll({ windowTypes: ["app", "normal", "popup"] }));
  };
  const lookSoon = () => {
    if (!willLook) setTimeout(look, 40);
    willLook = true;
  };
  for (const event of ["onCreated", "onRemoved", "onFocusChanged", "onBoundsChanged"]) {
    chrome.windows[event].addListener(lookSoon);
  }
  chrome.tabs.onZoomChange.addListener(async (change: any) => {
    const { windowId } = await chrome.tabs.get(change.tabId);
    tell("zoom", windowId, change.newZoomFactor);
  });
  chrome.contextMenus.onClicked.addListener((item: any, tab: any) => tell("menu-item", item.menuItemId, tab.windowId));
  tell("ready");
  // The first window is often there already.
  lookSoon();
}

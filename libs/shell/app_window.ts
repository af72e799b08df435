import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { fromServedAddress, toServedAddress } from "#libs/shared/page_bridge.ts";
import { parseAccelerator } from "./accelerator.ts";
import type { Browser, OpenedPage } from "./browser.ts";
import type { Companion, WindowFacts } from "./companion.ts";
import type { DevToolsSession } from "./devtools_pipe.ts";
import type { Ipc } from "./ipc.ts";
import { type LinkedWindow, PageLink } from "./page_link.ts";
import { frameScript, pageScript } from "./page_script.ts";
import { messageOf, type PageServer } from "./page_server.ts";
import type { Session } from "./session.ts";
import type { NavigationHistory, Rect, WindowEvents, WindowOptions } from "./shell.ts";

export interface WindowSurroundings {
  browser: Browser;
  companion: Companion;
  session: Session;
  server: PageServer;
  ipc: Ipc;
  developmentServer: string | undefined;
  /** Accelerators of the application menu: they work in every window. */
  menuAccelerators: string[];
}

/**
 * The document comes from this computer. One that has not arrived by then never will: the browser's network process has ended
 * under its request, which the browser doesn't notice.
 */
const LONGEST_WAY_MS = 5000;

/** A page that crashes more often than this within a minute is left as it is. */
const MAX_CRASHES = 3;

export class AppWindow extends EventEmitter<WindowEvents> implements LinkedWindow {
  destroyed = false;
  /** The browser's own number of this window, while it shows it. */
  browserId: number | undefined;
  private page: OpenedPage | undefined;
  private isOpening = false;
  private wantedAddress = "";
  private currentAddress = "";
  private link: PageLink;
  private scriptOrigin: string | undefined;
  private accelerators: string[] = [];
  private facts: Omit<WindowFacts, "id">;
  private zoom = 1;
  private isErrorPage = false;
  private allowedOrigins = new Set(["null"]);
  private crashTimes: number[] = [];
  private firstPreventedClose = 0;
  /** When the page was last told to make room for another, or for itself anew. */
  private startedNavigatingAt = 0;
  private hasInterruptedReload = false;
  /** Runs while a document is on its way. */
  private arrival: NodeJS.Timeout | undefined;
  private look: NodeJS.Timeout | undefined;

  constructor(
    readonly id: number,
    private options: WindowOptions,
    private around: WindowSurroundings,
  ) {
    super();
    const { x: left = 0, y: top = 0, width = 800, height = 600 } = options.bounds ?? {};
    this.facts = { focused: false, state: options.maximized ? "maximized" : "normal", left, top, width, height };
    this.link = new PageLink(this, around.ipc);
    around.server.doorsByToken.set(this.link.token, this.link);
    this.tellSettings();
  }

  load(address: string) {
    this.check();
    this.wantedAddress = address;
    const { origin } = new URL(toServedAddress(address));
    const isOurs = address.startsWith("app:") || address.startsWith(this.around.developmentServer ?? "app:");
    this.link.origin = isOurs ? origin : "";
    this.allowedOrigins.add(origin);
    if (this.page) this.navigate();
    else if (!this.isOpening) void this.open();
  }

  /** Shows the window in the browser: at its first page, and again when the browser itself had ended. */
  async open() {
    const address = this.wantedAddress;
    if (!address || this.destroyed) return;
    this.isOpening = true;
    const releaseDocuments = this.around.server.holdDocuments();
    try {
      const page = await this.around.browser.openWindow(toServedAddress(address));
      if (this.destroyed) return void page.session.send("Page.close");
      this.page = page;
      this.listen(page);
      await Promise.all([this.installScript(), this.place(page.targetId), this.around.session.untilReady()]);
      void page.session.send("Runtime.runIfWaitingForDebugger");
      // A development server answers without waiting for the bridge.
      const isLate = "location.href !== 'about:blank' && typeof kessaroShell === 'undefined'";
      if (this.around.developmentServer && (await page.session.evaluate(isLate))) this.reload();
      if (this.options.developerTools) {
        void this.around.browser.pipe.browser.send("Target.openDevTools", { targetId: page.targetId });
      }
      if (this.wantedAddress !== address) this.navigate();
    } catch (error) {
      this.emit("load-failed", { address, error: messageOf(error), isMainFrame: true });
    } finally {
      releaseDocuments();
      this.isOpening = false;
    }
  }

  /** The browser has ended. `open` shows the window again, with the page that it had. */
  lose() {
    this.page = undefined;
    clearTimeout(this.arrival);
    this.browserId = undefined;
    this.scriptOrigin = undefined;
    this.wantedAddress = this.currentAddress || this.wantedAddress;
    this.link.disconnect();
    this.emit("crashed");
  }

  reload() {
    this.check();
    void this.page?.session.send("Page.reload");
  }

  address() {
    this.check();
    return this.currentAddress;
  }

  send(channel: string, ...args: unknown[]) {
    this.check();
    this.link.tell(["notify", channel, ...args]);
  }

  close() {
    this.check();
    if (this.page) void this.page.session.send("Page.close");
    else this.closed();
  }

  resumeLeaving() {
    this.stay();
    if (!this.hasInterruptedReload) return this.close();
    this.hasInterruptedReload = false;
    this.reload();
  }

  /** The page does its part: when it is closed again soon, the browser must not ask in its place. */
  stay() {
    this.firstPreventedClose = 0;
  }

  focus() {
    this.check();
    if (this.browserId === undefined) return;
    if (this.isMinimized()) this.restore();
    void this.page?.session.send("Page.bringToFront");
    // The window may be closing.
    this.around.companion.focus(this.browserId).catch(() => {});
  }

  minimize() {
    this.setState("minimized");
  }

  maximize() {
    this.setState("maximized");
  }

  restore() {
    this.setState("normal");
  }

  isFocused() {
    this.check();
    return this.facts.focused;
  }

  isMinimized() {
    this.check();
    return this.facts.state === "minimized";
  }

  isMaximized() {
    this.check();
    return this.facts.state === "maximized";
  }

  bounds(): Rect {
    this.check();
    const { left, top, width, height } = this.facts;
    return { x: left, y: top, width, height };
  }

  setBounds(bounds: Partial<Rect>) {
    this.check();
    const { x: left, y: top, width, height } = { ...this.bounds(), ...bounds };
    Object.assign(this.facts, { left, top, width, height });
    this.tellBrowser({ left, top, width, height });
  }

  zoomFactor() {
    this.check();
    return this.zoom;
  }

  async setZoomFactor(factor: number) {
    this.check();
    if (this.browserId === undefined) return;
    await this.around.companion.setZoom(this.browserId, factor);
    this.zoom = factor;
  }

  setAccelerators(accelerators: string[]) {
    this.check();
    this.accelerators = accelerators;
    this.tellSettings();
  }

  /** Something that the window's page has to know has changed. */
  tellSettings() {
    const texts = new Set([...this.accelerators, ...this.around.menuAccelerators]);
    const accelerators = [...texts].map((text) => ({ text, ...parseAccelerator(text) }));
    this.link.setSettings({ accelerators });
  }

  async printToPdf(): Promise<Uint8Array> {
    this.check();
    if (!this.page) throw new Error("There is no page to print");
    const { data } = await this.page.session.send("Page.printToPDF", {
      preferCSSPageSize: true,
      printBackground: true,
    });
    return Buffer.from(data, "base64");
  }

  async runScript(script: string): Promise<void> {
    this.check();
    if (!this.page) throw new Error("There is no page to run it in");
    await this.page.session.evaluate(`(async () => {\n${script}\n})().then(() => undefined)`);
  }

  async history(): Promise<NavigationHistory> {
    this.check();
    const { currentIndex = 0, entries = [] } = (await this.page?.session.send("Page.getNavigationHistory")) ?? {};
    return {
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
      activeIndex: currentIndex,
      entries: entries.map((entry: { url: string }, index: number) => ({ index, url: fromServedAddress(entry.url) })),
    };
  }

  async clearHistory() {
    this.check();
    await this.page?.session.send("Page.resetNavigationHistory");
  }

  // ---- What the browser tells ----

  /** Place, state and focus of the window. */
  update(facts: WindowFacts) {
    const before = this.facts;
    this.facts = facts;
    const hasMoved = (["state", "left", "top", "width", "height"] as const).some((key) => facts[key] !== before[key]);
    if (hasMoved) this.emit("bounds");
    if (facts.focused !== before.focused) this.emit(facts.focused ? "focus" : "blur");
  }

  /** By the person, with the browser's own keys, or by `setZoomFactor`. */
  zoomed(factor: number) {
    this.zoom = factor;
  }

  mayLeaveFor(address: string): boolean {
    let mayLeave = true;
    const prevent = () => {
      mayLeave = false;
    };
    this.emit("will-navigate", { address, prevent });
    if (mayLeave) this.allowedOrigins.add(new URL(toServedAddress(address)).origin);
    return mayLeave;
  }

  private listen({ session, targetId }: OpenedPage) {
    session.on("detached", () => this.closed());
    session.on("Inspector.targetCrashed", () => this.crashed());
    session.on("Page.frameStartedNavigating", ({ frameId, url }) => {
      const address = fromServedAddress(url);
      const isMainFrame = frameId === targetId;
      if (isMainFrame) this.startedNavigatingAt = Date.now();
      // A frame inside the page can send the whole window elsewhere without the page's script noticing.
      const isAllowed = !isMainFrame || this.isAtHome(url) || this.mayLeaveFor(address);
      if (isMainFrame) this.awaitDocument(isAllowed ? url : undefined);
      if (isAllowed) this.emit("navigation-started", { address, isMainFrame });
      else void session.send("Page.stopLoading");
    });
    session.on("Page.frameRequestedNavigation", ({ frameId }) => {
      if (frameId === targetId) this.startedNavigatingAt = Date.now();
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const address = fromServedAddress(url);
      if (frameId === targetId) this.currentAddress = address;
      this.emit("navigated-in-page", { address, isMainFrame: frameId === targetId });
    });
    session.on("Page.frameNavigated", ({ frame }) => this.arrived(frame));
    session.on("Page.domContentEventFired", () => this.isErrorPage || this.emit("document-ready"));
    session.on("Page.loadEventFired", () => this.isErrorPage || this.emit("load-finished"));
    session.on("Page.javascriptDialogOpening", ({ type }) => type === "beforeunload" && this.closingPrevented());
    void session.send("Inspector.enable");
    this.watchFrames(session);
  }

  /** Frames of other sites have processes, and so sessions, of their own. */
  private watchFrames(session: DevToolsSession) {
    session.on("Page.windowOpen", ({ url }) => this.emit("new-window", { address: fromServedAddress(url) }));
    session.on("Target.attachedToTarget", ({ sessionId }) => {
      const frame = this.around.browser.pipe.session(sessionId);
      this.watchFrames(frame);
      void frame.send("Page.addScriptToEvaluateOnNewDocument", { source: frameScript });
      void frame.send("Runtime.runIfWaitingForDebugger");
    });
    void session.send("Page.enable");
    void session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }

  private arrived(frame: { parentId?: string; url: string; urlFragment?: string; unreachableUrl?: string }) {
    const isMainFrame = !frame.parentId;
    const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    const address = fromServedAddress(url);
    if (isMainFrame) {
      this.isErrorPage = frame.unreachableUrl !== undefined;
      // Who closes a window right after it has come means to close it.
      this.startedNavigatingAt = 0;
      this.awaitDocument(undefined);
    }
    // It was quicker than our stopping it.
    if (isMainFrame && !this.isAtHome(url)) this.load(this.currentAddress);
    else if (frame.unreachableUrl) {
      this.emit("load-failed", { address, error: "The page could not be loaded", isMainFrame });
    } else if (isMainFrame) {
      this.currentAddress = address;
      this.lookAfterPage();
    }
  }

  /**
   * When the browser's network process ends, what a page has asked for is never answered: a script that it needs, or a question
   * that blocks it, and then nothing else reaches it any more. Such a page has to go. It is looked at when its document has come,
   * and when its connection has ended, as it does with that process.
   */
  lookAfterPage() {
    clearTimeout(this.look);
    const { server } = this.around;
    const since = performance.now();
    const look = async () => {
      if ((await this.isAlive()) || this.destroyed) return;
      await server.restoreLostCookie();
      await server.lookForEndedNetwork();
      if (this.destroyed || this.look !== timer) return;
      if (server.networkEndedAt < since - LONGEST_WAY_MS) return;
      console.warn("A page waits for an answer that will never come, and is loaded anew");
      void this.page?.session.send("Page.crash");
    };
    const timer = setTimeout(() => void look(), LONGEST_WAY_MS);
    this.look = timer;
  }

  private async isAlive(): Promise<boolean> {
    const silence = sleep(LONGEST_WAY_MS).then(() => false);
    // One that shows nothing waits for an answer too, or its workers do.
    const showsSomething = "document.readyState !== 'loading' && document.body.innerText.trim() !== ''";
    const answer = this.page?.session.evaluate(showsSomething).catch(() => true);
    return Promise.race([silence, answer ?? true]);
  }

  private awaitDocument(url: string | undefined) {
    clearTimeout(this.arrival);
    if (!url) return;
    this.arrival = setTimeout(() => {
      console.warn("A document has not arrived, and is asked for again");
      void this.page?.session.send("Page.navigate", { url });
    }, LONGEST_WAY_MS);
  }

  private isAtHome(url: string) {
    return this.allowedOrigins.has(new URL(url).origin);
  }

  private crashed() {
    this.link.disconnect();
    this.emit("crashed");
    const now = Date.now();
    this.crashTimes = [...this.crashTimes.filter((time) => now - time < 60_000), now];
    if (this.crashTimes.length <= MAX_CRASHES) this.reload();
  }

  /**
   * The page still has something to write and will close the window itself, or load anew. Should it fail to, the browser's
   * own question helps the person out: it stays when closing is tried again later.
   */
  private closingPrevented() {
    const now = Date.now();
    this.hasInterruptedReload = now - this.startedNavigatingAt < 1_000;
    if (now - this.firstPreventedClose > 60_000) this.firstPreventedClose = now;
    if (now - this.firstPreventedClose > 5_000) return;
    void this.page?.session.send("Page.handleJavaScriptDialog", { accept: false });
  }

  private closed() {
    if (this.destroyed) return;
    this.emit("close");
    this.destroyed = true;
    clearTimeout(this.arrival);
    clearTimeout(this.look);
    this.around.server.doorsByToken.delete(this.link.token);
    this.emit("closed");
  }

  // ---- What it tells the browser ----

  private navigate() {
    void this.installScript();
    void this.page?.session.send("Page.navigate", { url: toServedAddress(this.wantedAddress) });
  }

  /** It runs in every document of the window from now on, but does its work only in those of one origin. */
  private installScript(): Promise<unknown> | undefined {
    const { token, origin } = this.link;
    if (this.scriptOrigin === origin) return undefined;
    this.scriptOrigin = origin;
    const source = pageScript({ port: this.around.server.port, token, origin, globals: this.options.globals ?? {} });
    return this.page?.session.send("Page.addScriptToEvaluateOnNewDocument", { source });
  }

  private async place(targetId: string) {
    const found = await this.around.browser.pipe.browser.send("Browser.getWindowForTarget", { targetId });
    this.browserId = found.windowId;
    const { state, left, top, width, height } = this.facts;
    if (this.options.bounds) this.tellBrowser({ left, top, width, height });
    else {
      const { left, top, width, height } = found.bounds;
      Object.assign(this.facts, { left, top, width, height });
    }
    if (state !== "normal") this.tellBrowser({ windowState: state });
  }

  private setState(state: "normal" | "minimized" | "maximized") {
    this.check();
    this.facts.state = state;
    this.tellBrowser({ windowState: state });
  }

  private tellBrowser(bounds: { windowState: string } | { left: number; top: number; width: number; height: number }) {
    if (this.browserId === undefined) return;
    const { browser } = this.around.browser.pipe;
    const set = (bounds: object) => void browser.send("Browser.setWindowBounds", { windowId: this.browserId, bounds });
    // A maximised window refuses to be moved.
    if (!("windowState" in bounds)) set({ windowState: "normal" });
    set(bounds);
  }

  private check() {
    if (this.destroyed) throw new Error("Object has been destroyed");
  }
}

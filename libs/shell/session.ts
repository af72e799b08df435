import { EventEmitter } from "node:events";
import type { Browser } from "./browser.ts";
import type { Companion } from "./companion.ts";
import { type PageServer, UNDER_WAY_MS } from "./page_server.ts";
import type { RequestFailure, SchemeRequest, ServedScheme, ShellSession } from "./shell.ts";
import { SpellChecker } from "./spell_checker.ts";

/** What all windows share: schemes, cookies, permissions, the cache. */
export class Session implements ShellSession {
  readonly spellChecker: SpellChecker;
  private isGranted: (permission: string) => boolean = () => true;
  private failures = new EventEmitter<{ failure: [RequestFailure] }>();
  private isStarted = false;
  private cookieRestoredAt = Number.NEGATIVE_INFINITY;
  private networkProcess?: number;
  private ready: Promise<unknown> = Promise.resolve();

  constructor(
    private browser: Browser,
    private companion: Companion,
    private server: PageServer,
    private developmentServer: string | undefined,
  ) {
    this.spellChecker = new SpellChecker(browser);
    companion.on("request-error", (failure) => this.failures.emit("failure", failure));
    companion.on("ready", () => this.failures.listenerCount("failure") > 0 && void this.watchFailures());
    server.restoreLostCookie = () => this.restoreLostCookie();
    server.lookForEndedNetwork = () => this.lookForEndedNetwork();
  }

  /** For each new browser process. Windows open meanwhile, and wait for `untilReady` with their documents. */
  start() {
    this.isStarted = true;
    this.server.cookieSetAt = Number.POSITIVE_INFINITY;
    const setCookie = async () => {
      await this.setCookie();
      // Until now there may have been none.
      this.networkProcess = await this.findNetworkProcess();
    };
    this.ready = Promise.all([setCookie(), this.applyPermissions()]);
    // Each window tells of it.
    this.ready.catch(() => {});
  }

  /** Fails when the browser doesn't take the cookie. */
  async untilReady() {
    await this.ready;
  }

  serve(scheme: ServedScheme, handler: (request: SchemeRequest) => Promise<Response> | Response) {
    this.server.handlers.set(scheme, handler);
  }

  fetch(address: string) {
    return this.server.fetch({ method: "GET", url: address, headers: new Headers() });
  }

  setPermissionHandler(isGranted: (permission: string) => boolean) {
    this.isGranted = isGranted;
    if (this.isStarted) void this.applyPermissions();
  }

  onRequestError(listener: (failure: RequestFailure) => void) {
    if (this.isStarted && !this.failures.listenerCount("failure")) void this.watchFailures();
    this.failures.on("failure", listener);
    return () => void this.failures.off("failure", listener);
  }

  async clearHttpCache() {
    await this.companion.clearHttpCache();
  }

  private async setCookie() {
    const cookie = {
      ...this.server.cookie,
      domain: ".kessaro.localhost",
      path: "/",
      httpOnly: true,
      sameSite: "Strict",
    };
    await this.browser.pipe.browser.sendUntilAnswered("Storage.setCookies", { cookies: [cookie] });
    this.server.cookieSetAt = performance.now();
  }

  /** The cookie lives in the browser's network process. When that ends, the browser starts a new one that knows nothing. */
  private async restoreLostCookie(): Promise<boolean> {
    const { cookies } = await this.browser.pipe.browser.sendUntilAnswered("Storage.getCookies");
    if (!cookies.some(({ value }: { value: string }) => value === this.server.cookie.value)) {
      console.warn("The browser had lost the run's cookie");
      this.cookieRestoredAt = performance.now();
      this.server.networkEndedAt = this.cookieRestoredAt;
      await this.setCookie();
      return true;
    }
    return performance.now() - this.cookieRestoredAt < UNDER_WAY_MS;
  }

  /** A cookie that is there proves nothing: a browser that was started after a crash also keeps it on the disk. */
  private async lookForEndedNetwork(): Promise<void> {
    const running = await this.findNetworkProcess();
    if (running === this.networkProcess) return;
    this.networkProcess = running;
    this.server.networkEndedAt = performance.now();
  }

  private async findNetworkProcess(): Promise<number | undefined> {
    const { processInfo } = await this.browser.pipe.browser.sendUntilAnswered("SystemInfo.getProcessInfo");
    return processInfo.find(({ type }: { type: string }) => type.includes("NetworkService"))?.id;
  }

  private async applyPermissions() {
    const origin = this.developmentServer ? new URL(this.developmentServer).origin : "http://js.kessaro.localhost";
    const set = (name: string) =>
      this.browser.pipe.browser.send("Browser.setPermission", {
        permission: { name },
        setting: this.isGranted(name) ? "granted" : "denied",
        origin,
      });
    // A browser that doesn't know one of them refuses it alone.
    await Promise.allSettled(permissions.map(set));
  }

  private async watchFailures() {
    // Requests then fail without their reason.
    await this.companion.watchRequestErrors().catch(() => {});
  }
}

const permissions = [
  "microphone",
  "camera",
  "notifications",
  "clipboard-read",
  "clipboard-write",
  "geolocation",
  "midi",
  "persistent-storage",
  "screen-wake-lock",
  "local-fonts",
  "window-management",
  "idle-detection",
  "speaker-selection",
  "local-network-access",
  "loopback-network",
  "local-network",
];

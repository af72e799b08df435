import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { readlink } from "node:fs/promises";
import net from "node:net";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { prepareProfile, reachableFolder } from "./browser_profile.ts";
import { DevToolsPipe, type DevToolsSession } from "./devtools_pipe.ts";
import type { Rect } from "./shell.ts";

export interface BrowserOptions {
  profileFolder: string;
  /** Names the windows to the desktop. */
  windowClass: string;
}

export interface OpenedPage {
  session: DevToolsSession;
  targetId: string;
}

/** A slow computer that has just been switched on is busy with other things, too. */
const LONGEST_OPENING_MS = 60_000;

/**
 * The browser's process, with a profile of its own. It lives without windows, and ends with the pipe that it is steered by,
 * so it never outlives the main process.
 */
export class Browser extends EventEmitter<BrowserEvents> {
  pipe!: DevToolsPipe;
  profileFolder = "";
  private program = "";
  private process: ChildProcess | undefined;
  private awaited: { address: string; arrived(page: OpenedPage): void } | undefined;
  /** A page of the shell's own that waits for another one to be there. */
  private toClose: OpenedPage | undefined;
  private lastOpening: Promise<unknown> = Promise.resolve();

  constructor(private options: BrowserOptions) {
    super();
  }

  /** With the port of the loopback server that answers for the application's addresses. */
  async start(program: string, port: number) {
    this.program = program;
    this.profileFolder = reachableFolder(program, this.options.profileFolder);
    prepareProfile(this.profileFolder);
    const debugPort = process.env.KESSARO_DEBUG_PORT;
    const child = spawn(
      program,
      [
        ...this.commonFlags(),
        "--remote-debugging-pipe",
        "--enable-unsafe-extension-debugging",
        "--no-startup-window",
        // Not with the system's speech service: a browser that has asked it for voices doesn't end when this process is killed.
        ...(process.platform === "linux" ? ["--gtk-version=3"] : []),
        ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
        ...routeFlags(port),
        // Otherwise it drops what is typed before the first picture of a page. The page keeps that until it can answer.
        "--allow-pre-commit-input",
        ...quietFlags,
      ],
      // Its own group: Ctrl+C in the terminal reaches the main process, which closes the browser in order.
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: true },
    );
    this.process = child;
    const ended = new Promise<string>((resolve) => {
      child.once("error", (error) => resolve(error.message));
      child.once("exit", (code, signal) => resolve(`it ended with ${signal ?? code}`));
    });
    void ended.then(() => {
      this.process = undefined;
      this.toClose = undefined;
      this.emit("exit");
    });
    const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.pipe = pipe;
    pipe.browser.on("Target.attachedToTarget", (event) => this.attached(event));
    const failure = await Promise.race([pipe.browser.send("Browser.getVersion").then(() => undefined, String), ended]);
    if (failure) throw new Error(`The browser ${program} did not start: ${await ended}`);
  }

  /** From now on every page is stopped before its first request, until it is told to run. */
  async watchPages() {
    await this.pipe.browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }, { type: "service_worker" }],
    });
  }

  /** The work areas of the displays, the primary one first. Fails where the browser is older than this question. */
  async displays(): Promise<Rect[]> {
    const { screenInfos } = await this.pipe.browser.send("Emulation.getScreenInfos");
    return screenInfos
      .toSorted((a: any, b: any) => Number(b.isPrimary) - Number(a.isPrimary))
      .map((screen: any) => ({
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      }));
  }

  /** Opens a window without tabs and address bar, stopped before its first request. */
  openWindow(address: string): Promise<OpenedPage> {
    // The middle flag keeps bars with warnings about our flags out of this window; the browser itself doesn't see it.
    const args = [...this.commonFlags(), "--test-type", `--app=${address}`];
    return this.openPage(address, async () => {
      // A second start of the browser hands its arguments to the running one and ends. Doing just that is quicker.
      if (await this.handOver(args)) return;
      spawn(this.program, args, { stdio: "ignore" }).on("error", () => {});
    });
  }

  /** Opens a page that nobody sees. */
  async openHidden(address: string): Promise<OpenedPage> {
    const { browser } = this.pipe;
    const { targetInfos } = await browser.send("Target.getTargets");
    // The browser refuses pages without a window before it has its first window.
    if (!targetInfos.some((target: { type: string }) => target.type === "page")) return this.openMinimized(address);
    const { targetId } = await browser.send("Target.createTarget", { url: address, hidden: true, background: true });
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    return { session: this.pipe.session(sessionId), targetId };
  }

  /** Opens a page in a window that stays out of the way. */
  async openMinimized(address: string): Promise<OpenedPage> {
    // Where no window manager minimises it, it would cover the application's, and take the pointer from them.
    const place = { left: -20_000, top: -20_000, width: 1, height: 1 };
    const options = { url: address, newWindow: true, background: true, windowState: "minimized", ...place };
    const page = await this.openPage(address, () => void this.pipe.browser.send("Target.createTarget", options));
    void page.session.send("Runtime.runIfWaitingForDebugger");
    return page;
  }

  async closePage(page: OpenedPage) {
    const { targetInfos } = await this.pipe.browser.send("Target.getTargets");
    // With its last page the browser lets go of the profile, and so of the cookie and the extension that it was given.
    const isLast = targetInfos.filter((target: { type: string }) => target.type === "page").length === 1;
    if (isLast) this.toClose = page;
    else await close(page);
  }

  /** Speaks to the running browser as its second start would. Answers false where that goes otherwise. */
  private async handOver(args: string[]): Promise<boolean> {
    // A link to a short path: sockets have no room for long ones.
    const address = await readlink(path.join(this.profileFolder, "SingletonSocket")).catch(() => "");
    if (!address) return false;
    return new Promise((resolve) => {
      const socket = net.connect(address);
      socket.setTimeout(1000, () => socket.destroy());
      socket.on("connect", () => socket.write(["START", process.cwd(), this.program, ...args].join("\0")));
      socket.on("data", (answer) => {
        resolve(String(answer).startsWith("ACK"));
        socket.destroy();
      });
      socket.on("error", () => {});
      socket.on("close", () => resolve(false));
    });
  }

  private openPage(address: string, open: () => void): Promise<OpenedPage> {
    const wait = () =>
      new Promise<OpenedPage>((resolve, reject) => {
        const timer = setTimeout(() => {
          this.awaited = undefined;
          reject(new Error("The browser opened no window"));
        }, LONGEST_OPENING_MS);
        const arrived = (page: OpenedPage) => {
          clearTimeout(timer);
          this.awaited = undefined;
          resolve(page);
          if (this.toClose) void close(this.toClose);
          this.toClose = undefined;
        };
        this.awaited = { address, arrived };
        open();
      });
    // One after the other: the page that arrives next is the one that was asked for.
    const opening = this.lastOpening.then(wait);
    this.lastOpening = opening.catch(() => {});
    return opening;
  }

  /** Lets the browser write what it holds, and ends it. */
  async close() {
    const child = this.process;
    if (!child) return;
    const ended = new Promise((resolve) => child.once("exit", resolve));
    void this.pipe.browser.send("Browser.close");
    const timer = setTimeout(() => child.kill("SIGKILL"), 5000);
    await ended;
    clearTimeout(timer);
  }

  private attached({ sessionId, targetInfo }: any) {
    const { type, url, targetId, openerId } = targetInfo;
    const session = this.pipe.session(sessionId);
    const run = () => void session.send("Runtime.runIfWaitingForDebugger");
    if (type === "service_worker") {
      this.emit("service-worker", session, url);
      run();
    } else if (type !== "page") {
      // A hidden page, which `openHidden` has just attached itself.
    } else if (this.awaited?.address === url) {
      this.awaited!.arrived({ session, targetId });
    } else if (url.startsWith("devtools://")) {
      run();
    } else {
      // The application didn't ask for this window: a page did, a menu or a key of the browser.
      void this.pipe.browser.send("Target.closeTarget", { targetId });
      if (/^https?:/.test(url) && !openerId) this.emit("stray-page", url);
      // The menu over a text leads there. These windows have a page of their own for it.
      if (url.startsWith("chrome://settings/")) this.emit("language-settings");
    }
  }

  private commonFlags() {
    const isRoot = process.getuid?.() === 0;
    return [
      `--user-data-dir=${this.profileFolder}`,
      `--class=${this.options.windowClass}`,
      // Chromium's sandbox refuses to run as root.
      ...(isRoot ? ["--no-sandbox"] : []),
    ];
  }
}

async function close({ session }: OpenedPage) {
  const closed = once(session, "detached");
  void session.send("Page.close");
  await closed;
}

type BrowserEvents = {
  exit: [];
  /** It is stopped until the listeners have returned. */
  "service-worker": [session: DevToolsSession, address: string];
  /** Somebody wanted to see this address in a window of the browser, which is closed already. */
  "stray-page": [address: string];
  "language-settings": [];
};

/** No request of the browser's own, no question, no bubble over the application's pages. */
const quietFlags = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-service-autorun",
  "--no-pings",
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-client-side-phishing-detection",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-sync",
  "--hide-crash-restore-bubble",
  // Else it asks for the password of the system's key ring at the first start.
  "--password-store=basic",
  "--use-mock-keychain",
  // What the browser still asks its maker, it asks nobody.
  "--gaia-url=http://127.0.0.1:1/",
  "--component-updater=url-source=http://127.0.0.1:1/",
  "--disable-features=NetworkTimeServiceQuerying,Translate,OptimizationHints,MediaRouter,AutofillServerCommunication,CertificateTransparencyComponentUpdater",
];

/**
 * Sends requests for `*.kessaro.localhost` to the loopback server, and nothing else. The proxy flags would replace a proxy of
 * the system's own; where there is one, a name rule does the same.
 */
function routeFlags(port: number) {
  if (hasSystemProxy()) return [`--host-resolver-rules=MAP *.kessaro.localhost:80 127.0.0.1:${port}`];
  return [`--proxy-server=http=127.0.0.1:${port}`, "--proxy-bypass-list=*;<-loopback>;localhost;127.0.0.1;[::1]"];
}

/** At once: whoever starts the browser goes on with work that would keep the answer, and so the browser, waiting. */
function hasSystemProxy() {
  const names = ["http_proxy", "https_proxy", "all_proxy"];
  if (names.some((name) => process.env[name] || process.env[name.toUpperCase()])) return true;
  const question = ["get", "org.gnome.system.proxy", "mode"];
  const { stdout } = spawnSync("gsettings", question, {
    encoding: "utf8",
    timeout: 2000,
    stdio: ["ignore", "pipe", "ignore"],
  });
  return /manual|auto/.test(stdout ?? "");
}

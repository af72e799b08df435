import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
} from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import { ONE_WAY_CHANNEL } from "#libs/shared/ipc_channels.ts";
import type { PageBridge } from "#libs/shared/page_bridge.ts";

declare const kessaroShell: PageBridge;

const root = path.dirname(import.meta.dirname);
const pageOrigin = "http://js.kessaro.localhost";
/** Beside other applications on a busy computer a start has taken over half a minute. */
const LONGEST_START_MS = 90_000;

export interface StartOptions {
  /** Words on the command line, such as a deep link. */
  args?: string[];
  env?: Record<string, string>;
}

/**
 * The built application with empty folders of its own, driven through its real windows.
 *
 *     const application = await Application.start();
 *     const page = await application.window();   // a Playwright page
 *     await application.restart();               // as after a crash, with the same files
 *     await application.stop();                  // in `afterAll`
 *
 * It needs a display; `npm test -- e2e/some.test.ts` brings one. With `KESSARO_TEST_LOG=1` it says what it does.
 */
export class Application {
  readonly userDataFolder: string;
  readonly homeFolder: string;
  /** What went wrong in the pages' scripts without being caught. */
  readonly pageErrors: Error[] = [];
  private readonly program: string;
  private browser?: Browser;
  private output = "";

  private constructor(
    private readonly folder: string,
    dataFolder = folder,
  ) {
    this.userDataFolder = path.join(dataFolder, "user_data");
    this.homeFolder = path.join(dataFolder, "home");
    this.program = path.join(folder, "program", "desktop", "main.js");
  }

  /** `dataFolder`: where its settings and its home folder are to lie. */
  static async start(options?: StartOptions & { dataFolder?: string }): Promise<Application> {
    if (!process.env.DISPLAY) throw new Error("There is no display. `npm test` brings one.");
    await buildIfNeeded();
    const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-"));
    // Of its own: a build that somebody starts meanwhile takes the folder away.
    for (const part of ["desktop", "sqlite_server", "page"]) {
      linkFiles(path.join(root, "dist", part), path.join(folder, "program", part));
    }
    symlinkSync(path.join(root, "node_modules"), path.join(folder, "node_modules"), "junction");
    const application = new Application(folder, options?.dataFolder);
    try {
      await application.open(options);
      return application;
    } catch (error) {
      await application.stop();
      throw error;
    }
  }

  /** The window with this number, in order of opening, once its page has loaded. */
  async window(number = 0): Promise<Page> {
    return (await this.windows(number + 1))[number];
  }

  /** Waits for at least so many windows. */
  async windows(count = 0): Promise<Page[]> {
    const find = () => {
      const pages = this.browser?.contexts()[0]?.pages() ?? [];
      return pages.filter((page) => page.url().startsWith(pageOrigin));
    };
    await until(
      () => find().length >= count,
      () => `There are ${find().length} windows instead of ${count}`,
    );
    const pages = find();
    await Promise.all(pages.map((page) => page.waitForLoadState("load")));
    return pages;
  }

  /** Starts it once more while it runs. Answers the exit code of the second process, which hands over to the first. */
  async startAgain(options?: StartOptions): Promise<number | null> {
    const second = this.spawn(options);
    const [code] = await once(second, "exit");
    return code;
  }

  /** One more, with the same notes. */
  async openWindow(): Promise<void> {
    const page = await this.window();
    await page.evaluate((channel) => kessaroShell.send(channel), ONE_WAY_CHANNEL.openNewAppWindow);
  }

  /** Ends the main process and answers once everything else has ended too. */
  async kill(signal: NodeJS.Signals = "SIGKILL"): Promise<void> {
    await this.browser?.close().catch(() => {});
    for (const { id, command } of this.processes()) {
      if (command.includes(this.program)) process.kill(id, signal);
    }
    let running = this.processes();
    // The command of each process on the machine is read only once those known so far have ended.
    const isOver = () => !running.some(({ id }) => commandOf(id)) && (running = this.processes()).length === 0;
    await until(
      isOver,
      () => `Still running: ${running.map(({ command }) => command).join("\n")}`,
      // One that was writing gigabytes goes when the disk has them.
      180_000,
    );
  }

  async restart(options?: StartOptions & { signal?: NodeJS.Signals }): Promise<void> {
    await this.kill(options?.signal);
    await this.open(options);
  }

  async stop(): Promise<void> {
    await this.kill("SIGTERM").finally(() => rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 }));
  }

  /** All processes that belong to it. */
  processes(): { id: number; command: string }[] {
    return readdirSync("/proc")
      .filter((entry) => /^\d+$/.test(entry))
      .map((entry) => ({ id: Number(entry), command: commandOf(Number(entry)) }))
      .filter(({ command }) =>
        [this.folder, this.userDataFolder, this.homeFolder].some((own) => command.includes(own)),
      );
  }

  /** What the main process has written to its log. */
  debugLog(): string {
    return readText(path.join(this.userDataFolder, "logs", "debug.log"));
  }

  /** After a page or the browser has ended and come back: the driver's old pages are of no use then. */
  async connectAnew(): Promise<void> {
    await this.browser?.close().catch(() => {});
    for (const deadline = Date.now() + 30_000; ; await sleep(100)) {
      try {
        return await this.connect(3000);
      } catch (error) {
        if (Date.now() > deadline) throw error;
      }
    }
  }

  private async open(options?: StartOptions): Promise<void> {
    rmSync(this.portNote, { force: true });
    this.output = "";
    const started = this.spawn(options);
    const hasNote = () => {
      if (started.exitCode !== null) throw new Error(`The application has ended (${started.exitCode}): ${this.output}`);
      return existsSync(this.portNote) && readText(this.portNote).includes("\n");
    };
    await until(hasNote, () => `The browser has not started: ${this.output}`);
    await this.connect();
    await this.window();
  }

  /** The browser picks a free port and leaves a note of it in its profile. */
  private get portNote(): string {
    return path.join(this.userDataFolder, "browser", "DevToolsActivePort");
  }

  private async connect(timeout = LONGEST_START_MS): Promise<void> {
    const [port] = readText(this.portNote).split("\n");
    this.browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout });
    this.browser.contexts()[0].on("weberror", (event) => this.pageErrors.push(event.error()));
  }

  private spawn({ args = [], env }: StartOptions = {}): ChildProcess {
    const child = spawn(process.execPath, [this.program, ...args], {
      env: {
        ...process.env,
        KESSARO_USER_DATA: this.userDataFolder,
        KESSARO_HOME: this.homeFolder,
        KESSARO_DEBUG_PORT: "0",
        // Dates and numbers are the same on every computer.
        LC_TIME: "C",
        ...env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream.on("data", (text: Buffer) => {
        this.output += text;
        if (process.env.KESSARO_TEST_LOG) process.stderr.write(text);
      });
    }
    return child;
  }
}

/** Nothing once it has ended. */
function commandOf(id: number): string {
  return readText(`/proc/${id}/cmdline`).replaceAll("\0", " ");
}

async function buildIfNeeded(): Promise<void> {
  const script = path.join(root, "scripts", "prepare.mjs");
  const { build } = await import(script);
  build();
}

/** Links in place of copies: two thousand files for each application keep a disk busy for seconds. */
function linkFiles(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [path.join(from, entry.name), path.join(to, entry.name)];
    if (entry.isDirectory()) linkFiles(source, target);
    else linkOrCopy(source, target);
  }
}

function linkOrCopy(source: string, target: string): void {
  try {
    linkSync(source, target);
  } catch {
    // The folder for passing files may be on another disk, or on one without links.
    copyFileSync(source, target);
  }
}

async function until(isSo: () => boolean, complaint: () => string, longest = LONGEST_START_MS): Promise<void> {
  for (const deadline = Date.now() + longest; !isSo(); ) {
    if (Date.now() > deadline) throw new Error(complaint());
    await sleep(20);
  }
}

function readText(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

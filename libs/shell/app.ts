/*
 * Steers the application's life from the instance lock and the browser's start to an orderly end.
 * A quit asks the open windows to close and goes on to finish once allWindowsClosed is called, or
 * at once when there are none. From there it either exits or relaunches, and both go through stop
 * first. A signal takes the same way, but under a time limit.
 */
import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { claimSchemes, setBadge } from "./desktop_entry.ts";
import { folderPath } from "./folders.ts";
import { InstanceLock } from "./instance_lock.ts";
import type { AppEvents, FolderName, ShellApp, ShellOptions, ShellWindow } from "./shell.ts";

export interface AppParts {
  startBrowser(): Promise<void>;
  /** Ends the browser in order, after it has written what it holds. */
  endBrowser(): Promise<void>;
  openWindows(): ShellWindow[];
}

/** A page that hangs must not keep a process alive that was told to end. */
const LONGEST_SILENCE_MS = 8000;

export class App extends EventEmitter<AppEvents> implements ShellApp {
  readonly version: string;
  readonly packaged: boolean;
  /** By the system, which gives it a few seconds. */
  isToldToEnd = false;
  isQuitting = false;
  private instance: InstanceLock;
  private started: Promise<void> | undefined;
  private startsAgain = false;
  private isEnding = false;
  /** Runs since the application was told to end. */
  private silence: NodeJS.Timeout | undefined;

  constructor(
    private options: ShellOptions,
    private parts: AppParts,
  ) {
    super();
    this.version = options.version;
    this.packaged = options.packaged;
    this.instance = new InstanceLock(options.userDataFolder, ({ args, folder }) => {
      if (!this.isEnding) this.emit("second-start", args, folder);
      return !this.isEnding;
    });
  }

  lock() {
    return this.instance.acquire({ args: process.argv.slice(2), folder: process.cwd() });
  }

  start() {
    // Later calls share the first promise, so the signal handlers are registered once; a failed
    // start stays failed.
    this.started ??= this.begin();
    return this.started;
  }

  async stop() {
    // Set before the first await, so that finish and second starts see it while the browser is
    // still ending.
    this.isEnding = true;
    await this.parts.endBrowser();
    await this.instance.release();
  }

  quit() {
    this.isQuitting = true;
    const windows = this.parts.openWindows();
    for (const window of windows) window.close();
    if (windows.length === 0) this.finish();
  }

  restart() {
    this.startsAgain = true;
    this.quit();
  }

  cancelQuit() {
    this.isQuitting = false;
    this.startsAgain = false;
  }

  giveTime() {
    // Starts the full 8 seconds anew. Before a signal there is no timer, and nothing happens.
    if (!this.isEnding) this.silence?.refresh();
  }

  allWindowsClosed() {
    if (this.isQuitting) this.finish();
    else this.emit("all-closed");
  }

  async exit(code = 0): Promise<never> {
    await this.stop();
    process.exit(code);
  }

  async relaunch(): Promise<never> {
    // The lock has to be released before the new process starts, or that one would find it still
    // held.
    await this.stop();
    const [program, ...args] = this.command();
    spawn(program, args, { detached: true, stdio: "inherit" }).unref();
    process.exit(0);
  }

  path(name: FolderName) {
    return folderPath(name, this.options);
  }

  claimSchemes(schemes: readonly string[]) {
    return claimSchemes(schemes, this.options, this.command());
  }

  setBadge(count: number) {
    setBadge(this.options.name, count);
  }

  private async begin() {
    const quit = () => {
      // A second signal no longer waits for the windows.
      if (this.isToldToEnd) return void this.exit(1);
      this.isToldToEnd = true;
      // Without unref the timer itself would keep the process alive.
      this.silence = setTimeout(() => void this.exit(1), LONGEST_SILENCE_MS).unref();
      this.quit();
    };
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);
    await this.parts.startBrowser();
  }

  private finish() {
    // Both quit and allWindowsClosed can lead here; the check keeps "quit" from being emitted
    // again once stop has begun.
    if (this.isEnding) return;
    this.emit("quit");
    void (this.startsAgain ? this.relaunch() : this.exit(0));
  }

  private command() {
    // Node's own flags come before the script, which is the second entry of argv.
    return this.options.command ?? [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  }
}

/*
 * Implements the shell's interfaces in memory, with one `FakeShell` that ties the parts together.
 * Windows and the app hold a reference to it: closing the last window emits "all-closed" on the
 * app, and quitting closes the windows. Calls from a page look up their handler in the shared
 * `ipc` maps and pass a sender made from the window, while `send` on a window is recorded and then
 * handed to the page's listeners. Events are emitted synchronously, so their effects are visible
 * as soon as the call returns.
 */
import { EventEmitter } from "node:events";
import os from "node:os";
import path from "node:path";
import type {
  AppEvents,
  EditableMenuItem,
  FolderName,
  MenuItem,
  NavigationHistory,
  Rect,
  RequestFailure,
  SchemeRequest,
  Sender,
  ServedScheme,
  Shell,
  ShellApp,
  ShellDialogs,
  ShellIpc,
  ShellMenus,
  ShellSession,
  ShellShortcuts,
  ShellSystem,
  ShellWindow,
  ShellWindows,
  WindowEvents,
  WindowOptions,
} from "./shell.ts";

/**
 * A shell without a browser, for tests of the code that stands on it. What the code did is in plain fields
 * (`window.sent`, `system.opened`); what a person or a page does is a method of the test: `window.page.invoke(…)`,
 * `window.closeByUser()`, `app.emit("second-start", …)`. Answers of dialogs are set beforehand.
 */
export class FakeShell implements Shell {
  readonly app: FakeApp;
  /**
   * Built before the constructor's body sets `app`, so `FakeWindows` may only store the shell here
   * and must not use it yet.
   */
  readonly windows = new FakeWindows(this);
  readonly ipc = new FakeIpc();
  readonly session = new FakeSession();
  readonly dialogs = new FakeDialogs();
  readonly menus = new FakeMenus();
  readonly shortcuts = new FakeShortcuts();
  readonly system = new FakeSystem();

  constructor(options: FakeShellOptions = {}) {
    this.app = new FakeApp(this, options);
  }
}

export interface FakeShellOptions {
  version?: string;
  packaged?: boolean;
  folders?: Partial<Record<FolderName, string>>;
  /** Another instance runs: `lock` answers false. */
  locked?: boolean;
}

class FakeApp extends EventEmitter<AppEvents> implements ShellApp {
  readonly version: string;
  readonly packaged: boolean;
  started = false;
  isQuitting = false;
  /**
   * Stays undefined while the app runs, also after a `quit` that a window held up.
   */
  ended: "quit" | "restart" | "exit" | "relaunch" | undefined;
  badge = 0;

  constructor(
    private shell: FakeShell,
    private options: FakeShellOptions,
  ) {
    super();
    this.version = options.version ?? "1.0.0";
    this.packaged = options.packaged ?? true;
  }

  async lock() {
    return !this.options.locked;
  }
  async start() {
    this.started = true;
  }
  async stop() {
    this.started = false;
  }
  /**
   * `isQuitting` is set before the windows close, so that their "close" listeners can see why. A
   * window opened meanwhile leaves `all()` non-empty and the quit stops there. A listener of
   * "all-closed" may call `quit` again from inside the loop: the inner call then sets `ended` and
   * emits "quit", and the outer one returns without a second event.
   */
  quit() {
    this.isQuitting = true;
    for (const window of this.shell.windows.all()) window.close();
    if (this.shell.windows.all().length > 0 || this.ended) return;
    this.ended = "quit";
    this.emit("quit");
  }
  /**
   * Listeners of "quit" still see `ended` as "quit"; it becomes "restart" only afterwards, and not
   * at all if the quit did not go through.
   */
  restart() {
    this.quit();
    if (this.ended === "quit") this.ended = "restart";
  }
  cancelQuit() {
    this.isQuitting = false;
  }
  giveTime() {}
  /** The promise never settles, as if the process had ended. */
  exit(): Promise<never> {
    // The first ending is kept: an `exit` after a `quit` leaves `ended` at "quit".
    this.ended ??= "exit";
    return new Promise(() => {});
  }
  relaunch(): Promise<never> {
    this.ended ??= "relaunch";
    return new Promise(() => {});
  }
  /**
   * Folders that the test did not name lie under the system's temporary folder. The path is only
   * computed, nothing is created on disk.
   */
  path(name: FolderName) {
    return this.options.folders?.[name] ?? path.join(os.tmpdir(), "fake-shell", name);
  }
  async claimSchemes() {
    return true;
  }
  setBadge(count: number) {
    this.badge = count;
  }
}

class FakeWindows implements ShellWindows {
  areas: Rect[] = [{ x: 0, y: 0, width: 1920, height: 1080 }];
  /** What the hidden page's script answers; a function may fail. */
  hiddenAnswer: (address: string) => any = () => undefined;
  /**
   * Destroyed windows stay in this list, so its length gives ids that are not used twice: after
   * two windows, one of them closed, the next one gets 3.
   */
  private created: FakeWindow[] = [];

  constructor(private shell: FakeShell) {}

  create(options: WindowOptions = {}): FakeWindow {
    const window = new FakeWindow(this.shell, this.created.length + 1, options);
    this.created.push(window);
    // The window that had the focus gets "blur" here. The new window's own first "focus" is
    // emitted before the caller holds it, so the caller cannot listen for that one.
    window.focus();
    return window;
  }
  all() {
    // A new array each time, so callers may close windows while they loop over it.
    return this.created.filter((window) => !window.destroyed);
  }
  focused() {
    // Has to go through `all()`, because `isFocused` throws for a destroyed window.
    return this.all().find((window) => window.isFocused());
  }
  displays() {
    return this.areas;
  }
  /**
   * Being async, it turns an error thrown by `hiddenAnswer` into a rejection.
   */
  async evaluateHidden(address: string) {
    return this.hiddenAnswer(address);
  }
}

/**
 * Keeps the state of one window and emits its events. Methods that begin with `check` throw once
 * the window is destroyed, whereas `closeByUser` and `blur` then do nothing.
 */
export class FakeWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  destroyed = false;
  loaded: string[] = [];
  sent: { channel: string; args: unknown[] }[] = [];
  accelerators: string[] = [];
  /**
   * The history, oldest first. A test can fill it to play a page that has been navigated.
   */
  entries: string[] = [];
  readonly page: FakePage;
  private hasFocus = false;
  private state: "normal" | "minimized" | "maximized";
  private place: Rect;
  private zoom = 1;

  constructor(
    private shell: FakeShell,
    readonly id: number,
    readonly options: WindowOptions,
  ) {
    super();
    this.place = options.bounds ?? { x: 0, y: 0, width: 800, height: 600 };
    this.state = options.maximized ? "maximized" : "normal";
    this.page = new FakePage(shell, this);
  }

  load(address: string) {
    this.check();
    this.loaded.push(address);
    // `loaded` collects every address, but the history starts again with this one, so `canGoBack`
    // is false after a load.
    this.entries = [address];
  }
  reload() {
    this.check();
  }
  address() {
    this.check();
    // Empty until the first `load`.
    return this.loaded.at(-1) ?? "";
  }
  send(channel: string, ...args: unknown[]) {
    this.check();
    this.sent.push({ channel, args });
    // The page's listeners run before `send` returns, and the call is already in `sent` by then.
    this.page.receive(channel, args);
  }
  /**
   * Differs from `closeByUser` only for a destroyed window, where it throws instead of returning
   * quietly.
   */
  close() {
    this.check();
    this.closeByUser();
  }
  resumeLeaving() {
    this.close();
  }
  stay() {}
  /**
   * The order matters to listeners: during "close" the window still works and its bounds can be
   * read, during "closed" methods such as `bounds` throw. "all-closed" follows last, and not if a
   * listener of "closed" has opened another window.
   */
  closeByUser() {
    if (this.destroyed) return;
    this.emit("close");
    this.destroyed = true;
    this.hasFocus = false;
    this.emit("closed");
    if (this.shell.windows.all().length === 0) this.shell.app.emit("all-closed");
  }
  focus() {
    this.check();
    if (this.hasFocus) return;
    // The other window loses the focus first, so no two windows have it at once and "blur" comes
    // before "focus".
    this.shell.windows.focused()?.blur();
    this.hasFocus = true;
    this.emit("focus");
  }
  /** Another program gets the focus. */
  blur() {
    if (!this.hasFocus) return;
    this.hasFocus = false;
    this.emit("blur");
  }
  async printToPdf() {
    return new Uint8Array();
  }
  async runScript() {}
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
    return this.hasFocus;
  }
  isMinimized() {
    this.check();
    return this.state === "minimized";
  }
  isMaximized() {
    this.check();
    return this.state === "maximized";
  }
  bounds() {
    this.check();
    // A copy, so that a caller who changes it does not move the window.
    return { ...this.place };
  }
  setBounds(bounds: Partial<Rect>) {
    this.check();
    // Fields that are not given keep their value: `{ x: 10 }` moves the window and leaves its
    // size.
    this.place = { ...this.place, ...bounds };
    this.emit("bounds");
  }
  zoomFactor() {
    this.check();
    return this.zoom;
  }
  async setZoomFactor(factor: number) {
    this.check();
    this.zoom = factor;
  }
  setAccelerators(accelerators: string[]) {
    this.check();
    this.accelerators = accelerators;
  }
  async history(): Promise<NavigationHistory> {
    this.check();
    const entries = this.entries.map((url, index) => ({ index, url }));
    // The last entry counts as the current one: three entries give `activeIndex` 2 and a way back,
    // none give -1.
    return { canGoBack: entries.length > 1, canGoForward: false, activeIndex: entries.length - 1, entries };
  }
  async clearHistory() {
    this.check();
    // Keeps the current entry only; an empty history stays empty.
    this.entries = this.entries.slice(-1);
  }
  /**
   * Emits "bounds" even if the state was the same before. `place` is not touched, so `bounds`
   * answers the same rectangle when maximized.
   */
  private setState(state: "normal" | "minimized" | "maximized") {
    this.check();
    this.state = state;
    this.emit("bounds");
  }
  private check() {
    if (this.destroyed) throw new Error("Object has been destroyed");
  }
}

/** The page of a fake window, with the calls of `PageBridge`. Its address can be changed to play a foreign page. */
class FakePage {
  isMainFrame = true;
  /**
   * While undefined, the sender carries the window's own address.
   */
  url: string | undefined;
  /**
   * Separate from the window's emitter, so a channel may have the same name as a window event.
   */
  private listeners = new EventEmitter();

  constructor(
    private shell: FakeShell,
    private window: FakeWindow,
  ) {}

  /**
   * A channel without a handler rejects here, while `sendSync` throws at once.
   */
  async invoke(channel: string, ...args: unknown[]): Promise<any> {
    const handler = this.shell.ipc.handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(this.sender(), ...args);
  }
  send(channel: string, ...args: unknown[]) {
    // Loops over a copy, so listeners that are added or removed during the round do not change it.
    // A channel without listeners is silently ignored.
    for (const listener of [...(this.shell.ipc.listeners.get(channel) ?? [])]) listener(this.sender(), ...args);
  }
  sendSync(channel: string, ...args: unknown[]): any {
    const handler = this.shell.ipc.syncHandlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(this.sender(), ...args);
  }
  on(channel: string, listener: (...args: any[]) => void) {
    this.listeners.on(channel, listener);
    return () => void this.listeners.off(channel, listener);
  }
  receive(channel: string, args: unknown[]) {
    this.listeners.emit(channel, ...args);
  }
  /** Answers whether the navigation went ahead. */
  navigate(address: string): boolean {
    let goesAhead = true;
    const prevent = () => {
      goesAhead = false;
    };
    this.window.emit("will-navigate", { address, prevent });
    return goesAhead;
  }
  /**
   * Built anew for each call, so changes to `url` and `isMainFrame` count from the next one.
   * Without a `url` of its own it asks the window, which throws once destroyed.
   */
  private sender(): Sender {
    return { window: this.window, isMainFrame: this.isMainFrame, url: this.url ?? this.window.address() };
  }
}

type Handler = (sender: Sender, ...args: any[]) => any;

class FakeIpc implements ShellIpc {
  handlers = new Map<string, Handler>();
  syncHandlers = new Map<string, Handler>();
  listeners = new Map<string, Set<Handler>>();

  /**
   * One handler per channel, and a later one replaces the earlier. The function returned deletes
   * whatever handler the channel has at that time.
   */
  handle(channel: string, handler: Handler) {
    this.handlers.set(channel, handler);
    return () => void this.handlers.delete(channel);
  }
  handleSync(channel: string, handler: Handler) {
    this.syncHandlers.set(channel, handler);
    return () => void this.syncHandlers.delete(channel);
  }
  /**
   * A channel can have several listeners, but the same function added twice is called once,
   * because they are kept in a set.
   */
  on(channel: string, listener: Handler) {
    const listeners = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, listeners.add(listener));
    return () => void listeners.delete(listener);
  }
}

export class FakeSession implements ShellSession {
  handlers = new Map<string, (request: SchemeRequest) => Promise<Response> | Response>();
  isGranted: (permission: string) => boolean = () => true;
  languages = { available: ["en-US", "de-DE"], selected: ["en-US"] };
  private failureListeners = new Set<(failure: RequestFailure) => void>();

  serve(scheme: ServedScheme, handler: (request: SchemeRequest) => Promise<Response> | Response) {
    this.handlers.set(scheme, handler);
  }
  async fetch(address: string) {
    return this.request({ url: address });
  }
  /** A request as a page makes it. */
  async request(request: Partial<SchemeRequest> & { url: string }): Promise<Response> {
    const handler = this.handlers.get(request.url.split(":")[0]);
    if (!handler) throw new Error(`Nobody serves ${request.url}`);
    // The request is spread last, so its own method and headers win over these defaults.
    return handler({ method: "GET", headers: new Headers(), ...request });
  }
  setPermissionHandler(isGranted: (permission: string) => boolean) {
    this.isGranted = isGranted;
  }
  onRequestError(listener: (failure: RequestFailure) => void) {
    this.failureListeners.add(listener);
    return () => void this.failureListeners.delete(listener);
  }
  failRequest(failure: RequestFailure) {
    for (const listener of this.failureListeners) listener(failure);
  }
  async clearHttpCache() {}
  /**
   * Arrow functions, so that `this` is still the session when they are called through
   * `spellChecker`.
   */
  spellChecker = {
    languages: async () => this.languages,
    // Replaces the selection without checking it against `available`.
    select: async (selected: string[]) => {
      this.languages = { ...this.languages, selected };
    },
  };
}

/**
 * Each call is added to `shown` before the prepared answer is given, so a test can check the
 * options and the owner window in the order of the calls. Unless a test sets other answers, open
 * and save are cancelled and confirm is declined.
 */
class FakeDialogs implements ShellDialogs {
  openAnswer: { canceled: boolean; filePaths: string[] } = { canceled: true, filePaths: [] };
  saveAnswer: { canceled: boolean; filePath?: string } = { canceled: true };
  confirmAnswer = false;
  shown: { kind: "open" | "save" | "confirm"; options: any; window?: ShellWindow }[] = [];

  async open(options: object, window?: ShellWindow) {
    this.shown.push({ kind: "open", options, window });
    return this.openAnswer;
  }
  async save(options: object, window?: ShellWindow) {
    this.shown.push({ kind: "save", options, window });
    return this.saveAnswer;
  }
  async confirm(options: object, window?: ShellWindow) {
    this.shown.push({ kind: "confirm", options, window });
    return this.confirmAnswer;
  }
}

class FakeMenus implements ShellMenus {
  application: MenuItem[] = [];
  dock: MenuItem[] = [];
  editable: EditableMenuItem[] = [];

  setApplication(items: MenuItem[]) {
    this.application = items;
  }
  setDock(items: MenuItem[]) {
    this.dock = items;
  }
  setEditableItems(items: EditableMenuItem[]) {
    this.editable = items;
  }
}

class FakeShortcuts implements ShellShortcuts {
  /**
   * A test presses a shortcut by calling the function kept here. Registering an accelerator again
   * replaces its function.
   */
  registered = new Map<string, () => void>();
  /** Accelerators that the system cannot read. */
  unreadable = new Set<string>();

  async register(accelerator: string, pressed: () => void) {
    if (this.unreadable.has(accelerator)) throw new Error(`No accelerator: ${accelerator}`);
    this.registered.set(accelerator, pressed);
    return true;
  }
  unregister(accelerator: string) {
    this.registered.delete(accelerator);
  }
  unregisterAll() {
    this.registered.clear();
  }
}

class FakeSystem implements ShellSystem {
  /**
   * Addresses and files share this list, in the order they were opened.
   */
  opened: string[] = [];
  revealed: string[] = [];
  theme = "system";
  online = true;

  async openExternal(address: string) {
    this.opened.push(address);
  }
  async openPath(file: string) {
    this.opened.push(file);
    return "";
  }
  reveal(file: string) {
    this.revealed.push(file);
  }
  async askForMediaAccess(): Promise<boolean> {
    throw new Error("This system has no request for media access");
  }
  isOnline() {
    return this.online;
  }
  setTheme(theme: "light" | "dark" | "system") {
    this.theme = theme;
  }
}

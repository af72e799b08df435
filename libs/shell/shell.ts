/**
 * The desktop shell as the main process sees it: windows, messages, dialogs and the rest of the system.
 * `createShell` (`./create_shell.ts`) makes the real one, `FakeShell` (`./fake_shell.ts`) one for tests.
 * Addresses are always `app://…` and `local://…` here; how they are served is the shell's own affair.
 */
export interface Shell {
  readonly app: ShellApp;
  readonly windows: ShellWindows;
  readonly ipc: ShellIpc;
  readonly session: ShellSession;
  readonly dialogs: ShellDialogs;
  readonly menus: ShellMenus;
  readonly shortcuts: ShellShortcuts;
  readonly system: ShellSystem;
}

export interface ShellOptions {
  /** Short name without blanks: names the window class, the desktop entry and the lock. */
  name: string;
  /** The name that people read. */
  title: string;
  version: string;
  packaged: boolean;
  /** Settings, logs, the browser's profile. Two applications with different folders know nothing of each other. */
  userDataFolder: string;
  /** The folder of the application's own files. */
  resourcesFolder: string;
  /** The picture that stands for the application. */
  iconFile: string;
  /** Address of a development server whose pages are treated as the application's own. */
  developmentServer?: string;
  /** Command line that starts the application again. Default: this process's own. */
  command?: string[];
}

/** Emitters with typed events; `on` can be undone with `off`. */
export interface Listens<Events extends Record<string, any[]>> {
  on<K extends keyof Events & string>(event: K, listener: (...args: Events[K]) => void): this;
  once<K extends keyof Events & string>(event: K, listener: (...args: Events[K]) => void): this;
  off<K extends keyof Events & string>(event: K, listener: (...args: Events[K]) => void): this;
}

// ---- The application ------------------------------------------------------------------------------------------------

export interface ShellApp extends Listens<AppEvents> {
  readonly version: string;
  readonly packaged: boolean;
  /** Since `quit` or `restart`, until `cancelQuit`. */
  readonly isQuitting: boolean;
  /**
   * Becomes the one running instance for its user-data folder. Answers false when another one runs; that one then got
   * this process's arguments as `second-start`, and this process should end.
   */
  lock(): Promise<boolean>;
  /** Starts the browser, once; after it windows can be made. Fails when there is none or it does not start. */
  start(): Promise<void>;
  /** Ends the browser and gives the lock back, for good. The process goes on. */
  stop(): Promise<void>;
  /**
   * Every window is closed, then `quit`, then the process ends. A page that prevents its unloading
   * (it still has something to write) interrupts this, until its window is closed.
   */
  quit(): void;
  /** As `quit`, and starts the application again at the end, which gets the lock. */
  restart(): void;
  /** Somebody keeps a window: `quit` and `restart` are over. */
  cancelQuit(): void;
  /** A page still writes. Told to end by the system, the application waits some seconds more for it. */
  giveTime(): void;
  /** Ends at once, without `quit`; the browser still writes what it holds. */
  exit(code?: number): Promise<never>;
  /** As `exit`, and starts the application again. What the pages have not stored is lost. */
  relaunch(): Promise<never>;
  path(name: FolderName): string;
  /** Makes the application the system's handler of these. False when the system doesn't know such a thing. */
  claimSchemes(schemes: readonly string[]): Promise<boolean>;
  /** Shows a count at the application's icon, where the system has such a thing. */
  setBadge(count: number): void;
}

export type AppEvents = {
  /** Another start was attempted; its arguments, without the program. */
  "second-start": [args: string[], folder: string];
  quit: [];
  "all-closed": [];
  /** macOS: the application was opened again, or became the active one. */
  activate: [];
  /** macOS: the system hands over an address of a claimed scheme. Elsewhere it arrives in `second-start`. */
  "open-url": [address: string];
};

export type FolderName =
  | "home"
  | "appData"
  | "userData"
  | "temp"
  | "desktop"
  | "documents"
  | "downloads"
  | "music"
  | "pictures"
  | "videos"
  | "logs"
  | "resources";

// ---- Windows --------------------------------------------------------------------------------------------------------

export interface ShellWindows {
  /** Answers at once; the window appears shortly after. Whatever is asked of it meanwhile happens then. */
  create(options?: WindowOptions): ShellWindow;
  /** Every window that is not destroyed, in order of creation. */
  all(): ShellWindow[];
  focused(): ShellWindow | undefined;
  /** The work areas of the displays, the primary one first. */
  displays(): Rect[];
  /** Loads a page that nobody sees and runs a script in it; the script's value comes back. Used to read old storage. */
  evaluateHidden(address: string, script: string): Promise<any>;
}

export interface WindowOptions {
  /** Without bounds the system places a window of its default size. */
  bounds?: Rect;
  maximized?: boolean;
  /** Names and JSON values that the page finds as globals before its first script, again at every reload. */
  globals?: Record<string, unknown>;
  /** Opens the developer tools with the window. */
  developerTools?: boolean;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** After `closed` every call but `destroyed`, `id`, `on`, `once` and `off` throws "Object has been destroyed". */
export interface ShellWindow extends Listens<WindowEvents> {
  readonly id: number;
  readonly destroyed: boolean;
  load(address: string): void;
  reload(): void;
  /** Address of the page, empty before the first one. */
  address(): string;
  /** Sends a notification to the page. What is sent while a page loads reaches that page. */
  send(channel: string, ...args: unknown[]): void;
  /** Asks the page to close; it may prevent that while it has something to write. */
  close(): void;
  /** For a page that has prevented its unloading and is ready now: closes it, or loads it anew if that was asked for. */
  resumeLeaving(): void;
  /** The page has asked, and the person keeps the window. */
  stay(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  restore(): void;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  bounds(): Rect;
  setBounds(bounds: Partial<Rect>): void;
  zoomFactor(): number;
  setZoomFactor(factor: number): Promise<void>;
  /**
   * Keys that are kept from the page, as accelerators ("CommandOrControl+Shift+T"). They come as `accelerator` events.
   * All others go to the page without a detour: typing must not wait for this process.
   */
  setAccelerators(accelerators: string[]): void;
  /** With the page sizes and backgrounds of its style sheets. */
  printToPdf(): Promise<Uint8Array>;
  /** In its page, whatever that page allows itself. Resolves when the script has ended, and fails as it does. */
  runScript(script: string): Promise<void>;
  /** The browser's own history of this window. */
  history(): Promise<NavigationHistory>;
  clearHistory(): Promise<void>;
}

export type WindowEvents = {
  focus: [];
  blur: [];
  /** Moved, resized, minimised, maximised or restored. */
  bounds: [];
  /** About to be destroyed: its bounds can still be read. */
  close: [];
  closed: [];
  accelerator: [accelerator: string];
  /** The mouse's or the keyboard's back and forward buttons; the browser itself does nothing on them. */
  command: [command: "browser-back" | "browser-forward"];
  /** The page wants to leave for another address. Synchronous: `prevent` works only within the listener. */
  "will-navigate": [navigation: { address: string; prevent(): void }];
  /** The page asked for a new window, which it does not get. */
  "new-window": [request: { address: string }];
  /** Somebody wants to choose the languages of the spell check. */
  "language-settings": [];
  "navigation-started": [navigation: { address: string; isMainFrame: boolean }];
  "navigated-in-page": [navigation: { address: string; isMainFrame: boolean }];
  "document-ready": [];
  "load-finished": [];
  /** Not told for a load that another one or the user interrupted. */
  "load-failed": [failure: { address: string; error: string; isMainFrame: boolean }];
  /** The page's process, or the whole browser, ended by itself. The shell loads the page anew. */
  crashed: [];
};

export interface NavigationHistory {
  canGoBack: boolean;
  canGoForward: boolean;
  activeIndex: number;
  entries: { index: number; url: string }[];
}

// ---- Messages -------------------------------------------------------------------------------------------------------

/**
 * The page's end is `PageBridge` (`#libs/shared/page_bridge.ts`). One handler for each invoked or synchronous channel, any
 * number of listeners for one-way messages. Each call answers a function that undoes it.
 */
export interface ShellIpc {
  /** Without a handler the page's call fails with "No handler registered for '<channel>'". */
  handle(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): () => void;
  on(channel: string, listener: (sender: Sender, ...args: any[]) => void): () => void;
  /** The page waits: the handler answers at once, with a value and not a promise. */
  handleSync(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): () => void;
}

export interface Sender {
  window: ShellWindow;
  isMainFrame: boolean;
  /** Address of the sending page. */
  url: string;
}

// ---- Schemes and the shared web session -----------------------------------------------------------------------------

export interface ShellSession {
  /** Answers every request for the scheme. A handler that fails lets the request fail. */
  serve(scheme: ServedScheme, handler: (request: SchemeRequest) => Promise<Response> | Response): void;
  /** Asks the handler of an `app://…` or `local://…` address from this process. */
  fetch(address: string): Promise<Response>;
  /** Decides for each kind of permission whether the application's pages have it. Without it they have all. */
  setPermissionHandler(isGranted: (permission: string) => boolean): void;
  /** Tells of requests of pages and workers that failed before there was an answer. */
  onRequestError(listener: (failure: RequestFailure) => void): () => void;
  clearHttpCache(): Promise<void>;
  spellChecker: {
    languages(): Promise<{ available: string[]; selected: string[] }>;
    select(languages: string[]): Promise<void>;
  };
}

export type ServedScheme = "app" | "local";

export interface SchemeRequest {
  method: string;
  /** As the page sent it, nothing decoded. */
  url: string;
  headers: Headers;
  /** Origin of the page that asks ("app://js", "https://example.org"); none when nobody's page does. */
  initiator?: string;
}

export interface RequestFailure {
  id: string;
  /** Milliseconds since 1970. */
  time: number;
  url: string;
  method: string;
  /** "xmlhttprequest", "websocket", "image", … */
  kind: string;
  /** "net::ERR_…" */
  error: string;
}

// ---- Dialogs --------------------------------------------------------------------------------------------------------

/** With a window, the dialog belongs to it. Cancelling is a result, not a failure. */
export interface ShellDialogs {
  open(options: OpenDialogOptions, window?: ShellWindow): Promise<{ canceled: boolean; filePaths: string[] }>;
  save(options: SaveDialogOptions, window?: ShellWindow): Promise<{ canceled: boolean; filePath?: string }>;
  confirm(options: ConfirmDialogOptions, window?: ShellWindow): Promise<boolean>;
}

export interface OpenDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  properties?: ("openFile" | "openDirectory" | "multiSelections" | "createDirectory" | "showHiddenFiles")[];
}

export interface SaveDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
}

export interface FileFilter {
  name: string;
  /** Without the dot; "*" for all files. */
  extensions: string[];
}

export interface ConfirmDialogOptions {
  title?: string;
  message: string;
  detail?: string;
  /** Default "OK" and "Cancel". */
  confirmLabel?: string;
  cancelLabel?: string;
}

// ---- Menus and shortcuts --------------------------------------------------------------------------------------------

export interface ShellMenus {
  /**
   * There is no menu bar outside macOS, but its accelerators work in every window, except those with
   * `registerAccelerator: false`.
   */
  setApplication(items: MenuItem[]): void;
  /** macOS only. */
  setDock(items: MenuItem[]): void;
  /** Adds items to the context menu of editable fields. */
  setEditableItems(items: EditableMenuItem[]): void;
}

export interface MenuItem {
  id?: string;
  type?: "normal" | "separator" | "submenu";
  label?: string;
  role?: string;
  accelerator?: string;
  registerAccelerator?: boolean;
  enabled?: boolean;
  submenu?: MenuItem[];
  click?: (window: ShellWindow | undefined) => void;
}

export interface EditableMenuItem {
  id: string;
  label: string;
  click: (window: ShellWindow) => void;
}

/** Shortcuts that work while another program has the focus. */
export interface ShellShortcuts {
  /** Fails for an accelerator that cannot be read; answers false when the system declines it or has no such thing. */
  register(accelerator: string, pressed: () => void): Promise<boolean>;
  unregister(accelerator: string): void;
  unregisterAll(): void;
}

// ---- The system -----------------------------------------------------------------------------------------------------

export interface ShellSystem {
  /** Hands an address to the system's handler of its scheme, complete and unchanged. */
  openExternal(address: string): Promise<void>;
  /** Opens a file with its default program; answers an empty text or what went wrong. */
  openPath(path: string): Promise<string>;
  /** Shows a file in the system's file manager. */
  reveal(path: string): void;
  /** Fails where the system has no such request. The page's own request for the device is a permission. */
  askForMediaAccess(kind: "microphone" | "camera"): Promise<boolean>;
  /** Whether this computer is connected to any network. */
  isOnline(): boolean;
  /** Windows only: the appearance of what the system draws. */
  setTheme(theme: "light" | "dark" | "system"): void;
}

/*
 * Builds the desktop application's main process and connects its parts. `openApplication` settles
 * the home folder and sets up logging before anything else exists, then constructs `Application`
 * and opens it. The constructor creates the parts and registers the handlers for pages and system
 * events; `open` then serves the page's files, starts the shell and creates the first window.
 * Parts reach each other through callbacks that read `this` late, so the constructor has to finish
 * before a window is made. The SQLite server's state flows to the log and to the windows, and a
 * new window is sent the present one.
 */
import path from "node:path";
import { nanoid } from "nanoid";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { withoutTitles } from "#libs/shared/redaction.ts";
import type { Shell, ShellWindow } from "#libs/shell/shell.ts";
import { AssistantBridge } from "./assistant_bridge/assistant_bridge.ts";
import { askMainPage } from "./assistant_bridge/page_questions.ts";
import {
  prepareFileOriginLocalStorageMigration,
  registerFileOriginMigrationOperations,
} from "./file_origin_migration.ts";
import { FileAccessPolicy } from "./files/file_access_policy.ts";
import { registerFileOperations } from "./files/file_operations.ts";
import { registerFsrsTraining } from "./fsrs_training.ts";
import { Links } from "./links.ts";
import { DebugLog } from "./logs/debug_log.ts";
import { reportError, setErrorReportTag } from "./logs/error_reports.ts";
import { registerRequestErrorLogging } from "./logs/request_errors.ts";
import { LostNotes } from "./lost_notes.ts";
import { findNotesHome } from "./notes_home.ts";
import { PageIpc } from "./page_ipc.ts";
import { serveAppFiles } from "./schemes/app_scheme.ts";
import { serveLocalFiles } from "./schemes/local_scheme.ts";
import { SettingsStore } from "./settings_store.ts";
import { storeUpdaterUser } from "./signed_in_user.ts";
import { SqliteProcessManager } from "./sqlite_process/sqlite_process_manager.ts";
import { registerSystemOperations } from "./system_operations.ts";
import { JsBundleUpdater } from "./updater/js_bundle_updater.ts";
import { NativeUpdater } from "./updater/native_updater.ts";
import { PageBuilds } from "./updater/page_builds.ts";
import { registerUpdaterOperations } from "./updater/updater_operations.ts";
import { AppWindowRegistry } from "./windows/app_windows.ts";
import { GlobalShortcuts } from "./windows/global_shortcuts.ts";
import { Menus } from "./windows/menus.ts";
import { NativeHistory } from "./windows/native_history.ts";
import { registerWindowOperations } from "./windows/window_operations.ts";

export interface ApplicationOptions {
  shell: Shell;
  /** Holds the page's build, `page`, and the SQLite server's, `sqlite_server`. */
  programFolder: string;
  /** Under which the knowledge bases lie, or beside the clone of this program that has their place. */
  homeFolder: string;
  /** Address of the page's development server, with "/" at the end. */
  developmentServer?: string;
  /** Address with "/" at the end from which new versions of the application come. */
  releaseFeed?: string;
  /** The one file that holds the whole program, where it is installed so. */
  programFile?: string;
}

/** One after the other, before somebody hears of it. */
const MOST_FAILED_STARTS = 3;

/** The short scheme stands in older links. */
const SCHEMES = ["kessaro", "zq"];
const DEEP_LINK = /^(kessaro|zq):\/\//;

/** For the one running instance, whose browser is on its way. */
export async function openApplication(options: ApplicationOptions): Promise<void> {
  const { app } = options.shell;
  // Done before any part is built, because the file policy, the SQLite server and the search for
  // lost notes must all work with the same folder.
  const homeFolder = await findNotesHome(options.homeFolder, launchFacts.databasesFolder);
  const log = new DebugLog(app.path("logs"));
  // Comes before the first message, so that the line with the versions is in the log too.
  log.captureConsole();
  console.log(`Kessaro ${app.version} on Node ${process.versions.node}`);
  // The terminal may go before the application does.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  // One failed request must not take all windows with it.
  for (const event of ["uncaughtException", "unhandledRejection"] as const) {
    process.on(event, (error: unknown) => {
      console.error(event, error);
      reportError(error);
    });
  }
  // `homeFolder` stands after the spread and so replaces the one in the options.
  await new Application({ ...options, homeFolder }, log).open();
}

/** The main process: what it holds, and how its parts know of each other. */
class Application {
  private readonly shell: Shell;
  private readonly settings: SettingsStore;
  private readonly windows: AppWindowRegistry;
  private readonly menus: Menus;
  private readonly shortcuts: GlobalShortcuts;
  private readonly links: Links;
  private readonly lostNotes: LostNotes;
  private readonly policy: FileAccessPolicy;
  private readonly builds: PageBuilds;
  private readonly native: NativeUpdater;
  private readonly updater: JsBundleUpdater;
  private readonly assistantBridge: AssistantBridge;
  private readonly sqlite: SqliteProcessManager;
  private readonly pageAddress: string;
  /**
   * One for each run. Error reports, the SQLite server and the pages all get it, so what they
   * record can be matched. Field initializers run before the constructor's body, which uses it at
   * once.
   */
  private readonly desktopSessionId = nanoid();
  /**
   * Becomes true once the first window has been created. Until then neither a second start nor an
   * activation may create one, or there would be two.
   */
  private isOpen = false;

  /**
   * The order of assignments matters. A part handed over directly, such as `settings` or
   * `windows`, must exist by then; one used only inside a callback, such as `menus` or `updater`,
   * may follow later, because no window is created before `open`.
   */
  constructor(
    private readonly options: ApplicationOptions,
    private readonly log: DebugLog,
  ) {
    const { shell, programFolder, homeFolder, developmentServer } = options;
    this.shell = shell;
    setErrorReportTag("sessionId", this.desktopSessionId);
    setErrorReportTag("version", shell.app.version);

    // The slash at the end of the development address counts: relative to `/dev/` the result is
    // `/dev/index.html`, relative to `/dev` it would be `/index.html`.
    this.pageAddress = developmentServer ? new URL("index.html", developmentServer).href : "app://js/index.html";
    this.settings = new SettingsStore(path.join(shell.app.path("userData"), "settings.json"));
    this.links = new Links(shell);
    this.policy = new FileAccessPolicy(homeFolder, this.settings);
    const nativeHistory = new NativeHistory(this.settings);
    this.windows = new AppWindowRegistry({
      shell,
      settings: this.settings,
      nativeHistory,
      pageAddress: this.pageAddress,
      // A function and not an object, since `lostNotes` is assigned further down and the settings
      // may change before a window asks for these values.
      globals: () => ({
        kessaroLaunch: {
          ...launchFacts,
          desktopSessionId: this.desktopSessionId,
          region: systemRegion(),
          animalPicturesBaseUrl: process.env.KESSARO_ANIMALS?.replace(/\/+$/, ""),
          helpPagesBaseUrl: process.env.KESSARO_HELP?.replace(/\/+$/, ""),
          hasOldLocalStorage: this.settings.get("fileOriginLocalStorageMigrationData") !== undefined,
          areNotesLost: this.lostNotes.areLost(),
        },
      }),
      developerTools: Boolean(developmentServer) && !launchFacts.isAutomatedRun,
      // The window being prepared is already among `windows.all()`. A length of 1 therefore means
      // that it is alone and may take a newer build; with 2 or more the present build stays.
      prepare: (window) => {
        this.menus.openWindowsByKey(window);
        // Only one heavy worker writes, and each build has its own: a window of another build would wait for it, empty.
        if (shell.windows.all().length === 1) this.updater.setBuildFolderPath();
      },
      greet: (window) => this.greet(window),
      isOwnPage: (address) => this.isOwnPage(address),
      openOutside: (address, window) => this.openOutside(address, window),
    });
    this.menus = new Menus(shell, this.windows);
    this.shortcuts = new GlobalShortcuts(shell, this.settings, this.windows);
    this.builds = new PageBuilds({
      packagedFolder: path.join(programFolder, "page"),
      packagedVersion: shell.app.version,
      downloadsFolder: path.join(
        shell.app.path("userData"),
        launchFacts.isStaging ? "build_overrides_staging" : "build_overrides",
      ),
    });
    this.native = new NativeUpdater({
      feedUrl: options.releaseFeed ?? "",
      currentVersion: shell.app.version,
      programFile: options.programFile,
    });
    // The updater takes the windows and the native updater directly, so it can only be made after
    // both.
    const { settings, windows, builds, native } = this;
    this.updater = new JsBundleUpdater({ shell, settings, windows, builds, native });
    // Needs `windows`, to which the state is broadcast, and has to come before `addHandlersToIPC`,
    // which takes `sqlite` out of `this`.
    this.sqlite = this.startSqliteServer();
    const ipc = new PageIpc(shell.ipc, this.pageAddress);
    this.lostNotes = new LostNotes(path.join(homeFolder, launchFacts.databasesFolder), settings, ipc);
    this.assistantBridge = new AssistantBridge({
      ipc,
      settings,
      askPage: (request, allowWrites) => askMainPage(ipc, windows, request, allowWrites),
    });
    // Last but for the system's events, since the handlers are given nearly all the parts built
    // above, by value.
    this.addHandlersToIPC(ipc, nativeHistory);
    this.listenToSystem();
  }

  /**
   * Opens the first window. Both schemes are served before it exists, because its page is loaded
   * through `app` unless there is a development server.
   */
  async open(): Promise<void> {
    const { shell, windows } = this;
    const { developmentServer } = this.options;
    shell.session.serve(
      "app",
      serveAppFiles({
        // Asked through functions, because the updater can change the build in use while the
        // application runs.
        folders: () => this.builds.folders(),
        isUsingDownloadedBundle: () => this.builds.isUsingDownloadedBundle(),
        giveUpDownloadedBundle: () => this.updater.giveUpDownloadedBundle(),
      }),
    );
    shell.session.serve("local", serveLocalFiles(this.policy, this.pageAddress));
    registerRequestErrorLogging(shell.session, backendBaseUrl ? [backendBaseUrl] : []);
    await shell.app.start();
    this.menus.install();
    // Awaited before the first window, whose `hasOldLocalStorage` is read from the settings that
    // this step may fill.
    if (!developmentServer) await prepareFileOriginLocalStorageMigration(shell, this.settings);
    windows.createWindow();
    this.isOpen = true;
    // Neither this nor the shortcuts hold up the start. When the port is taken, the bridge keeps
    // the message for its settings page and does not throw.
    void this.assistantBridge.startKessaroMcpServer();
    void this.shortcuts.registerGlobalShortcuts();
    // Tests leave the system's settings alone.
    if (!developmentServer && !launchFacts.isAutomatedRun) {
      // A rejection is turned into its message, so the log shows either the result or the reason,
      // and the start goes on in both cases.
      const succeeded = await shell.app.claimSchemes(SCHEMES).catch((error: Error) => error.message);
      console.log("succeededSetProtocol", succeeded);
    }
  }

  /**
   * Creates the manager of the server process and listens to its state, for the log, the windows
   * and the count of failed starts.
   */
  private startSqliteServer(): SqliteProcessManager {
    const sqlite = new SqliteProcessManager({
      program: path.join(this.options.programFolder, "sqlite_server", "main.js"),
      homeFolder: this.options.homeFolder,
      desktopSessionId: this.desktopSessionId,
      appVersion: this.shell.app.version,
      allowDiagnosticErrorToasts: launchFacts.isStaging || Boolean(this.options.developmentServer),
      // An error goes to the log and, as a toast, to the application's windows.
      onError: (message) => {
        console.error("[SQLite Error]:", message);
        this.windows.broadcastToAppWindows("ipcListenOnErrorToast", message);
      },
      reportError,
    });
    // Counts failures since the last successful start. The comparison below is for equality, so
    // the third failure asks the user, a fourth or fifth does not ask again, and only after a
    // `started` can three more failures bring the dialog back.
    let failedStarts = 0;
    sqlite.state.subscribe((state) => {
      if (state.type === "started") failedStarts = 0;
      if (state.type === "pause" && state.after === "error" && ++failedStarts === MOST_FAILED_STARTS)
        void this.tellOfFailingServer(state.details);
      // The token may appear in no log.
      const { authToken: _secret, ...told } = { authToken: "", ...state };
      // `told` is the state without its token: a failed start is logged as a `pause` with `after`
      // and `details`. States that have no token pass through unchanged.
      console.log(`SQLite state changed: ${JSON.stringify(told)} for managerId=${sqlite.managerId}`);
      // Reaches the windows that exist now. Later ones get the state from `greet` or ask for it
      // themselves.
      this.windows.broadcastToAppWindows("ipcListenOnSqliteServerState", sqlite.stateRecord());
    });
    return sqlite;
  }

  /** The windows wait for it, and a new one shows nothing at all. It is started again and again meanwhile. */
  private async tellOfFailingServer(reason = ""): Promise<void> {
    // The server is made in the constructor, so it can fail for the third time before `open` has
    // started the shell. The dialog waits for that.
    await this.shell.app.start();
    const isGivenUp = await this.shell.dialogs.confirm({
      title: "Kessaro",
      message: "Kessaro cannot open your notes",
      detail: `The program that reads and writes them does not start. Installing Kessaro anew may help. Your notes are as you left them.\n\n${reason}`,
      confirmLabel: "Close Kessaro",
      cancelLabel: "Keep trying",
    });
    // With "Keep trying" nothing is changed here, and the count goes on from where it stood.
    if (isGivenUp) this.shell.app.quit();
  }

  /**
   * Gives the pages their operations, all over the one `ipc`. It reads the parts from `this` when
   * called, so a part assigned after the call would arrive as undefined.
   */
  private addHandlersToIPC(ipc: PageIpc, nativeHistory: NativeHistory): void {
    const { shell, settings, windows, menus, shortcuts, links, policy, sqlite } = this;
    const { homeFolder } = this.options;
    registerFileOperations({ ipc, shell, policy });
    registerWindowOperations({
      ipc,
      shell,
      settings,
      windows,
      menus,
      shortcuts,
      nativeHistory,
    });
    registerSystemOperations({
      ipc,
      shell,
      links,
      windows,
      homeFolder,
      debugLogFile: this.log.file,
    });
    registerUpdaterOperations({ ipc, shell, settings, windows, updater: this.updater, native: this.native });
    registerFileOriginMigrationOperations(ipc, settings);
    registerFsrsTraining(ipc);
    // Answers the asking window alone, by the same notification that a change of state sends to
    // them all.
    ipc.on("requestSqliteServerState", ({ window }) => this.sendSqliteServerState(window));
    // Tags the error reports of this process and of the server with the user, then stores the user
    // for the updater. `reportUpdaterUser` below does only the last of these.
    ipc.on("reportSignedInUser", (_sender, userId, userCreatedAt) => {
      console.log("The signed-in user goes to the SQLite server");
      setErrorReportTag("userId", userId);
      sqlite.setErrorReportTags({ userId });
      storeUpdaterUser(settings, userId, userCreatedAt);
    });
    ipc.on("reportUpdaterUser", (_sender, userId, userCreatedAt) => storeUpdaterUser(settings, userId, userCreatedAt));
  }

  private listenToSystem(): void {
    const { app } = this.shell;
    const isMac = process.platform === "darwin";
    app.on("second-start", (args) => this.startedAgain(args));
    app.on("open-url", (address) => this.openDeepLink(address));
    app.on("activate", () => {
      console.log("re activated");
      // An activation during the start is passed over, since the first window is on its way.
      if (this.isOpen) this.windows.createWindowIfMissing();
    });
    // On macOS an application stays without windows, and `activate` brings one back. Elsewhere
    // closing the last window ends it.
    app.on("all-closed", () => !isMac && app.quit());
    app.on("quit", () => this.sqlite.handleExit());
  }

  /** Whoever starts it again wants to see it. A start while the first window is still coming is answered by that window. */
  private startedAgain(args: string[]): void {
    // The first link among the arguments counts. In the log, links lose the titles of notes and
    // other words lose what follows a `?` or `#`.
    const link = args.find((word) => DEEP_LINK.test(word));
    console.log(
      "Second instance",
      args.map((word) => (DEEP_LINK.test(word) ? withoutTitles(word) : withoutQuery(word))),
    );
    if (!this.isOpen) return;
    // The window has to be there before the link is passed on, because a link without a window
    // reaches nobody.
    this.windows.createWindowIfMissing();
    this.windows.bringToFront();
    if (link) this.openDeepLink(link);
  }

  /** A link that finds no window is lost. */
  private openDeepLink(address: string): void {
    // The page gets `w/kb1/t1/my-lawyer-Ab3dE9` whole, while the log has `w/kb1/t1/Ab3dE9`.
    const link = address.replace(DEEP_LINK, "");
    console.log("Open URL", withoutTitles(link));
    this.windows.notifyMain("ipcListenOnDeepLink", link);
  }

  /**
   * Sends one window what it cannot have heard before it existed: the session's id, whether the
   * page's updater is on, and the server's state.
   */
  private greet(window: ShellWindow): void {
    this.windows.notify(window, "ipcListenOnSessionId", this.desktopSessionId);
    this.windows.notify(window, "ipcListenOnJsUpdaterEnabled", this.updater.shouldEnableJSUpdater());
    this.sendSqliteServerState(window);
  }

  private sendSqliteServerState(window: ShellWindow): void {
    this.windows.notify(window, "ipcListenOnSqliteServerState", this.sqlite.stateRecord());
  }

  private isOwnPage(address: string): boolean {
    const { developmentServer } = this.options;
    // Because the development address ends with "/", a prefix is enough: port 517 does not match
    // 5173. Without the check for undefined, `startsWith` would look for the word "undefined".
    return address.startsWith("app://") || (developmentServer !== undefined && address.startsWith(developmentServer));
  }

  /**
   * The pattern is wider than `DEEP_LINK`: it ignores case and asks for no slashes, so `KESSARO:x`
   * is held back as well. A failure to open is only logged, without the query.
   */
  private openOutside(address: string, window: ShellWindow): void {
    // A page cannot play the system's part and hand the application one of its own links.
    if (this.isOwnPage(address) || /^(kessaro|zq):/i.test(address)) return;
    this.links.openPersonalLink(address, window).catch((error) => {
      console.warn("Failed to open external URL ", withoutQuery(address), error);
    });
  }
}

/** From the system's setting for dates, such as "de_DE.UTF-8". */
function systemRegion(): string | undefined {
  // `||` passes over empty variables as well as missing ones. With only `LC_TIME` set to
  // `de_DE.UTF-8` the result is `DE`; `C.UTF-8` has no region and gives undefined.
  const { LC_ALL, LC_TIME, LANG } = process.env;
  return (LC_ALL || LC_TIME || LANG)?.match(/^[a-z]+_([A-Z]{2})/)?.[1];
}

/** What follows may be a sign-in session or a signature. */
function withoutQuery(address: string): string {
  // Cuts at whichever sign comes first: both `a?b#c` and `a#b?c` give `a`. Without either, the
  // whole address is returned.
  return address.split(/[?#]/, 1)[0];
}

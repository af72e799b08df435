import type { SqliteServerStateRecord } from "./sqlite_wire.ts";

/**
 * The channels between the pages and the main process. Both sides import these tables. A page may be newer than the main
 * process that serves it, so a channel never changes its meaning.
 */

/** What pages ask of the main process: the arguments of each request, and what is answered. */
export interface HostRequests {
  /** Nothing when the page has no title. */
  URL_TO_TITLE(address: string): string | undefined;
  OPEN_FILE(address: string): void;
  OPEN_EXTERNAL(address: string): void;
  DOWNLOAD_FILE(address: string): void;
  READ_FILE(path: string): Uint8Array;
  FETCH_HTTP_FILE(address: string): RemoteFile;
  RENAME_FILE(from: string, to: string): void;
  EXISTS(path: string): boolean;
  STAT(path: string): FileStatus;
  COPY_FILE(from: string, to: string): void;
  MKDIR(folder: string, options?: { recursive?: boolean }): string | undefined;
  READ_DIR(folder: string): string[];
  /** The id of the knowledge base whose database lies in the folder. Nothing when it holds no notes. */
  OWNER_OF_NOTES(folder: string): string | undefined;
  PATH_JOIN(...parts: string[]): string;
  RESTART_APP(): void;
  QUIT_APP(): void;
  /** Answers what went wrong, or an empty text. */
  OPEN_PATH(path: string): string;
  SHOW_OPEN_DIALOG(options: {
    title?: string;
    properties?: ("openFile" | "openDirectory" | "multiSelections")[];
  }): OpenDialogResult;
  /** The file that the user picks may be written, and so may the one beside it whose name ends in `UNFINISHED_SUFFIX`. */
  SHOW_SAVE_DIALOG(options: SaveDialogRequest): SaveDialogResult;
  WRITE_FILE(path: string, data: string | Uint8Array): void;
  /**
   * Writes a part of a file, which begins at most where the file ends, and answers how long the file is then. The same part
   * may be written again.
   */
  WRITE_FILE_PART(path: string, offset: number, data: Uint8Array): number;
  /** Packs a zip archive. The file that has the name stays whole until the new one is complete. */
  WRITE_ARCHIVE(path: string, members: ArchiveMember[]): void;
  /** For good. A file that is not there counts as removed. */
  REMOVE_FILE(path: string): void;
  SHOW_FILE_IN_FOLDER(path: string): void;
  /** The path is percent-encoded. */
  GET_DATA_URL_FOR_FILE(path: string): string;
  ASK_FOR_MEDIA_ACCESS(kind: "microphone" | "camera"): boolean;
  OPEN_CURRENT_DIRECTORY_DAILY_BACKUPS_FOLDER(databaseName: string): void;
  GET_DESKTOP_DEBUG_LOGS(): string;
  CLEAR_HTTP_CACHE(): void;
  GET_SPELL_CHECKER_LANGUAGES(): SpellCheckerLanguages;
  SET_SPELL_CHECKER_LANGUAGES(codes: string[]): void;
  /** Takes what `packHistories` makes. No answers at all: whether it could train is all that is asked. */
  TRAIN_FSRS(histories: Uint8Array): number[];
  GET_KESSARO_MCP_SETTINGS(): KessaroMcpSettings;
  SET_KESSARO_MCP_ENABLED(isEnabled: boolean): KessaroMcpSettings;
  SET_KESSARO_MCP_ACCESS_MODE(mode: KessaroMcpAccessMode): KessaroMcpSettings;
  /** The window as a PDF: what its style sheets show in print, on pages of the sizes that they ask for. */
  PRINT_TO_PDF(): Uint8Array;
  /**
   * Runs a mend that support has written for this user, in the window whose user has asked for it. The page may not run texts
   * itself.
   */
  RUN_SUPPORT_SCRIPT(script: string): void;
  CLOSE(): void;
  MAXIMIZE(): void;
  MINIMIZE(): void;
}

/** The same for requests that block the page until they are answered. */
export interface SyncHostRequests {
  GET_APP_VERSION_SYNC(): string;
  GET_PATH_SYNC(folder: "home" | "documents" | "downloads"): string;
}

type RequestKey = keyof HostRequests | keyof SyncHostRequests;

export const IPC_CHANNEL = {
  URL_TO_TITLE: "ipc_url_to_title",
  OPEN_FILE: "ipc_open_file",
  OPEN_EXTERNAL: "ipc_open_external",
  DOWNLOAD_FILE: "ipc_download_file",
  READ_FILE: "ipc_read_file",
  FETCH_HTTP_FILE: "ipc_fetch_http_file",
  RENAME_FILE: "ipc_rename_file",
  EXISTS: "ipc_exists",
  STAT: "ipc_stat",
  COPY_FILE: "ipc_copy_file",
  MKDIR: "ipc_mkdir",
  READ_DIR: "ipc_read_dir",
  OWNER_OF_NOTES: "ipc_owner_of_notes",
  PATH_JOIN: "ipc_path_join",
  RESTART_APP: "ipc_restart_app",
  QUIT_APP: "ipc_quit_app",
  OPEN_PATH: "ipc_open_path",
  SHOW_OPEN_DIALOG: "ipc_show_open_dialog",
  SHOW_SAVE_DIALOG: "ipc_show_save_dialog",
  WRITE_FILE: "ipc_write_file",
  WRITE_FILE_PART: "ipc_write_file_part",
  WRITE_ARCHIVE: "ipc_write_archive",
  REMOVE_FILE: "ipc_remove_file",
  SHOW_FILE_IN_FOLDER: "ipc_show_file_in_folder",
  GET_DATA_URL_FOR_FILE: "ipc_get_data_url_for_file",
  ASK_FOR_MEDIA_ACCESS: "ipc_ask_for_media_access",
  OPEN_CURRENT_DIRECTORY_DAILY_BACKUPS_FOLDER: "ipc_open_current_directory_daily_backups_folder",
  GET_DESKTOP_DEBUG_LOGS: "ipc_get_desktop_debug_logs",
  CLEAR_HTTP_CACHE: "ipc_clear_http_cache",
  GET_SPELL_CHECKER_LANGUAGES: "ipc_get_spell_checker_languages",
  SET_SPELL_CHECKER_LANGUAGES: "ipc_set_spell_checker_languages",
  TRAIN_FSRS: "ipc_train_fsrs",
  GET_KESSARO_MCP_SETTINGS: "ipc_get_kessaro_mcp_settings",
  SET_KESSARO_MCP_ENABLED: "ipc_set_kessaro_mcp_enabled",
  SET_KESSARO_MCP_ACCESS_MODE: "ipc_set_kessaro_mcp_access_mode",
  PRINT_TO_PDF: "ipc_print_to_pdf",
  RUN_SUPPORT_SCRIPT: "ipc_run_support_script",
  CLOSE: "ipc_close",
  MAXIMIZE: "ipc_maximize",
  MINIMIZE: "ipc_minimize",
  GET_APP_VERSION_SYNC: "ipc_get_app_version_sync",
  GET_PATH_SYNC: "ipc_get_path_sync",
} as const satisfies Record<RequestKey, string>;

/** Stands at the end of a file's name until all of it is written, where its parts come one by one. */
export const UNFINISHED_SUFFIX = ".unfinished";

/** Read by the page's first script, by `sendSync`. */
export const READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL = "read_file_origin_migration_data";

const DESKTOP_MENU_ACTION_CHANNEL = "desktop_menu_action";
const DESKTOP_MENU_APPEARANCE_CHANNEL = "desktop_menu_appearance";
const DESKTOP_MENU_FLASHCARDS_DUE_COUNT_CHANNEL = "desktop_menu_flashcards_due_count";

export type DesktopMenuAppearance = "light" | "dark" | "system";

/** What a menu item or a global shortcut asks the page of the main window to do. */
export const DesktopMenuAction = {
  OPEN_QUICK_ADD: "open_quick_add",
  NEW_TAB: "new_tab",
  CHOOSE_SPELLING: "choose_spelling",
} as const;
export type DesktopMenuAction = (typeof DesktopMenuAction)[keyof typeof DesktopMenuAction];

/** An item of the application menu as a page draws it. Without an `id` it only informs. */
export interface ApplicationMenuItem {
  id?: string;
  label: string;
  accelerator?: string;
}

/** Begins the lines with which pages and the main process tell of navigations, while somebody looks for a fault there. */
export const NAVIGATION_HISTORY_TAG = "[navigation-history]";

/** Messages of the page that get no answer, with their arguments. */
export interface OneWayOperations {
  requestSqliteServerState: [];
  applyDesktopAppChannel: [
    deprecatedBetaFlag: string | undefined,
    channel: string | undefined,
    force: boolean,
    userId: string | undefined,
    userCreatedAt: number | undefined,
  ];
  closeAppWindow: [];
  /** The window was about to close or to load anew, and the person wants to keep it. */
  reportStaying: [];
  /** Lines that are on screen are still being written: an application that was told to end waits for them. */
  reportWriting: [];
  /** Answered by a focus or a blur notification. */
  requestWindowFocusState: [];
  openNewAppWindow: [];
  reportSignedInUser: [userId: string | undefined, userCreatedAt?: number];
  reportUpdaterUser: [userId: string | undefined, userCreatedAt?: number];
  setDueCardsBadgeCount: [count: number];
  changeGlobalShortcut: [shortcutId: string, accelerator: string | false];
  moveWindowButtons: [position: { x: number; y: number }];
  requestQuitAndInstall: [];
  requestUpdateCheck: [];
  setNavigationHistoryDebugging: [isOn: boolean];
  requestNativeNavigationHistoryClear: [reason: string];
  setDesktopMenuAppearance: [appearance: DesktopMenuAppearance];
  setDesktopMenuDueCount: [count: number];
  requestMacArchitectureCheck: [];
  revealItemInFolder: [path: string];
  requestDebugLogCopy: [];
  setJsUpdaterEnabled: [isEnabled: boolean];
  confirmFileOriginMigration: [];
  reportOpenKnowledgeBase: [];
  /** Answered by `ipcListenOnApplicationMenu`. */
  requestApplicationMenu: [];
  runApplicationMenuItem: [id: string];
}

export const ONE_WAY_CHANNEL: { readonly [Operation in keyof OneWayOperations]: string } = {
  requestSqliteServerState: "ipc_request_sqlite_server_state",
  applyDesktopAppChannel: "apply_desktop_app_channel",
  closeAppWindow: "close_app_window",
  reportStaying: "report_staying",
  reportWriting: "report_writing",
  requestWindowFocusState: "request_window_focus_state",
  openNewAppWindow: "open_new_app_window",
  reportSignedInUser: "report_signed_in_user",
  reportUpdaterUser: "report_updater_user",
  setDueCardsBadgeCount: "set_due_cards_badge_count",
  changeGlobalShortcut: "change_global_shortcut",
  moveWindowButtons: "move_window_buttons",
  requestQuitAndInstall: "request_quit_and_install",
  requestUpdateCheck: "request_update_check",
  setNavigationHistoryDebugging: "set_navigation_history_debugging",
  requestNativeNavigationHistoryClear: "request_native_navigation_history_clear",
  setDesktopMenuAppearance: DESKTOP_MENU_APPEARANCE_CHANNEL,
  setDesktopMenuDueCount: DESKTOP_MENU_FLASHCARDS_DUE_COUNT_CHANNEL,
  requestMacArchitectureCheck: "request_mac_architecture_check",
  revealItemInFolder: "reveal_item_in_folder",
  requestDebugLogCopy: "request_debug_log_copy",
  setJsUpdaterEnabled: "set_js_updater_enabled",
  confirmFileOriginMigration: "confirm_file_origin_migration",
  reportOpenKnowledgeBase: "report_open_knowledge_base",
  requestApplicationMenu: "request_application_menu",
  runApplicationMenuItem: "run_application_menu_item",
};

/** What the main process tells pages, with the arguments. */
export interface Notifications {
  ipcListenOnErrorToast: [message: string];
  /** Without its "kessaro://". */
  ipcListenOnDeepLink: [link: string];
  ipcListenOnWindowFocus: [];
  ipcListenOnWindowBlur: [];
  ipcListenOnNavigateBack: [];
  ipcListenOnNavigateForward: [];
  ipcListenOnSessionId: [desktopSessionId: string];
  ipcListenOnJsUpdaterEnabled: [isEnabled: boolean];
  ipcListenOnSqliteServerState: [state: SqliteServerStateRecord];
  ipcListenOnPasteWithoutFormatting: [];
  ipcListenOnPasteAllInOneBullet: [];
  ipcListenOnDesktopMenuAction: [action: DesktopMenuAction];
  ipcListenOnApplicationMenu: [groups: ApplicationMenuItem[][]];
  ipcListenOnUpdateAvailable: [];
  ipcListenOnUpdateNotAvailable: [];
  ipcListenOnUpdateError: [];
  ipcListenOnMacArchitecture: [shouldWarn: boolean];
  ipcListenOnReloadApp: [];
  ipcListenOnDebugLogsCopied: [destination: string];
  ipcListenOnDebugLogsCopyFailed: [message: string];
  ipcListenOnMcpRequest: [request: { allowWrites: boolean; request: unknown; responseChannel: string }];
}

export const NOTIFICATION_CHANNEL: { readonly [Name in keyof Notifications]: string } = {
  ipcListenOnErrorToast: "error_toast",
  ipcListenOnDeepLink: "deep_link",
  ipcListenOnWindowFocus: "window_focus",
  ipcListenOnWindowBlur: "window_blur",
  ipcListenOnNavigateBack: "navigate_back",
  ipcListenOnNavigateForward: "navigate_forward",
  ipcListenOnSessionId: "session_id",
  ipcListenOnJsUpdaterEnabled: "js_updater_enabled",
  ipcListenOnSqliteServerState: "sqlite_server_state",
  ipcListenOnPasteWithoutFormatting: "paste_without_formatting",
  ipcListenOnPasteAllInOneBullet: "paste_all_in_one_bullet",
  ipcListenOnDesktopMenuAction: DESKTOP_MENU_ACTION_CHANNEL,
  ipcListenOnApplicationMenu: "application_menu",
  ipcListenOnUpdateAvailable: "update_available",
  ipcListenOnUpdateNotAvailable: "update_not_available",
  ipcListenOnUpdateError: "update_error",
  ipcListenOnMacArchitecture: "mac_architecture",
  ipcListenOnReloadApp: "reload_app",
  ipcListenOnDebugLogsCopied: "debug_logs_copied",
  ipcListenOnDebugLogsCopyFailed: "debug_logs_copy_failed",
  ipcListenOnMcpRequest: "ipc_kessaro_mcp_request",
};

export type KessaroMcpAccessMode = "read-only" | "read-write";

/** The state of the assistant bridge. */
export interface KessaroMcpSettings {
  accessMode: KessaroMcpAccessMode;
  accessToken: string;
  enabled: boolean;
  error?: string;
  hasBeenEnabled: boolean;
  running: boolean;
  url: string;
}

export interface RemoteFile {
  data: Uint8Array;
  /** Empty when the server names none. */
  contentType: string;
}

/** `size` in bytes, `changedAt` in milliseconds since the epoch; only of what exists. */
export type FileStatus = { exists: false } | { exists: true; size: number; changedAt: number };

/** A member of an archive: a text, or the file at a path that the page may read. */
export type ArchiveMember = { name: string; changedAt?: number } & ({ text: string } | { path: string });

export interface SaveDialogRequest {
  title?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
}

export interface OpenDialogResult {
  canceled: boolean;
  filePaths: string[];
  bookmarks?: string[];
}

export interface SaveDialogResult {
  canceled: boolean;
  filePath?: string;
  bookmark?: string;
}

export interface SpellCheckerLanguages {
  availableLanguages: string[];
  selectedLanguages: string[];
}

/** The largest remote file that the main process fetches for a page. */
export const MAX_REMOTE_FILE_BYTES = 300_000_000;

/*
 * Gives the page one typed function for each request to the main process. Most pass their
 * arguments to `askHost`, which looks up the channel by the request's key and answers with a
 * promise; two go through `askHostSync` and return the value directly. Both need the page's bridge
 * and fail without it, whereas `sendToHost` and `listenToHost` quietly do nothing then. The types
 * from `ipc_channels.ts` tie each key to its arguments and its answer, so a new request needs its
 * entry there first.
 */
import {
  type ArchiveMember,
  type FileStatus,
  type HostRequests,
  IPC_CHANNEL,
  type KessaroMcpAccessMode,
  NOTIFICATION_CHANNEL,
  type Notifications,
  ONE_WAY_CHANNEL,
  type OneWayOperations,
  type SaveDialogRequest,
  type SyncHostRequests,
} from "#libs/shared/ipc_channels.ts";
import { type PageBridge, pageBridge } from "#libs/shared/page_bridge.ts";

/*
 * What a window can ask of the main process. Workers cannot: they ask a window. Paths are checked there, and a refusal
 * fails the call with its message.
 */

export const ipcReadFile = (path: string) => askHost("READ_FILE", path);
export const ipcFetchHttpFile = (address: string) => askHost("FETCH_HTTP_FILE", address);
export const ipcRenameFile = (from: string, to: string) => askHost("RENAME_FILE", from, to);
/**
 * `ipcStat` falls back on this one when the main process has no handler for `STAT`.
 */
export const ipcExists = (path: string) => askHost("EXISTS", path);
export const ipcCopyFile = (from: string, to: string) => askHost("COPY_FILE", from, to);
export const ipcOwnerOfNotes = (folder: string) => askHost("OWNER_OF_NOTES", folder);
export const ipcReadDir = (folder: string) => askHost("READ_DIR", folder);
/**
 * The parts are joined in the main process, so even this answers with a promise.
 */
export const ipcPathJoin = (...parts: string[]) => askHost("PATH_JOIN", ...parts);
export const ipcMkdir = (folder: string, options?: { recursive?: boolean }) => askHost("MKDIR", folder, options);
export const ipcWriteFilePart = (path: string, offset: number, data: Uint8Array) =>
  askHost("WRITE_FILE_PART", path, offset, data);
export const ipcWriteArchive = (path: string, members: ArchiveMember[]) => askHost("WRITE_ARCHIVE", path, members);
export const ipcRemoveFile = (path: string) => askHost("REMOVE_FILE", path);

/**
 * A Blob is read into bytes first, so its whole content is in memory before the request goes out.
 * Text and byte arrays are passed on as they are.
 */
export async function ipcWriteFile(path: string, data: string | Uint8Array | Blob): Promise<void> {
  const content = data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data;
  return askHost("WRITE_FILE", path, content);
}

/**
 * The result is the full status or, from the fallback, an object with `exists` alone. Callers must
 * tell the two apart before they read anything else.
 */
export async function ipcStat(path: string): Promise<FileStatus | { exists: boolean }> {
  try {
    return await askHost("STAT", path);
  } catch (error) {
    // The page may be newer than the main process that serves it.
    const message = error instanceof Error ? error.message : "";
    // Both parts must be in the message: a missing handler for this very channel leads to the
    // second request, while a refusal such as "Not permitted" is thrown on. A failure of that
    // second request reaches the caller as well.
    if (!message.includes("No handler registered") || !message.includes(IPC_CHANNEL.STAT)) throw error;
    return { exists: await ipcExists(path) };
  }
}

/** The title of a web page, nothing when it has none. `context` tells the log who asked. */
export async function ipcUrlToTitle(address: string, context: string): Promise<string | undefined> {
  try {
    // The `await` matters: without it the promise would leave the `try` before it fails, and the
    // `catch` would log nothing.
    return await askHost("URL_TO_TITLE", address);
  } catch (error) {
    // Written only after a failure; the error itself goes on to the caller unchanged.
    console.log(`Calling ${context}`);
    throw error;
  }
}

/** The address is percent-encoded. */
export const ipcGetDataUrlFromPath = (path: string) => askHost("GET_DATA_URL_FOR_FILE", path);
export const ipcShowFileInFolder = (path: string) => askHost("SHOW_FILE_IN_FOLDER", path);
export const ipcOpenFile = (address: string) => askHost("OPEN_FILE", address);
export const ipcOpenExternal = (address: string) => askHost("OPEN_EXTERNAL", address);
export const ipcOpenPath = (path: string) => askHost("OPEN_PATH", path);
export const ipcDownloadFile = (address: string) => askHost("DOWNLOAD_FILE", address);
export const ipcOpenCurrentDirectoryDailyBackupsFolder = (databaseName: string) =>
  askHost("OPEN_CURRENT_DIRECTORY_DAILY_BACKUPS_FOLDER", databaseName);

/**
 * The type of the options is taken from the request map, so it follows a change there by itself.
 */
export const ipcShowOpenDialog = (options: Parameters<HostRequests["SHOW_OPEN_DIALOG"]>[0]) =>
  askHost("SHOW_OPEN_DIALOG", options);
export const ipcShowSaveDialog = (options: SaveDialogRequest) => askHost("SHOW_SAVE_DIALOG", options);

export const ipcRestart = () => askHost("RESTART_APP");
export const ipcQuit = () => askHost("QUIT_APP");
export const ipcPrintToPdf = () => askHost("PRINT_TO_PDF");
export const ipcRunSupportScript = (script: string) => askHost("RUN_SUPPORT_SCRIPT", script);
export const ipcMinimize = () => askHost("MINIMIZE");
export const ipcMaximize = () => askHost("MAXIMIZE");
export const ipcClose = () => askHost("CLOSE");

export const ipcGetDesktopDebugLogs = () => askHost("GET_DESKTOP_DEBUG_LOGS");
export const ipcClearHttpCache = () => askHost("CLEAR_HTTP_CACHE");
export const ipcGetSpellCheckerLanguages = () => askHost("GET_SPELL_CHECKER_LANGUAGES");
export const ipcSetSpellCheckerLanguages = (codes: string[]) => askHost("SET_SPELL_CHECKER_LANGUAGES", codes);

export const ipcTrainFsrs = (histories: Uint8Array) => askHost("TRAIN_FSRS", histories);

export const ipcGetKessaroMcpSettings = () => askHost("GET_KESSARO_MCP_SETTINGS");
export const ipcSetKessaroMcpEnabled = (isEnabled: boolean) => askHost("SET_KESSARO_MCP_ENABLED", isEnabled);
export const ipcSetKessaroMcpAccessMode = (mode: KessaroMcpAccessMode) => askHost("SET_KESSARO_MCP_ACCESS_MODE", mode);

/** Block the page for a moment. */
export const ipcGetAppVersionSync = () => askHostSync("GET_APP_VERSION_SYNC");
export const ipcGetPathSync = (folder: Parameters<SyncHostRequests["GET_PATH_SYNC"]>[0]) =>
  askHostSync("GET_PATH_SYNC", folder);

/** Tells the main process something that has no answer. Outside of a window it does nothing. */
export function sendToHost<Name extends keyof OneWayOperations>(
  operation: Name,
  ...args: OneWayOperations[Name]
): void {
  // `pageBridge` is asked directly, not through `requireBridge`, which would throw where there is
  // no bridge.
  pageBridge()?.send(ONE_WAY_CHANNEL[operation], ...args);
}

/** Hears what the main process tells this window; answers a function that ends it. */
export function listenToHost<Name extends keyof Notifications>(
  name: Name,
  listener: (...args: Notifications[Name]) => void,
): () => void {
  // Without a bridge the caller still gets a function, so it can end its listening without a
  // check. The cast only loosens the argument types for the bridge; the signature above has
  // already tied the listener to its notification.
  return pageBridge()?.on(NOTIFICATION_CHANNEL[name], listener as (...args: any[]) => void) ?? (() => {});
}

/**
 * Being async, it turns a missing bridge into a rejected promise, so callers meet that failure in
 * the same place as a refusal by the main process.
 */
async function askHost<Key extends keyof HostRequests>(
  request: Key,
  ...args: Parameters<HostRequests[Key]>
): Promise<ReturnType<HostRequests[Key]>> {
  return requireBridge().invoke(IPC_CHANNEL[request], ...args);
}

/**
 * Not async, unlike `askHost`: a missing bridge throws at the call itself, where a handler on a
 * promise would not catch it.
 */
function askHostSync<Key extends keyof SyncHostRequests>(
  request: Key,
  ...args: Parameters<SyncHostRequests[Key]>
): ReturnType<SyncHostRequests[Key]> {
  return requireBridge().sendSync(IPC_CHANNEL[request], ...args);
}

/**
 * The bridge is looked up at each request and not on import, so a worker can load this module and
 * fails only when it asks for something.
 */
function requireBridge(): PageBridge {
  const bridge = pageBridge();
  if (!bridge) throw new Error("Only a window of the application can ask the main process");
  return bridge;
}

/*
 * Gives the page typed functions for asking the main process to do things such as file access,
 * dialogs and window control. Each request pairs a channel with its arguments and passes through
 * `invokeIpc` or `invokeIpcSync`, which get the bridge from `requireBridge` and fail without one.
 * `sendToHost` and `listenToHost` take the bridge directly and quietly do nothing when it is
 * absent. No state is kept here: the bridge is looked up anew on each call.
 */
import {
  type FileStatus,
  IPC_CHANNEL,
  type IpcChannel,
  type KessaroMcpAccessMode,
  type KessaroMcpSettings,
  NOTIFICATION_CHANNEL,
  type Notifications,
  ONE_WAY_CHANNEL,
  type OneWayOperations,
  type OpenDialogResult,
  type RemoteFile,
  type SaveDialogResult,
  type SpellCheckerLanguages,
} from "#libs/shared/ipc_channels.ts";
import { type PageBridge, pageBridge } from "#libs/shared/page_bridge.ts";

/*
 * What a window can ask of the main process. Workers cannot: they ask a window. Paths are checked there, and a refusal
 * fails the call with its message.
 */

export const ipcReadFile = (path: string) => invokeIpc<Uint8Array>(IPC_CHANNEL.READ_FILE, path);
export const ipcFetchHttpFile = (address: string) => invokeIpc<RemoteFile>(IPC_CHANNEL.FETCH_HTTP_FILE, address);
export const ipcRenameFile = (from: string, to: string) => invokeIpc<void>(IPC_CHANNEL.RENAME_FILE, from, to);
export const ipcExists = (path: string) => invokeIpc<boolean>(IPC_CHANNEL.EXISTS, path);
export const ipcCopyFile = (from: string, to: string) => invokeIpc<void>(IPC_CHANNEL.COPY_FILE, from, to);
export const ipcReadDir = (folder: string) => invokeIpc<string[]>(IPC_CHANNEL.READ_DIR, folder);
/**
 * Even joining is a round trip to the main process, so the path must be awaited before it is used.
 */
export const ipcPathJoin = (...parts: string[]) => invokeIpc<string>(IPC_CHANNEL.PATH_JOIN, ...parts);
export const ipcMkdir = (folder: string, options?: { recursive?: boolean }) =>
  invokeIpc<string | undefined>(IPC_CHANNEL.MKDIR, folder, options);

export async function ipcWriteFile(path: string, data: string | Uint8Array | Blob): Promise<void> {
  // A Blob is first read whole into memory, so the channel carries either a string or a
  // Uint8Array. Both of those pass through unchanged.
  const content = data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data;
  return invokeIpc(IPC_CHANNEL.WRITE_FILE, path, content);
}

/**
 * Falls back to `ipcExists` when the main process has no handler for this channel. The answer then
 * holds `exists` alone, so callers must check for the other fields before they read them.
 */
export async function ipcStat(path: string): Promise<FileStatus | { exists: boolean }> {
  try {
    // The `await` keeps a rejection inside this `try`; returning the bare promise would skip the
    // fallback.
    return await invokeIpc<FileStatus>(IPC_CHANNEL.STAT, path);
  } catch (error) {
    // The page may be newer than the main process that serves it.
    const message = error instanceof Error ? error.message : "";
    // Both texts must occur in the message. Any other failure, including a thrown value that is no
    // Error and so gives an empty message, goes on to the caller.
    if (!message.includes("No handler registered") || !message.includes(IPC_CHANNEL.STAT)) throw error;
    return { exists: await ipcExists(path) };
  }
}

/** The title of a web page, nothing when it has none. `context` tells the log who asked. */
export async function ipcUrlToTitle(address: string, context: string): Promise<string | undefined> {
  try {
    // Awaited here so that a failed request reaches the `catch` and `context` gets logged.
    // `context` itself is not sent to the main process.
    return await invokeIpc<string | undefined>(IPC_CHANNEL.URL_TO_TITLE, address);
  } catch (error) {
    console.log(`Calling ${context}`);
    throw error;
  }
}

/** The address is percent-encoded. */
export const ipcGetDataUrlFromPath = (path: string) => invokeIpc<string>(IPC_CHANNEL.GET_DATA_URL_FOR_FILE, path);
export const ipcShowFileInFolder = (path: string) => invokeIpc<void>(IPC_CHANNEL.SHOW_FILE_IN_FOLDER, path);
export const ipcOpenFile = (address: string) => invokeIpc<void>(IPC_CHANNEL.OPEN_FILE, address);
export const ipcOpenExternal = (address: string) => invokeIpc<void>(IPC_CHANNEL.OPEN_EXTERNAL, address);
export const ipcOpenPath = (path: string) => invokeIpc<string>(IPC_CHANNEL.OPEN_PATH, path);
export const ipcDownloadFile = (address: string) => invokeIpc<void>(IPC_CHANNEL.DOWNLOAD_FILE, address);
export const ipcOpenCurrentDirectoryDailyBackupsFolder = (databaseName: string) =>
  invokeIpc<void>(IPC_CHANNEL.OPEN_CURRENT_DIRECTORY_DAILY_BACKUPS_FOLDER, databaseName);

export const ipcShowOpenDialog = (options: { title?: string; properties?: string[] }) =>
  invokeIpc<OpenDialogResult>(IPC_CHANNEL.SHOW_OPEN_DIALOG, options);
export const ipcShowSaveDialog = (options: {
  title?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
}) => invokeIpc<SaveDialogResult>(IPC_CHANNEL.SHOW_SAVE_DIALOG, options);

export const ipcRestart = () => invokeIpc<void>(IPC_CHANNEL.RESTART_APP);
export const ipcQuit = () => invokeIpc<void>(IPC_CHANNEL.QUIT_APP);
export const ipcMinimize = () => invokeIpc<void>(IPC_CHANNEL.MINIMIZE);
export const ipcMaximize = () => invokeIpc<void>(IPC_CHANNEL.MAXIMIZE);
export const ipcClose = () => invokeIpc<void>(IPC_CHANNEL.CLOSE);

export const ipcGetDesktopDebugLogs = () => invokeIpc<string>(IPC_CHANNEL.GET_DESKTOP_DEBUG_LOGS);
export const ipcClearHttpCache = () => invokeIpc<void>(IPC_CHANNEL.CLEAR_HTTP_CACHE);
export const ipcGetSpellCheckerLanguages = () =>
  invokeIpc<SpellCheckerLanguages>(IPC_CHANNEL.GET_SPELL_CHECKER_LANGUAGES);
export const ipcSetSpellCheckerLanguages = (codes: string[]) =>
  invokeIpc<void>(IPC_CHANNEL.SET_SPELL_CHECKER_LANGUAGES, codes);

export const ipcGetKessaroMcpSettings = () => invokeIpc<KessaroMcpSettings>(IPC_CHANNEL.GET_KESSARO_MCP_SETTINGS);
/**
 * Answers with settings, as the getter does, so a caller can update its view without asking again.
 */
export const ipcSetKessaroMcpEnabled = (isEnabled: boolean) =>
  invokeIpc<KessaroMcpSettings>(IPC_CHANNEL.SET_KESSARO_MCP_ENABLED, isEnabled);
export const ipcSetKessaroMcpAccessMode = (mode: KessaroMcpAccessMode) =>
  invokeIpc<KessaroMcpSettings>(IPC_CHANNEL.SET_KESSARO_MCP_ACCESS_MODE, mode);

/** Block the page for a moment. */
export const ipcGetAppVersionSync = () => invokeIpcSync<string>(IPC_CHANNEL.GET_APP_VERSION_SYNC);
export const ipcGetPathSync = (folder: string) => invokeIpcSync<string>(IPC_CHANNEL.GET_PATH_SYNC, folder);

/** Tells the main process something that has no answer. Outside of a window it does nothing. */
export function sendToHost<Name extends keyof OneWayOperations>(
  operation: Name,
  ...args: OneWayOperations[Name]
): void {
  // `operation` is a key of `ONE_WAY_CHANNEL`, which supplies the channel to send on; the same key
  // fixes the argument types.
  pageBridge()?.send(ONE_WAY_CHANNEL[operation], ...args);
}

/** Hears what the main process tells this window; answers a function that ends it. */
export function listenToHost<Name extends keyof Notifications>(
  name: Name,
  listener: (...args: Notifications[Name]) => void,
): () => void {
  // Without a bridge the caller still gets a function to call, so its cleanup needs no special
  // case. The cast drops the argument types for the bridge; the signature above has already
  // matched the listener to `name`.
  return pageBridge()?.on(NOTIFICATION_CHANNEL[name], listener as (...args: any[]) => void) ?? (() => {});
}

/**
 * Being async, it turns a missing bridge into a rejected promise instead of an immediate throw.
 * `T` is the caller's claim about the answer; nothing checks it at run time.
 */
export async function invokeIpc<T>(channel: IpcChannel, ...args: unknown[]): Promise<T> {
  return requireBridge().invoke(channel, ...args);
}

/**
 * Here a missing bridge throws straight at the caller, since there is no promise to carry the
 * error.
 */
export function invokeIpcSync<T>(channel: IpcChannel, ...args: unknown[]): T {
  return requireBridge().sendSync(channel, ...args);
}

function requireBridge(): PageBridge {
  // Asked for at the time of the call, so importing these functions where there is no bridge does
  // not throw; only making a request does.
  const bridge = pageBridge();
  if (!bridge) throw new Error("Only a window of the application can ask the main process");
  return bridge;
}

/*
 * Connects the page's requests to the application, the browser session, the computer and the link
 * opener. Most handlers pass a request straight on; the others adapt what comes in or turn a
 * failure into an answer that the page can use. Registration keeps no state of its own. Requests
 * that have no reply report back, where needed, through a notification to the window that asked.
 */
import { copyFile, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import type { Shell } from "#libs/shell/shell.ts";
import { writeFileAtomically } from "./files/atomic_write.ts";
import { getDatabasePath } from "./files/knowledge_base_folder.ts";
import type { Links } from "./links.ts";
import type { PageIpc } from "./page_ipc.ts";
import { getTitleAtUrl } from "./url_title.ts";
import type { AppWindowRegistry } from "./windows/app_windows.ts";

export interface SystemOperationsOptions {
  ipc: PageIpc;
  shell: Pick<Shell, "app" | "session" | "system">;
  links: Links;
  windows: AppWindowRegistry;
  /** Under which the knowledge bases lie. */
  homeFolder: string;
  debugLogFile: string;
}

/** Pages of the system's settings where the user gives access to the microphone. They open without a question. */
const MICROPHONE_SETTINGS = [
  "x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone",
  "ms-settings:privacy-microphone",
];

/** What the page may ask of the application as a whole and of the computer. */
export function registerSystemOperations(options: SystemOperationsOptions): void {
  const { ipc, shell, links, windows, homeFolder, debugLogFile } = options;
  const { app, session, system } = shell;

  ipc.handle("RESTART_APP", () => app.restart());
  ipc.handle("QUIT_APP", () => app.quit());
  ipc.handleSync("GET_APP_VERSION_SYNC", () => app.version);
  // "home" answers the configured home folder, which need not be what the shell would name.
  ipc.handleSync("GET_PATH_SYNC", (name) => (name === "home" ? homeFolder : app.path(name)));

  // A complete URL keeps its escapes, while anything else is taken as an escaped path:
  // "my%20notes.pdf" becomes "my notes.pdf". A malformed escape such as "100%" throws here, before
  // any link is opened.
  ipc.handle("OPEN_FILE", ({ window }, address) =>
    links.openPersonalLink(URL.canParse(address) ? address : decodeURIComponent(address), window),
  );
  // The address has to equal one of the listed settings pages exactly; every other one takes the
  // same way as a personal link.
  ipc.handle("OPEN_EXTERNAL", ({ window }, address) =>
    MICROPHONE_SETTINGS.includes(address) ? system.openExternal(address) : links.openPersonalLink(address, window),
  );
  ipc.handle("OPEN_PATH", ({ window }, file) => links.openLocalPath(file, window));
  ipc.handle("SHOW_FILE_IN_FOLDER", (_sender, file) => system.reveal(file));
  ipc.on("revealItemInFolder", (_sender, file) => {
    console.log("showItemInFolder", file);
    system.reveal(file);
  });
  // The page gives a database name, and the folder is looked up below the home folder. The request
  // is answered without waiting for the folder to open.
  ipc.handle("OPEN_CURRENT_DIRECTORY_DAILY_BACKUPS_FOLDER", async (_sender, databaseName) => {
    const folder = await getDatabasePath(path.join(homeFolder, launchFacts.databasesFolder), databaseName);
    console.log("openCurrentDirectoryDailyBackupsFolder", folder);
    void system.openPath(folder);
  });

  // A failed lookup answers undefined instead of rejecting, so a page without a title is an
  // ordinary result.
  ipc.handle("URL_TO_TITLE", (_sender, address) =>
    getTitleAtUrl(address).catch((error) => void console.warn("No title for a web address:", error.message)),
  );
  // A failure answers false, which the page cannot tell from a refusal by the user.
  ipc.handle("ASK_FOR_MEDIA_ACCESS", async (_sender, kind) => {
    console.log("askForMediaAccess", kind);
    return system.askForMediaAccess(kind).catch((error) => {
      console.warn("Failed to ask for media access", error.message);
      return false;
    });
  });
  ipc.handle("CLEAR_HTTP_CACHE", () => session.clearHttpCache());
  ipc.handle("GET_SPELL_CHECKER_LANGUAGES", async () => {
    const { available, selected } = await session.spellChecker.languages();
    return { availableLanguages: available, selectedLanguages: selected };
  });
  ipc.handle("SET_SPELL_CHECKER_LANGUAGES", async (_sender, wanted) => {
    const { available } = await session.spellChecker.languages();
    // Filtering the available languages drops unknown ones and keeps the order of the available
    // list: with en, de and fr available, a wish for fr, xx and en selects en and fr.
    await session.spellChecker.select(available.filter((language) => wanted.includes(language)));
  });

  ipc.handle("GET_DESKTOP_DEBUG_LOGS", () => readFile(debugLogFile, "utf8"));
  // This message has no reply to carry a result, so both the path of the copy and the text of an
  // error go back as notifications.
  ipc.on("requestDebugLogCopy", async ({ window }) => {
    try {
      windows.notify(
        window,
        "ipcListenOnDebugLogsCopied",
        await copyFileToDownloads(debugLogFile, app.path("downloads")),
      );
    } catch (error) {
      console.warn("Failed to copy", error);
      windows.notify(window, "ipcListenOnDebugLogsCopyFailed", (error as Error).message);
    }
  });
}

/** Answers where the copy is. Not every desktop has made the folder. */
async function copyFileToDownloads(file: string, downloadsFolder: string): Promise<string> {
  const name = path.basename(file);
  // The name is the log's own, so each copy goes to the same place in the downloads folder.
  const destination = path.join(downloadsFolder, name);
  await mkdir(downloadsFolder, { recursive: true });
  await writeFileAtomically(destination, (temporary) => copyFile(file, temporary));
  console.log(`${name} was copied to Downloads folder`);
  return destination;
}

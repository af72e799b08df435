import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL } from "#libs/shared/ipc_channels.ts";
import type { Shell } from "#libs/shell/shell.ts";
import { reportError } from "./logs/error_reports.ts";
import type { PageIpc } from "./page_ipc.ts";
import type { SettingsStore } from "./settings_store.ts";

const TIMEOUT_MS = 10_000;

/** By index, so that a key named like a member of the storage ("length") is found too. */
const readStorageScript = `(() => {
  const entries = [];
  for (let index = 0; index < localStorage.length; index++) {
    const key = localStorage.key(index);
    entries.push([key, localStorage.getItem(key)]);
  }
  return JSON.stringify(Object.fromEntries(entries));
})()`;

type Phase = "create-reader" | "load-reader" | "save-dump";

/**
 * Earlier versions showed the page from `file:` addresses, whose local storage the page of today cannot see. Once, before the
 * first window, it is read out through a hidden page; the first window then takes it over and says so.
 */
export async function prepareFileOriginLocalStorageMigration(
  shell: Pick<Shell, "app" | "windows">,
  settings: SettingsStore,
): Promise<void> {
  // The first start ever has nothing to look for.
  if (settings.isNew) settings.set("fileOriginLocalStorageMigrationDone", true);
  const isDone = settings.get("fileOriginLocalStorageMigrationDone");
  if (isDone || settings.get("fileOriginLocalStorageMigrationData")) return;
  // Not in the user-data folder: the browser shows no files of its own profile.
  const name = `kessaro-local-storage-migration-reader-${process.pid}.html`;
  const readerPage = path.join(shell.app.path("temp"), name);
  let phase: Phase = "create-reader";
  try {
    await writeFile(readerPage, "<!DOCTYPE html><html><body></body></html>", { mode: 0o600 });
    phase = "load-reader";
    const json = await withinTime(shell.windows.evaluateHidden(pathToFileURL(readerPage).href, readStorageScript));
    phase = "save-dump";
    const dump: Record<string, string> = JSON.parse(json);
    const count = Object.keys(dump).length;
    if (count === 0) settings.set("fileOriginLocalStorageMigrationDone", true);
    else settings.set("fileOriginLocalStorageMigrationData", dump);
    console.log("file-origin localStorage migration: dumped", count, "keys");
  } catch (error) {
    // Nothing is stored, so the next start tries again.
    console.warn("file-origin localStorage migration failed", error);
    reportError(error, { extra: { fileOriginMigrationPhase: phase } });
  } finally {
    await rm(readerPage, { force: true }).catch((error) =>
      console.warn("Failed to remove migration reader page", error),
    );
  }
}

export function registerFileOriginMigrationOperations(ipc: PageIpc, settings: SettingsStore): void {
  ipc.answerSync(READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL, () => settings.get("fileOriginLocalStorageMigrationData"));
  ipc.on("confirmFileOriginMigration", () => {
    settings.delete("fileOriginLocalStorageMigrationData");
    settings.set("fileOriginLocalStorageMigrationDone", true);
  });
}

async function withinTime<T>(work: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error("Timed out reading file:// localStorage")), TIMEOUT_MS);
  });
  return Promise.race([work, timeout]).finally(() => clearTimeout(timer));
}

import {
  fileKept,
  isFileThere,
  LOCAL_FILE_PLACEHOLDER,
  namesOfFiles,
  pathOfFile,
  writeWhole,
} from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { getOrCreateSQLiteDatabase } from "#client/storage/sqlite/databases.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";
import {
  endImportingState,
  importRunsHere,
  setImportProgress,
  startImportingState,
} from "../writing/importing_state.ts";
import { removeFilesOfFailedImport } from "../writing/kept_files.ts";
import { BackupReader, isDatabase } from "./backup_reader.ts";
import type { BackupImportResult } from "./import_backup.ts";
import { removeUnpackedDatabase, unpackDatabase } from "./unpacked_database.ts";

const cancelBackupImport = registerHeavyFunction<[string], void>("cancelBackupImport", { atOnce: true });

const timeBeforeCopy = registerHeavyFunction<[string], number>("timeBeforeCopy", { mayRepeat: true });

/** The reason, as people should read it; nothing for a backup that can be imported. */
export async function problemOfBackup(file: File): Promise<string | undefined> {
  if (await isDatabase(file)) return (await isWholeDatabase(file)) ? undefined : damaged();
  const backup = await BackupReader.open(file).catch(() => undefined);
  await backup?.close();
  // What an archive holds is listed at its end.
  if (!backup && (await file.slice(0, 4).text()) === "PK\u0003\u0004") return damaged();
  if (backup?.database || (backup?.has("zib.json") && backup.has("cards.json"))) return undefined;
  return backup?.hasTextFiles()
    ? translate(
        "This archive holds text files, not a Kessaro backup. Unpack it, and choose its folder under “Folder of Markdown files”.",
      )
    : translate(
        "This file contains no bullets or cards to import. Please ensure you have selected a Kessaro JSON export.",
      );
}

const damaged = () =>
  translate("A part of this file is missing. Copy or download it once more, or choose another backup.");

/** Its head says how many pages it has, and how large they are. */
async function isWholeDatabase(file: File): Promise<boolean> {
  const head = new DataView(await file.slice(0, 100).arrayBuffer());
  if (head.byteLength < 100) return false;
  // Very old programs left the number as it was.
  if (head.getUint32(24) !== head.getUint32(92)) return true;
  const size = head.getUint16(16);
  // The largest size has no room there.
  return file.size >= head.getUint32(28) * (size === 1 ? 0x10000 : size);
}

/** `way`: beside what is here, or in its place. The files of the backup come first: no note names one that is not there. */
export async function restoreBackup(
  file: File,
  way: "merge" | "replace",
  knowledgeBaseId: string,
  signal?: AbortSignal,
): Promise<BackupImportResult> {
  const { importKessaroJSONBackupFile, importKessaroJSONBackupRawInner } = heavyWorkerFunctions;
  const run = way === "merge" ? importKessaroJSONBackupFile : importKessaroJSONBackupRawInner;
  const id = `import.${generateId()}`;
  // The import itself tells how it has ended.
  const cancel = () => void cancelBackupImport(id).catch(() => {});
  const written: string[] = [];
  await waitUntilChangesAreStored("import");
  importRunsHere.set(true);
  startImportingState();
  setImportProgress("unpacking", 0);
  signal?.addEventListener("abort", cancel);
  try {
    const documents = await unpack(file, knowledgeBaseId, written, signal);
    const filesHere = (await isDatabase(documents)) ? await namesOfFiles(knowledgeBaseId) : undefined;
    const copiedAt = way === "replace" ? await setAside(knowledgeBaseId) : undefined;
    signal?.throwIfAborted();
    // The worker gives up when nobody holds this lock any more.
    return await navigator.locks.request(
      id,
      async () => (await run(documents, knowledgeBaseId, id, { copiedAt, filesHere })) as BackupImportResult,
    );
  } catch (error) {
    await removeUnpackedDatabase();
    await removeFilesOfFailedImport(error, written, knowledgeBaseId);
    throw error;
  } finally {
    signal?.removeEventListener("abort", cancel);
    endImportingState();
    importRunsHere.set(false);
  }
}

/**
 * What is here now, as a backup that can be imported like any other. Without it nothing is replaced. Answers from when on it may lack
 * something.
 */
async function setAside(knowledgeBaseId: string): Promise<number> {
  const time = await timeBeforeCopy(knowledgeBaseId);
  // A page in a plain browser has no folder for it.
  if (!pageBridge()) return time;
  const database = await getOrCreateSQLiteDatabase(getDatabaseName(knowledgeBaseId), "setAside");
  await database.makeBackup({ isBeforeReplacement: true, isSignedIn: SignInStore.get() !== undefined });
  return time;
}

/**
 * Writes the files of the backup under the names that notes know. Such a name is an id: what has it is the same file. Answers
 * what the worker is to read.
 */
async function unpack(file: File, knowledgeBaseId: string, written: string[], signal?: AbortSignal): Promise<File> {
  // The daily backups lie beside the files that they need.
  if (await isDatabase(file)) return file;
  const backup = await BackupReader.open(file);
  try {
    if (backup.database) return await unpackDatabase(backup.database, signal);
    for (const { name, unpack } of backup.files()) {
      const address = LOCAL_FILE_PLACEHOLDER + name;
      if (await isFileThere(address, knowledgeBaseId)) continue;
      written.push(address);
      // Half a file would count as the whole one in the next attempt.
      await writeWhole(pathOfFile(address, knowledgeBaseId), (target) => unpack(target, { signal }));
      // What was said in a recording has files of its own on the server.
      if (!name.endsWith("-words.json")) fileKept.dispatchEvent({ url: address, knowledgeBaseId });
    }
    return file;
  } finally {
    await backup.close();
  }
}

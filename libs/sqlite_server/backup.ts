import { createWriteStream, existsSync } from "node:fs";
import { mkdir, readdir, rename, rm, stat, utimes } from "node:fs/promises";
import path from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as sleep } from "node:timers/promises";
import Database, { type BackupMetadata } from "better-sqlite3";
import { ZipFile } from "yazl";
import { type BackupRequest, DAMAGE_FOUND } from "#libs/shared/sqlite_wire.ts";
import { KessaroAwaitLock } from "./await_lock.ts";
import {
  deleteOlderBackups,
  deleteOldReplaced,
  listBackups,
  missesBackup,
  unlinkWithRetry,
} from "./backup_retention.ts";
import type { ClosedDatabase } from "./database_directory.ts";
import { checkDatabaseFile, flushToDisk, markAsUnopened } from "./database_file.ts";
import { isWhole } from "./page_check.ts";
import { reportBackupStage, sendErrorToRenderer } from "./parent_process.ts";

const DEFAULT_DAYS_TO_KEEP = 4;
const DEFAULT_WEEKS_TO_KEEP = 4;
const DEFAULT_DISC_BACKUP_FOLDER_SIZE_IN_GB = 10;

/** Another server may still be at work on its own, for an application that was started again at once. */
const UNFINISHED = `backup-in-progress-${process.pid}`;
const ABANDONED_MS = 60 * 60_000;
/** One is enough: it is for who needs the notes that the last good one lacks. */
const DAMAGED_BACKUP = "Damaged_Kessaro_Backup.db.zip";

type BackupRetention = Omit<BackupRequest, "dbName" | "onlyIfMissed" | "isBeforeReplacement" | "isSignedIn">;

export interface DatabaseToCopy {
  connection: Database.Database;
  folder: string;
  /** The database with the settings that belong to these notes, where they have one of their own. */
  settingsFile?: string;
}

const backupLock = new KessaroAwaitLock();

/**
 * Makes today's backup of an open database, `backups/Kessaro_Backup_<date>.db.zip` in its folder, and removes old ones. Queries go on in the
 * meantime. `rootFolder` is where all knowledge bases lie.
 */
export async function backUpDatabase(
  database: DatabaseToCopy,
  rootFolder: string,
  settings: BackupRetention,
): Promise<void> {
  await backupLock.acquireAsync();
  try {
    const isSound = await makeTodaysBackup(database);
    await convertBackupDBsToZip(rootFolder);
    // Damage often shows only weeks later, when all backups of better days would be gone.
    if (!isSound) return sendErrorToRenderer(DAMAGE_FOUND);
    reportBackupStage("retain-backups");
    await thinOutBackups(database.folder, settings);
  } catch (error) {
    console.error("Backup error", error);
    throw error;
  } finally {
    reportBackupStage("finished");
    backupLock.release();
  }
}

/** Today's backup would be written over when the application closes. */
export async function backUpBeforeReplacement(database: DatabaseToCopy): Promise<void> {
  await backupLock.acquireAsync();
  try {
    const time = new Date().toISOString().slice(0, 19).replaceAll(":", "-");
    await makeBackup(database, `Before_Replacement_${time}.db`);
  } finally {
    reportBackupStage("finished");
    backupLock.release();
  }
}

/**
 * Brings today's backup up to date for a database that the server has just closed. The application has ended by then, and may be started
 * again at any moment: nobody is kept from the database.
 */
export async function backUpAfterClosing({ file, settingsFile }: ClosedDatabase): Promise<void> {
  if (!missesBackup(file)) return;
  // One that was on its way lacks the last changes, and has the same name.
  await backupLock.acquireAsync();
  try {
    const connection = new Database(file, { fileMustExist: true });
    try {
      if (holdsNotes(connection)) await makeTodaysBackup({ connection, folder: path.dirname(file), settingsFile });
    } finally {
      connection.close();
    }
  } finally {
    backupLock.release();
  }
}

/** Those of settings hold none. */
function holdsNotes(connection: Database.Database): boolean {
  const isThere = connection.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'quanta'").get();
  return isThere !== undefined && connection.prepare("SELECT 1 FROM quanta LIMIT 1").get() !== undefined;
}

export async function thinOutBackups(databaseFolder: string, settings: BackupRetention): Promise<void> {
  const backupsFolder = path.join(databaseFolder, "backups");
  if (!existsSync(backupsFolder)) return;
  await deleteOldReplaced(backupsFolder);
  await deleteOlderBackups(
    backupsFolder,
    settings.daysToKeepNumber ?? DEFAULT_DAYS_TO_KEEP,
    settings.weeksToKeepNumber ?? DEFAULT_WEEKS_TO_KEEP,
    (settings.maxDiscBackupFolderSizeInGB || DEFAULT_DISC_BACKUP_FOLDER_SIZE_IN_GB) * 1024 ** 3,
  );
}

/** Answers whether the database is sound. If not, its copy has a name of its own, and the day's good one stays. */
function makeTodaysBackup(database: DatabaseToCopy): Promise<boolean> {
  const name = `Kessaro_Backup_${new Date().toISOString().slice(0, 10)}.db`;
  return makeBackup(database, name, DAMAGED_BACKUP);
}

async function makeBackup(
  { connection, folder: databaseFolder, settingsFile }: DatabaseToCopy,
  name: string,
  archiveOfDamaged = `${name}.zip`,
): Promise<boolean> {
  reportBackupStage("prepare-directory");
  const backupsFolder = path.join(databaseFolder, "backups");
  console.log("Create backup at location:", path.join(backupsFolder, `${name}.zip`), "From:", connection.name);
  await mkdir(backupsFolder, { recursive: true });
  for (const folder of [databaseFolder, backupsFolder]) await removeAbandoned(folder);
  const copy = path.join(databaseFolder, `${UNFINISHED}.db`);
  try {
    reportBackupStage("copy-database");
    await copyDatabase(connection, copy, settingsFile);
    const isSound = await isWhole(copy);
    reportBackupStage("archive-database");
    await zipFile(copy, name, path.join(backupsFolder, isSound ? `${name}.zip` : archiveOfDamaged));
    reportBackupStage("remove-uncompressed");
    await unlinkWithRetry(copy);
    return isSound;
  } catch (error) {
    await discard(copy);
    throw error;
  }
}

/** The end of the computer's day may cut a backup short. */
async function removeAbandoned(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!name.startsWith("backup-in-progress")) continue;
    const file = path.join(folder, name);
    const { mtimeMs } = await stat(file);
    if (Date.now() - mtimeMs > ABANDONED_MS) await discard(file);
  }
}

async function copyDatabase(connection: Database.Database, target: string, settingsFile?: string): Promise<void> {
  let pages = 0;
  // While a transaction writes, the engine copies nothing and reports success.
  while (pages === 0) {
    while (connection.inTransaction) await sleep(50);
    await rm(target, { force: true });
    pages = (await connection.backup(target, { progress: flushAlong(target) })).totalPages;
  }
  const { mtime } = await stat(target);
  if (settingsFile && existsSync(settingsFile)) addSettings(target, settingsFile);
  await checkDatabaseFile(target);
  markAsUnopened(target);
  // What is written from now on is not in it, and by its time the next look at the backups sees that.
  await utimes(target, mtime, mtime);
}

/** In the place of those that have come with a copy which somebody has put back. Notes are copied also when this fails. */
function addSettings(copy: string, settingsFile: string): void {
  const database = new Database(copy);
  try {
    database.prepare("ATTACH ? AS settings").run(settingsFile);
    const table = database.prepare("SELECT sql FROM settings.sqlite_schema WHERE name = 'user_data'").pluck().get();
    if (typeof table !== "string") return;
    database.transaction(() => {
      database.exec("DROP TABLE IF EXISTS main.user_data");
      database.exec(table);
      database.exec("INSERT INTO main.user_data SELECT * FROM settings.user_data");
    })();
  } catch (error) {
    console.error("A backup lacks the settings", error);
  } finally {
    database.close();
  }
}

const PAGES_AT_ONCE = 100;
const UNFLUSHED_PAGES = 5000;

/** The engine flushes the copy at its end, and no query runs meanwhile: for gigabytes that takes seconds, so little must be left by then. */
function flushAlong(target: string): (state: BackupMetadata) => number {
  let flushing: Promise<void> | undefined;
  let numFlushed = 0;
  return ({ totalPages, remainingPages }) => {
    const numCopied = totalPages - remainingPages;
    if (!flushing && numCopied - numFlushed > UNFLUSHED_PAGES) {
      numFlushed = numCopied;
      const end = () => {
        flushing = undefined;
      };
      flushing = flushToDisk(target).then(end, end);
    }
    // The last pages wait for the flush.
    return flushing && remainingPages <= PAGES_AT_ONCE ? 0 : PAGES_AT_ONCE;
  };
}

/** Zips the plain database files that earlier versions left in the backups folders of all knowledge bases. */
async function convertBackupDBsToZip(rootFolder: string): Promise<void> {
  reportBackupStage("scan-legacy-folders");
  const databaseNames = existsSync(rootFolder) ? await readdir(rootFolder) : [];
  reportBackupStage("check-legacy-folders");
  for (const databaseName of databaseNames.filter((name) => name.startsWith("kessaro-"))) {
    const backupsFolder = path.join(rootFolder, databaseName, "backups");
    if (!existsSync(backupsFolder)) continue;
    reportBackupStage("read-legacy-folder");
    for (const name of await listBackups(backupsFolder)) {
      if (name.endsWith(".zip")) continue;
      const file = path.join(backupsFolder, name);
      console.log("Converting backup to zip format:", file);
      await sleep(100);
      reportBackupStage("archive-legacy-backup");
      if (!existsSync(`${file}.zip`)) await zipFile(file, name, `${file}.zip`);
      reportBackupStage("remove-legacy-backup");
      await unlinkWithRetry(file);
      console.log("Deleted original backup file:", file);
    }
  }
}

/**
 * The archive appears under its name only when it is whole, with the time of its content. Until then it lies beside it: the backups may
 * have a disk of their own.
 */
async function zipFile(file: string, nameInZip: string, target: string): Promise<void> {
  const unfinished = path.join(path.dirname(target), `${UNFINISHED}.zip`);
  const { mtime } = await stat(file);
  const zip = new ZipFile();
  const output = zip.outputStream as Readable;
  zip.on("error", (error) => output.destroy(error));
  // Nine would take twice as long for three per cent: minutes after the application has closed.
  zip.addFile(file, nameInZip, { compressionLevel: 4, forceZip64Format: true });
  zip.end({ forceZip64Format: true, comment: "" });
  try {
    await pipeline(output, createWriteStream(unfinished));
    await flushToDisk(unfinished);
    await utimes(unfinished, mtime, mtime);
    // The server of an application that was started again at once may have closed meanwhile, and been quicker.
    const isOutdated = existsSync(target) && (await stat(target)).mtime > mtime;
    await (isOutdated ? discard(unfinished) : rename(unfinished, target));
  } catch (error) {
    await discard(unfinished);
    throw error;
  }
}

/** A backup often fails for want of room, and what it has written by then would leave none for the notes. Never fails. */
async function discard(file: string): Promise<void> {
  await rm(file, { force: true }).catch((error) => console.warn("Failed to remove", file, error));
}

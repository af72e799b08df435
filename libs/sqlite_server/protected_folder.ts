import { accessSync, chmodSync, constants, copyFileSync, existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { isUnopened } from "./database_file.ts";

/** Whether a database in the folder can be written: the engine also makes files beside it. */
export function takesFiles(databaseFile: string): boolean {
  try {
    for (const each of [path.dirname(databaseFile), databaseFile]) accessSync(each, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * For reading while the folder takes nothing: there the engine opens no database, since it wants its log beside it. The copy lies in the
 * system's folder for such files and refuses every write.
 */
export function openCopy(databaseFile: string): Database.Database {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-read-"));
  const copy = path.join(folder, "kessaro.db");
  try {
    copyFile(databaseFile, copy);
    // What was written last before a crash is still in the log. Beside a file that was never opened, it is another one's.
    if (existsSync(`${databaseFile}-wal`) && !isUnopened(databaseFile)) copyFile(`${databaseFile}-wal`, `${copy}-wal`);
    foldLogIn(copy);
    return new Database(copy, { readonly: true });
  } finally {
    removeEarly(folder);
  }
}

/** What belongs to the copy. Call it after the copy was closed. */
export function removeCopy(connection: Database.Database): void {
  rmSync(path.dirname(connection.name), { recursive: true, force: true });
}

/** Changes when anybody writes to the database. */
export function stateOnDisk(databaseFile: string): string {
  const stateOf = (file: string) => {
    const found = statSync(file, { throwIfNoEntry: false });
    return found?.size ? `${found.size} ${found.mtimeMs}` : "";
  };
  return [databaseFile, `${databaseFile}-wal`].map(stateOf).join();
}

/** A copy has the protection of its original, and the engine has to write in it once. */
function copyFile(source: string, target: string): void {
  copyFileSync(source, target);
  chmodSync(target, 0o600);
}

function foldLogIn(file: string): void {
  const connection = new Database(file);
  try {
    connection.pragma("journal_mode = DELETE");
  } finally {
    connection.close();
  }
}

/** The system keeps an open file until its process ends, however that happens. Windows refuses; there `removeCopy` does it. */
function removeEarly(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // It is open.
  }
}

import { closeSync, existsSync, fsyncSync, openSync, readSync, renameSync, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import Database from "better-sqlite3";

/** Fails unless the file is a whole SQLite database whose schema can be read. */
export async function checkDatabaseFile(file: string): Promise<void> {
  // SQLite takes an empty file for an empty database.
  const handle = await open(file);
  try {
    const { buffer } = await handle.read(Buffer.alloc(16), 0, 16, 0);
    if (buffer.toString("latin1") !== "SQLite format 3\0") throw new Error("The file is not a SQLite database");
  } finally {
    await handle.close();
  }
  const database = new Database(file, { fileMustExist: true });
  try {
    database.prepare("SELECT name FROM sqlite_schema").all();
  } finally {
    database.close();
  }
}

/** Makes sure that the file's content survives a power cut, so that it may take another file's place. */
export async function flushToDisk(file: string): Promise<void> {
  const handle = await open(file, "r+");
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** The same for whoever must not let anybody else come in between. */
export function flushToDiskAtOnce(file: string): void {
  const handle = openSync(file, "r+");
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/**
 * Makes a copy known as one that the server has never opened: it is in the engine's mode without a log of its own (the "-wal"
 * file), which the server's databases leave when they are opened for the first time.
 */
export function markAsUnopened(file: string): void {
  const database = new Database(file, { fileMustExist: true });
  try {
    database.pragma("journal_mode = DELETE");
  } finally {
    database.close();
  }
}

/**
 * After a crash the log holds what was written last. Beside a copy that somebody has put in the database's place, it is that of the
 * former file, and the engine would play it into the copy.
 */
export function putLogAside(file: string): void {
  if (!existsSync(`${file}-wal`)) return;
  const target = `${nameAside(file)}-wal`;
  console.warn("The log does not belong to the database and is put aside:", target);
  renameSync(`${file}-wal`, target);
  rmSync(`${file}-shm`, { force: true });
}

/** For what has to leave a database's place, but may hold somebody's notes. */
export function nameAside(file: string): string {
  const time = new Date().toISOString().slice(0, 19).replaceAll(":", "-");
  return file.replace(/\.db$/, ` until ${time}.db`);
}

/** Two bytes of the file's head tell the mode. They are 2 on the disk before there is a log, and until that is folded in. */
export function isUnopened(file: string): boolean {
  const head = Buffer.alloc(20);
  const handle = openSync(file, "r");
  try {
    return readSync(handle, head, 0, 20, 0) === 20 && head[18] === 1 && head[19] === 1;
  } finally {
    closeSync(handle);
  }
}

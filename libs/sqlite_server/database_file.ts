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

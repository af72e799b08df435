import { createWriteStream } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { setTimeout as sleep } from "node:timers/promises";
import type { SQLiteDatabaseDirectory } from "./database_directory.ts";
import { checkDatabaseFile, flushToDisk } from "./database_file.ts";

const DOWNLOAD_ATTEMPTS = 5;

/**
 * Puts a downloaded database in the place of the present one, which stays untouched until the whole download has been checked. The address
 * gives access to all notes in it: it may appear in no log and in no message.
 */
export async function replaceDatabaseFile(
  databases: SQLiteDatabaseDirectory,
  name: string,
  signedURL: string,
): Promise<void> {
  try {
    // Closing it afterwards folds its log (the "-wal" file) into it.
    databases.getDb(name);
  } catch (error) {
    console.warn("The database to be replaced cannot be opened", name, error);
  }
  await databases.whileClosed(name, async () => {
    const file = databases.getDbFilePath(name);
    const temporaryFile = `${file}.tmp-${Date.now()}`;
    try {
      console.log("Downloading database", name);
      await retryNTimes(DOWNLOAD_ATTEMPTS, () => downloadDatabase(signedURL, temporaryFile));
      // A log that is left over would be replayed over the new file.
      for (const suffix of ["-wal", "-shm"]) await rm(file + suffix, { force: true });
      await rename(temporaryFile, file);
      console.log("Done writing file", file);
    } finally {
      await rm(temporaryFile, { force: true });
    }
  });
  databases.getDb(name);
}

async function downloadDatabase(signedURL: string, target: string): Promise<void> {
  if (!URL.canParse(signedURL)) throw new Error("The address of the database is not valid");
  const response = await fetch(signedURL);
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`HTTP ${response.status}: ${response.statusText}`);
  }
  if (!response.body) throw new Error("Missing response body when downloading database");
  await pipeline(Readable.fromWeb(response.body as ReadableStream), createWriteStream(target));
  await checkDatabaseFile(target);
  await flushToDisk(target);
}

/** Waits 1, 2, 4 and then 8 seconds between the attempts, never more than 10. */
async function retryNTimes<T>(attempts: number, step: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await step();
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      console.warn(`Attempt ${attempt}/${attempts} failed:`, message);
      if (attempt >= attempts) throw new Error(`Failed after ${attempts} attempts. Last error: ${message}`);
      const delay = Math.min(1000 * 2 ** (attempt - 1), 10_000);
      console.log(`Retrying in ${delay}ms...`);
      await sleep(delay);
    }
  }
}

import { constants, existsSync } from "node:fs";
import { access, copyFile, mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { isNotedInFormerHome, type NotedFolder } from "#libs/shared/moved_home.ts";

export const DATABASE_FILE = "kessaro.db";
const LOCAL_KNOWLEDGE_BASE = "kessaro-local";
const BROWSER_DATABASE = "kessaro-browser";

/**
 * The folder that holds a knowledge base's database and its backups, as the SQLite server finds it: the user may have chosen
 * another one for a knowledge base that lives on this computer only. `rootFolder` holds all others.
 */
export async function getDatabasePath(rootFolder: string, databaseName: string): Promise<string> {
  const usualFolder = path.join(rootFolder, databaseName.replace(/[\s/]/g, "_"));
  if (!databaseName.startsWith(LOCAL_KNOWLEDGE_BASE)) return usualFolder;
  const id = databaseName.replace("kessaro-", "");
  const listed = (await readLocalKnowledgeBases(rootFolder)).find((entry) => entry._id === id);
  if (!listed?.directory || (isNotedInFormerHome(listed, usualFolder) && existsSync(usualFolder))) return usualFolder;
  return listed.directory;
}

export async function readLocalKnowledgeBases(rootFolder: string): Promise<({ _id: string } & NotedFolder)[]> {
  const settings = path.join(rootFolder, BROWSER_DATABASE, DATABASE_FILE);
  const rows = await readColumn<string>(settings, "SELECT doc FROM local_stored_data");
  return rows.map((row) => JSON.parse(row)).find(({ key }) => key === "localKnowledgeBases")?.value ?? [];
}

/** Each note names its knowledge base, and so do those that the program brings along. */
export async function readOwner(databaseFile: string): Promise<string | undefined> {
  if (!existsSync(databaseFile)) return undefined;
  const query = "SELECT doc ->> '$.owner' FROM quanta LIMIT 1";
  const canWrite = await access(path.dirname(databaseFile), constants.W_OK).then(
    () => true,
    () => false,
  );
  if (canWrite) return (await readColumn<string>(databaseFile, query))[0];
  // The engine wants to make files beside a database, also to read it.
  const folder = await mkdtemp(path.join(os.tmpdir(), "kessaro-read-"));
  try {
    const copy = path.join(folder, DATABASE_FILE);
    await copyFile(databaseFile, copy);
    return (await readColumn<string>(copy, query))[0];
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readColumn<Value>(databaseFile: string, query: string): Promise<Value[]> {
  const { default: Database } = await import("better-sqlite3");
  const database = new Database(databaseFile, { readonly: true });
  try {
    return database.prepare(query).pluck().all() as Value[];
  } finally {
    // An open reader would hold up the server when it replaces the file.
    database.close();
  }
}

import { existsSync } from "node:fs";
import path from "node:path";
import { isNotedInFormerHome } from "#libs/shared/moved_home.ts";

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
  const chosen = (await readLocalKnowledgeBases(rootFolder)).find((entry) => entry._id === id)?.directory;
  return !chosen || (isNotedInFormerHome(chosen, usualFolder) && existsSync(usualFolder)) ? usualFolder : chosen;
}

export async function readLocalKnowledgeBases(rootFolder: string): Promise<{ _id: string; directory?: string }[]> {
  const { default: Database } = await import("better-sqlite3");
  const database = new Database(path.join(rootFolder, BROWSER_DATABASE, "kessaro.db"), { readonly: true });
  try {
    const rows = database.prepare("SELECT doc FROM local_stored_data").pluck().all() as string[];
    return rows.map((row) => JSON.parse(row)).find(({ key }) => key === "localKnowledgeBases")?.value ?? [];
  } finally {
    // An open reader would hold up the server when it replaces the file.
    database.close();
  }
}

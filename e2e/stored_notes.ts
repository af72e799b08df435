import { readdirSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";

/** The folder of the one knowledge base that a new installation has. */
export function notesFolderIn(homeFolder: string): string {
  const folder = path.join(homeFolder, "kessaro");
  return path.join(folder, readdirSync(folder).find((name) => name.startsWith("kessaro-local"))!);
}

/** How the text of each note begins, by its id, as it is on the disk. Fails when the file is damaged. */
export function storedTexts(homeFolder: string): Map<string, string> {
  return readDatabase(path.join(notesFolderIn(homeFolder), "kessaro.db"), (database) => {
    const health = database.pragma("integrity_check", { simple: true });
    if (health !== "ok") throw new Error(`The database is damaged: ${health}`);
    return new Map(database.prepare("SELECT _id, doc ->> '$.key[0]' FROM quanta").raw().all() as [string, string][]);
  });
}

/** The first value of each row. */
export function storedColumn<Value>(file: string, sql: string): Value[] {
  return readDatabase(file, (database) => database.prepare(sql).pluck().all() as Value[]);
}

export function readDatabase<T>(file: string, read: (database: Database.Database) => T): T {
  const database = new Database(file, { readonly: true });
  try {
    return read(database);
  } finally {
    database.close();
  }
}

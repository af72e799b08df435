import { copyFileSync, rmSync } from "node:fs";
import Database from "better-sqlite3";
import { nameAside } from "./database_file.ts";

/** Of tables that are read no more. */
const UNREADABLE = "unreadable_rows";
/** An engine that can't read a page of rows doesn't say how many rows stand there. */
const LONGEST_GAP = 300_000;

/**
 * Makes the indexes anew. Where rows themselves are damaged, all others are kept, and the damaged file is, too: answers where it lies
 * now, for something is missing then.
 */
export function repairDatabase(file: string, { mayMissRows = false } = {}): string | undefined {
  const damagedFile = makeAnew(file, mayMissRows);
  giveBackPages(file);
  return damagedFile;
}

function makeAnew(file: string, mayMissRows: boolean): string | undefined {
  try {
    rebuildIndexes(file);
    return undefined;
  } catch (error) {
    if (!mayMissRows || !isDamage(error)) throw error;
    const damagedFile = nameAside(file);
    try {
      copyFileSync(file, damagedFile);
      rebuildIndexes(file, damagedFile);
    } catch (reason) {
      rmSync(damagedFile, { force: true });
      throw reason;
    }
    return damagedFile;
  }
}

const isDamage = (error: unknown): boolean =>
  error instanceof Database.SqliteError && error.code.startsWith("SQLITE_CORRUPT");

/**
 * Makes all indexes of a database anew from its rows. The engine's own REINDEX and DROP INDEX first read the pages of the old
 * ones, and fail when one of those is what is damaged. So they are forgotten, and their pages given back afterwards.
 */
function rebuildIndexes(file: string, damagedCopy?: string): void {
  const connection = new Database(file, { fileMustExist: true });
  try {
    connection.unsafeMode(true);
    connection.exec("BEGIN IMMEDIATE");
    forgetDamagedSearch(connection);
    const indexes = connection.prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL");
    const texts = indexes.pluck().all() as string[];
    forget(connection, "type = 'index' AND sql IS NOT NULL");
    connection.exec(`CREATE TABLE IF NOT EXISTS ${UNREADABLE} (place TEXT, _id TEXT, text TEXT)`);
    copyTablesWithDamagedKeys(connection, damagedCopy);
    putUnreadableRowsAside(connection);
    for (const text of texts) connection.exec(text);
    forgetStoredGraph(connection);
    connection.exec("COMMIT");
  } finally {
    connection.close();
  }
}

/** It may still know notes that are missing now, and whatever stands below them would be seen nowhere. It is made anew from the notes. */
function forgetStoredGraph(connection: Database.Database): void {
  const table = connection.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'tiny_graph_metadata'");
  if (table.get()) connection.exec("DELETE FROM tiny_graph_metadata WHERE key = 'storageID'");
}

/** On a full disk the file only stays larger. */
function giveBackPages(file: string): void {
  const connection = new Database(file, { fileMustExist: true });
  try {
    connection.exec("VACUUM");
  } catch (error) {
    if (isDamage(error)) throw error;
    console.warn("The repaired database keeps its unused pages", error);
  } finally {
    connection.close();
  }
}

function forget(connection: Database.Database, condition: string): void {
  connection.pragma("writable_schema = ON");
  connection.exec(`DELETE FROM sqlite_schema WHERE ${condition}`);
  connection.pragma("writable_schema = RESET");
}

/** Of a table with the index of its primary key. */
function isWhole(connection: Database.Database, table: string): boolean {
  try {
    return connection.pragma(`integrity_check("${table}")`, { simple: true }) === "ok";
  } catch {
    return false;
  }
}

/** The search makes its tables, a quarter of the file, from the notes: also anew, once their migrations count as not applied. */
function forgetDamagedSearch(connection: Database.Database): void {
  const tables = connection.prepare(
    "SELECT name FROM sqlite_schema WHERE rootpage > 0 AND tbl_name GLOB 'search_*' AND type = 'table'",
  );
  if ((tables.pluck().all() as string[]).every((table) => isWhole(connection, table))) return;
  forget(connection, "tbl_name GLOB 'search_*'");
  connection.exec("DELETE FROM migrations WHERE name GLOB 'search*'");
}

/**
 * The index of a primary key goes only with its table. While it missed a row, the same note was written a second time: the later
 * one is what the user has seen since.
 */
function copyTablesWithDamagedKeys(connection: Database.Database, damagedCopy?: string): void {
  const tables = connection
    .prepare(`SELECT name, sql FROM sqlite_schema WHERE type = 'table'
      AND name IN (SELECT tbl_name FROM sqlite_schema WHERE type = 'index' AND sql IS NULL)`)
    .all() as { name: string; sql: string }[];
  for (const { name, sql } of tables) {
    if (isWhole(connection, name)) continue;
    connection.exec(`ALTER TABLE "${name}" RENAME TO damaged; ${sql}`);
    if (damagedCopy) copyReadableRows(damagedCopy, name, connection);
    const rows = damagedCopy ? "readable" : "damaged";
    if (sql.includes("doc TEXT")) {
      const latest = `SELECT max(rowid) FROM ${rows} NOT INDEXED GROUP BY _id`;
      connection.exec(`INSERT INTO ${UNREADABLE} SELECT '${name}', _id, doc FROM ${rows} NOT INDEXED
        WHERE rowid NOT IN (${latest})`);
    }
    connection.exec(`INSERT OR REPLACE INTO "${name}" SELECT * FROM ${rows} NOT INDEXED ORDER BY rowid`);
    forget(connection, "tbl_name = 'damaged'");
    connection.exec("DROP TABLE IF EXISTS readable");
  }
}

/** The index of the keys names it, if that is sound. */
function lastPlace(reader: Database.Database, table: string): bigint {
  try {
    return reader.prepare(`SELECT max(+rowid) FROM "${table}"`).pluck().safeIntegers().get() as bigint;
  } catch {
    return 2n ** 63n;
  }
}

/** Around those that can't be read. A connection that writes reads nothing more after the first of them. */
function copyReadableRows(damagedCopy: string, table: string, connection: Database.Database): void {
  connection.exec("CREATE TEMP TABLE readable AS SELECT * FROM damaged WHERE 0");
  const reader = new Database(damagedCopy, { fileMustExist: true });
  try {
    const rows = reader.prepare(`SELECT rowid, * FROM "${table}" NOT INDEXED WHERE rowid >= ? ORDER BY rowid`);
    rows.raw().safeIntegers();
    const write = connection.prepare(`INSERT INTO readable VALUES (${Array(rows.columns().length - 1).fill("?")})`);
    const last = lastPlace(reader, table);
    let numFound = 0;
    for (let place = 0n, gap = 0; place <= last && gap < LONGEST_GAP; place++, gap++) {
      try {
        for (const [rowId, ...values] of rows.iterate(place) as Iterable<[bigint, ...unknown[]]>) {
          write.run(values);
          numFound++;
          place = rowId + 1n;
          gap = 0;
        }
        return;
      } catch (error) {
        if (!isDamage(error)) throw error;
      }
    }
    if (numFound === 0) throw new Error(`Nothing of ${table} can be read`);
  } finally {
    reader.close();
  }
}

/** One document that is no JSON for the engine makes each statement fail that looks into its table. */
function putUnreadableRowsAside(connection: Database.Database): void {
  const tables = connection.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%doc TEXT%'");
  for (const table of tables.pluck().all() as string[]) {
    connection.exec(`INSERT INTO ${UNREADABLE} SELECT '${table}', _id, doc FROM "${table}" WHERE NOT json_valid(doc);
      DELETE FROM "${table}" WHERE NOT json_valid(doc)`);
  }
}

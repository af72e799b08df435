import Database from "better-sqlite3";

/** Of tables that are read no more. */
const UNREADABLE = "unreadable_rows";

/**
 * Makes all indexes of a database anew from its rows. The engine's own REINDEX and DROP INDEX first read the pages of the old
 * ones, and fail when one of those is what is damaged. So they are forgotten, and their pages given back afterwards.
 */
export function rebuildIndexes(file: string): void {
  const connection = new Database(file, { fileMustExist: true });
  try {
    const indexes = connection
      .prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL")
      .all() as { name: string; sql: string }[];
    connection.unsafeMode(true);
    connection.pragma("writable_schema = ON");
    connection.exec("BEGIN IMMEDIATE");
    const forget = connection.prepare("DELETE FROM sqlite_schema WHERE type = 'index' AND name = ?");
    for (const { name } of indexes) forget.run(name);
    connection.pragma("writable_schema = RESET");
    connection.exec(`CREATE TABLE IF NOT EXISTS ${UNREADABLE} (place TEXT, _id TEXT, text TEXT)`);
    copyTablesWithDamagedKeys(connection);
    putUnreadableRowsAside(connection);
    for (const { sql } of indexes) connection.exec(sql);
    connection.exec("COMMIT");
    connection.unsafeMode(false);
    connection.exec("VACUUM");
  } finally {
    connection.close();
  }
}

/**
 * The index of a primary key goes only with its table. While it missed a row, the same note was written a second time: the later
 * one is what the user has seen since.
 */
function copyTablesWithDamagedKeys(connection: Database.Database): void {
  const tables = connection
    .prepare(`SELECT name, sql FROM sqlite_schema WHERE type = 'table'
      AND name IN (SELECT tbl_name FROM sqlite_schema WHERE type = 'index' AND sql IS NULL)`)
    .all() as { name: string; sql: string }[];
  for (const { name, sql } of tables) {
    if (connection.pragma(`integrity_check("${name}")`, { simple: true }) === "ok") continue;
    connection.exec(`ALTER TABLE "${name}" RENAME TO damaged; ${sql}`);
    if (sql.includes("doc TEXT")) {
      const latest = "SELECT max(rowid) FROM damaged NOT INDEXED GROUP BY _id";
      connection.exec(`INSERT INTO ${UNREADABLE} SELECT '${name}', _id, doc FROM damaged NOT INDEXED
        WHERE rowid NOT IN (${latest})`);
    }
    connection.exec(`INSERT OR REPLACE INTO "${name}" SELECT * FROM damaged NOT INDEXED ORDER BY rowid`);
    connection.pragma("writable_schema = ON");
    connection.exec("DELETE FROM sqlite_schema WHERE tbl_name = 'damaged'");
    connection.pragma("writable_schema = RESET");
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

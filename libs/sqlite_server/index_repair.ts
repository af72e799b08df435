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
    putUnreadableRowsAside(connection);
    for (const { sql } of indexes) connection.exec(sql);
    connection.exec("COMMIT");
    connection.unsafeMode(false);
    // Those of primary keys have no statement of their own.
    connection.exec("VACUUM; REINDEX");
  } finally {
    connection.close();
  }
}

/** One document that is no JSON for the engine makes each statement fail that looks into its table. */
function putUnreadableRowsAside(connection: Database.Database): void {
  const tables = connection.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%doc TEXT%'");
  connection.exec(`CREATE TABLE IF NOT EXISTS ${UNREADABLE} (place TEXT, _id TEXT, text TEXT)`);
  for (const table of tables.pluck().all() as string[]) {
    connection.exec(`INSERT INTO ${UNREADABLE} SELECT '${table}', _id, doc FROM "${table}" WHERE NOT json_valid(doc);
      DELETE FROM "${table}" WHERE NOT json_valid(doc)`);
  }
}

/*
 * Each test builds a small database in a temporary folder, spoils it, closes it, runs
 * repairDatabase on the file and then looks at the result through a new connection. The first
 * spoils one document, the other two overwrite whole pages with the byte 0xfe. Page numbers have
 * to be read from dbstat while the database is still sound, and the connection has to be closed
 * before the bytes are written or the repair begins. Each folder is removed only when its test
 * gets to the end.
 */
import { closeSync, mkdtempSync, openSync, readdirSync, rmSync, writeSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { repairDatabase } from "./index_repair.ts";

test("a repair keeps what the engine can't read out of the way of all else", () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-repair-"));
  const file = path.join(folder, "kessaro.db");
  // SQLite's JSON functions accept at most 1000 levels of nesting, so 1100 make this valid JSON
  // malformed for the engine.
  const deep = `{"key":${"[".repeat(1100)}${"]".repeat(1100)}}`;
  const open = new Database(file);
  open.exec("CREATE TABLE user_data (_id TEXT PRIMARY KEY NOT NULL, x INTEGER, doc TEXT NOT NULL)");
  open.exec("CREATE INDEX user_data_x ON user_data (x) WHERE x IS NOT NULL");
  const insert = open.prepare("INSERT INTO user_data VALUES (?, 1, ?)");
  for (const [id, doc] of Object.entries({ a: '{"key":"first"}', b: deep, c: '{"key":"last"}' })) insert.run(id, doc);
  const keys = (database: Database.Database) =>
    database.prepare("SELECT doc ->> '$.key' FROM user_data WHERE x = 1 ORDER BY _id").pluck().all();
  expect(() => keys(open)).toThrow("malformed JSON");
  open.close();
  // A second one finds nothing more to do.
  for (const _ of ["first", "second"]) repairDatabase(file);
  const repaired = new Database(file);
  expect(keys(repaired)).toEqual(["first", "last"]);
  // Exactly one row also proves that the second repair didn't put the same document aside again.
  expect(repaired.prepare("SELECT * FROM unreadable_rows").all()).toEqual([
    { place: "user_data", _id: "b", text: deep },
  ]);
  repaired.close();
  rmSync(folder, { recursive: true });
});

test("a damaged index of ids costs no note, nor what was written while it missed one, and a damaged search begins anew", () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-repair-"));
  const file = path.join(folder, "kessaro.db");
  const open = new Database(file);
  // Without a primary key at first, so that note0 can be written twice: as row 1 and as row 1001.
  open.exec("CREATE TABLE quanta (_id TEXT, doc TEXT NOT NULL)");
  const write = open.prepare("INSERT INTO quanta VALUES (?, ?)");
  const texts = Array.from({ length: 1000 }, (_, index) => [`note${index}`, `{"key":${index}}`] as const);
  open.transaction(() => {
    for (const row of [...texts, ["note0", '{"key":"later"}']]) write.run(row);
  })();
  // An index of ids without the first row, as a primary key's is when a page was lost.
  open.exec("CREATE INDEX keys ON quanta (_id) WHERE rowid > 1");
  open.exec(`CREATE VIRTUAL TABLE search_text USING fts5 (words); INSERT INTO search_text VALUES ('some words');
    CREATE TABLE migrations (name TEXT); INSERT INTO migrations VALUES ('local_tables'), ('search'), ('search, later')`);
  // Picks the leaf with the highest page number in the table or index of that name.
  const pageOf = (name: string) =>
    open.prepare("SELECT max(pageno) FROM dbstat WHERE name = ? AND pagetype = 'leaf'").pluck().get(name) as number;
  const pages = [pageOf("keys"), pageOf("search_text_data")];
  open.unsafeMode(true);
  open.pragma("writable_schema = ON");
  // Turns the ordinary index into what the engine takes for the primary key's own: the name it
  // expects, and no SQL text. The repair can't simply create such an index again, so it has to
  // copy the table.
  open.exec(`UPDATE sqlite_schema SET sql = replace(sql, '_id TEXT', '_id TEXT PRIMARY KEY') WHERE name = 'quanta';
    UPDATE sqlite_schema SET sql = NULL, name = 'sqlite_autoindex_quanta_1' WHERE name = 'keys'`);
  open.close();
  const handle = openSync(file, "r+");
  // Pages count from 1, so page 3 begins at byte 4096 * 2 = 8192.
  for (const page of pages) writeSync(handle, Buffer.alloc(4096, 0xfe), 0, 4096, 4096 * (page - 1));
  closeSync(handle);

  repairDatabase(file);
  const repaired = new Database(file);
  expect(repaired.pragma("integrity_check", { simple: true })).toBe("ok");
  const found = repaired.prepare("SELECT _id, doc FROM quanta").raw().all();
  expect(Object.fromEntries(found as [string, string][])).toEqual({
    ...Object.fromEntries(texts),
    note0: '{"key":"later"}',
  });
  // Of the two rows of note0 the one with the higher rowid stays in the table, and the earlier
  // text is put aside.
  expect(repaired.prepare("SELECT text FROM unreadable_rows").pluck().all()).toEqual(['{"key":0}']);
  // Both names that begin with "search" are gone, so these migrations count as not applied.
  expect(repaired.prepare("SELECT name FROM migrations").pluck().all()).toEqual(["local_tables"]);
  expect(repaired.prepare("SELECT name FROM sqlite_schema WHERE name LIKE 'search%'").all()).toEqual([]);
  repaired.close();
  rmSync(folder, { recursive: true });
});

test("notes around damaged pages are kept, and so is the damaged file; the stored graph, which knows the others, isn't", () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-repair-"));
  const file = path.join(folder, "kessaro.db");
  const open = new Database(file);
  open.pragma("journal_mode = WAL");
  open.exec(`CREATE TABLE quanta (_id TEXT PRIMARY KEY NOT NULL, doc TEXT NOT NULL);
    CREATE TABLE tiny_graph_metadata (key TEXT PRIMARY KEY NOT NULL, value);
    INSERT INTO tiny_graph_metadata VALUES ('storageID', '1'), ('migrated', 'true')`);
  const write = open.prepare("INSERT INTO quanta VALUES (?, ?)");
  open.transaction(() => {
    for (let index = 0; index < 5000; index++) write.run(`note${index}`, `{"key":"${"x".repeat(index % 500)}"}`);
  })();
  // Ordered by path, the leaves follow the order of the rows, so neighbours in this list hold
  // neighbouring rows.
  const leaves = open.prepare("SELECT pageno FROM dbstat WHERE name = 'quanta' AND pagetype = 'leaf' ORDER BY path");
  const pages = leaves.pluck().all() as number[];
  open.close();
  const handle = openSync(file, "r+");
  // One, two in a row, and the last.
  for (const page of [pages[10], pages[100], pages[101], pages.at(-1)])
    writeSync(handle, Buffer.alloc(4096, 0xfe), 0, 4096, 4096 * (page! - 1));
  closeSync(handle);

  // The failed attempt never commits, which leaves the file as it was for the next call.
  expect(() => repairDatabase(file)).toThrow("malformed");
  const damagedFile = repairDatabase(file, { mayMissRows: true })!;
  expect(readdirSync(folder).sort()).toEqual([path.basename(damagedFile), "kessaro.db"].sort());
  const repaired = new Database(file);
  expect(repaired.pragma("integrity_check", { simple: true })).toBe("ok");
  const kept = repaired.prepare("SELECT count(*) FROM quanta").pluck().get();
  const perPage = 5000 / pages.length;
  // Four pages are lost, but short documents stand closer together than long ones, so twice the
  // average is allowed. With 400 leaves it would be 12.5 rows a page, and more than 4900 would
  // have to remain.
  expect(kept).toBeGreaterThan(5000 - 8 * perPage);
  expect(kept).toBeLessThan(5000);
  expect(repaired.prepare("SELECT key FROM tiny_graph_metadata").pluck().all()).toEqual(["migrated"]);
  repaired.close();
  rmSync(folder, { recursive: true });
});

import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { rebuildIndexes } from "./index_repair.ts";

test("a repair keeps what the engine can't read out of the way of all else", () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-repair-"));
  const file = path.join(folder, "kessaro.db");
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
  for (const _ of ["first", "second"]) rebuildIndexes(file);
  const repaired = new Database(file);
  expect(keys(repaired)).toEqual(["first", "last"]);
  expect(repaired.prepare("SELECT * FROM unreadable_rows").all()).toEqual([
    { place: "user_data", _id: "b", text: deep },
  ]);
  repaired.close();
  rmSync(folder, { recursive: true });
});

/*
 * Makes a small database on the disk, takes its bytes into memory, and reads them back as a backup
 * by the names that a JSON backup uses.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { engineInNode } from "../anki/test_packages.ts";
import { DatabaseBackup } from "./database_backup.ts";

test("a copy of a database is read under the names of a JSON backup", async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-backup-"));
  const file = path.join(folder, "kessaro.db");
  const made = new Database(file);
  // The mode is noted in the head of the file and stays there after closing, which is what the
  // backup has to get past.
  made.pragma("journal_mode = WAL");
  made.exec("CREATE TABLE quanta (_id TEXT PRIMARY KEY, x INTEGER, doc TEXT)");
  const insert = made.prepare("INSERT INTO quanta VALUES (?, ?, ?)");
  // One more than the 500 of a batch, so that the last note comes with a second query.
  const ids = Array.from({ length: 501 }, (_, i) => `n${1000 + i}`);
  for (const _id of ids) insert.run(_id, 4, JSON.stringify({ _id, key: [_id] }));
  made.close();
  const content = readFileSync(file);
  const read = (start: number, end: number) => new Uint8Array(content.subarray(start, end));
  const backup = await DatabaseBackup.open({ size: content.length, read }, engineInNode());
  rmSync(folder, { recursive: true });

  expect(["zib.json", "cards.json"].map((name) => backup.has(name))).toEqual([true, false]);
  const notes = await backup.allDocuments("zib.json");
  expect(notes.map(({ _id }) => _id)).toEqual(ids);
  expect(notes[0]).toEqual({ _id: "n1000", key: ["n1000"], x: 4 });
  expect(await backup.allDocuments("user_data.json")).toEqual([]);
});

/*
 * Runs the search for the notes against real folders, renames and SQLite files; only the console
 * is replaced. Each test lays out a fresh home folder, lets `find` act on it, and then compares
 * the answer with what lies on the disk, since `find` moves folders while it searches.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findNotesHome } from "./notes_home.ts";

let home: string;
beforeEach(() => {
  home = mkdtempSync(path.join(os.tmpdir(), "kessaro-home-"));
  for (const level of ["log", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

const inHome = (...names: string[]) => path.join(home, ...names);
const beside = () => inHome("kessaro-notes");
const find = () => findNotesHome(home, "kessaro");
const notes = ["deleted-kessaro-local-b", "kessaro-browser", "kessaro-local-a"];

/** With the list of knowledge bases, which names their places. */
function makeNotes(folder: string, directories: Record<string, string> = {}): void {
  // The name alone is not enough: for the two folders without a database, `backups` is what makes
  // them count as knowledge bases.
  for (const name of notes) mkdirSync(path.join(folder, name, "backups"), { recursive: true });
  const database = new Database(path.join(folder, "kessaro-browser", "kessaro.db"));
  const value = Object.entries(directories).map(([_id, directory]) => ({ _id, directory }));
  database.exec("CREATE TABLE local_stored_data (doc)");
  database
    .prepare("INSERT INTO local_stored_data VALUES (?)")
    .run(JSON.stringify({ key: "localKnowledgeBases", value }));
  database.close();
}
function makeClone(): void {
  mkdirSync(inHome("kessaro", "kessaro-website"), { recursive: true });
  writeFileSync(inHome("kessaro", "package.json"), "{}");
}

test("notes lie in their usual folder, without a clone there", async () => {
  expect(await find()).toBe(home);
  makeNotes(inHome("kessaro"));
  expect([await find(), existsSync(beside())]).toEqual([home, false]);
});

test("notes in a clone move beside it, and are found there when the clone is gone", async () => {
  makeClone();
  // `local-a` in a folder named `kessaro-local-a` is the usual place for that id, so it does not
  // count as chosen by hand and moves too.
  makeNotes(inHome("kessaro"), { "local-a": inHome("kessaro", "kessaro-local-a") });
  expect([await find(), readdirSync(inHome("kessaro-notes", "kessaro")).sort()]).toEqual([beside(), notes]);
  // `kessaro-website` has neither `backups` nor a database, so its name alone does not move it.
  // The lock file is gone as well.
  expect(readdirSync(inHome("kessaro")).sort()).toEqual(["kessaro-website", "package.json"]);
  expect(await find()).toBe(beside());
  rmSync(inHome("kessaro"), { recursive: true });
  expect(await find()).toBe(beside());
});

test("a place that somebody has chosen stays where the list of knowledge bases names it", async () => {
  makeClone();
  // The id `local-c` would give `kessaro-local-c`; the differing name marks the folder as chosen.
  makeNotes(inHome("kessaro"), { "local-c": inHome("kessaro", "kessaro-thesis") });
  mkdirSync(inHome("kessaro", "kessaro-thesis", "backups"), { recursive: true });
  expect([await find(), existsSync(inHome("kessaro", "kessaro-thesis"))]).toEqual([beside(), true]);
});

test.each<[string, () => unknown]>([
  [
    "another copy of the application has them open",
    () => {
      const other = new Database(inHome("kessaro", "kessaro.lock"));
      // Held until `end` runs, so `find` waits out its second for the lock and gives up before the
      // first rename.
      other.exec("BEGIN EXCLUSIVE");
      return () => void other.close();
    },
  ],
  ["one of them is a link", () => symlinkSync("../elsewhere", inHome("kessaro", "kessaro-local-z"))],
  [
    "the last of them cannot be moved",
    () => {
      mkdirSync(inHome("kessaro-notes"));
      writeFileSync(inHome("kessaro-notes", "kessaro"), "in the way");
    },
  ],
])("all notes stay in the clone when %s", async (_name, hinder) => {
  makeClone();
  makeNotes(inHome("kessaro"));
  // Where the link of the second case leads. It needs `backups`: a link to nothing would be passed
  // over, and the other notes would move.
  mkdirSync(inHome("elsewhere", "backups"), { recursive: true });
  const end = hinder();
  expect(await find()).toBe(home);
  if (typeof end === "function") end();
  expect(readdirSync(inHome("kessaro"))).toEqual(expect.arrayContaining(notes));
});

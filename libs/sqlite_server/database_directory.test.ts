import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NOTES_CHANGED, NOTES_IN_USE } from "#libs/shared/sqlite_wire.ts";
import { SQLiteDatabaseDirectory } from "./database_directory.ts";
import { markAsUnopened } from "./database_file.ts";

const sendErrorToRenderer = vi.hoisted(() => vi.fn());
vi.mock("./parent_process.ts", () => ({ sendErrorToRenderer }));
/** Nothing keeps whoever runs the tests from writing, perhaps. */
const disk = vi.hoisted(() => ({ isProtected: false }));
vi.mock("./protected_folder.ts", async (load) => {
  const original = await load<typeof import("./protected_folder.ts")>();
  return { ...original, takesFiles: (file: string) => !disk.isProtected && original.takesFiles(file) };
});

let root: string;
let databases: SQLiteDatabaseDirectory;
beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-databases-"));
  databases = new SQLiteDatabaseDirectory(root);
});
afterEach(() => {
  databases.closeAll();
  rmSync(root, { recursive: true });
});

test.each([
  ["kessaro-my kb/2", "kessaro-my_kb_2"],
  ["kessaro-local-listed", "../chosen"],
  ["kessaro-local-without-folder", "kessaro-local-without-folder"],
  ["kessaro-local-unlisted", "kessaro-local-unlisted"],
])("%s lies in %s", (name, folder) => {
  const browserStore = databases.getDb("kessaro-browser");
  browserStore.exec("CREATE TABLE local_stored_data (doc TEXT)");
  const value = [{ _id: "local-listed", directory: path.join(root, "../chosen") }, { _id: "local-without-folder" }];
  const insert = browserStore.prepare("INSERT INTO local_stored_data VALUES (?)");
  for (const key of ["other", "localKnowledgeBases"]) insert.run(JSON.stringify({ key, value }));
  expect(databases.getDbFilePath(name)).toBe(path.join(root, folder, "kessaro.db"));
});

test("a knowledge base is found after its home folder was moved or copied", () => {
  const copied = new SQLiteDatabaseDirectory(path.join(root, "new home", "kessaro"));
  const former = path.join(root, "old home", "kessaro", "kessaro-local-1");
  copied.getDb("kessaro-browser").exec("CREATE TABLE local_stored_data (doc TEXT)");
  const doc = JSON.stringify({ key: "localKnowledgeBases", value: [{ _id: "local-1", directory: former }] });
  copied.getDb("kessaro-browser").prepare("INSERT INTO local_stored_data VALUES (?)").run(doc);
  expect(copied.getDatabasePath("kessaro-local-1")).toBe(former);
  const folder = path.join(root, "new home", "kessaro", "kessaro-local-1");
  mkdirSync(folder);
  expect(copied.getDatabasePath("kessaro-local-1")).toBe(folder);
  // Somebody has moved the notes there, and left the rest of the folder.
  const choose = "UPDATE local_stored_data SET doc = json_set(doc, '$.value[0].isChosenFolder', json('true'))";
  copied.getDb("kessaro-browser").exec(choose);
  expect(copied.getDatabasePath("kessaro-local-1")).toBe(former);
  copied.closeAll();
});

test.each([
  ["", "DatabaseName could not be undefined"],
  ["..", "Invalid database name: .."],
  ["kessaro-local-1", "Cannot open local knowledge base: kessaro-local-1 Error: no such table: local_stored_data"],
])("no folder for %j", (name, message) => {
  expect(() => databases.getDbFilePath(name)).toThrow(message);
});

const readNotes = (name: string) => databases.getDb(name).prepare("SELECT text FROM notes").pluck().all();

test("notes on a protected disk are read on while it is away, and written once it is back", () => {
  databases.getDb("kessaro-a").exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");
  databases.closeDb("kessaro-a");
  disk.isProtected = true;
  const add = () => databases.getDb("kessaro-a").exec("INSERT INTO notes VALUES ('added')");
  expect(add).toThrow("readonly database");
  disk.isProtected = false;
  renameSync(path.join(root, "kessaro-a"), path.join(root, "away"));
  expect(readNotes("kessaro-a")).toEqual(["kept"]);
  expect(existsSync(path.join(root, "kessaro-a"))).toBe(false);
  renameSync(path.join(root, "away"), path.join(root, "kessaro-a"));
  add();
  expect(readNotes("kessaro-a")).toEqual(["kept", "added"]);
});

/** As the page makes a knowledge base. */
function makeKnowledgeBase(): string {
  databases.getDb("kessaro-browser").exec("CREATE TABLE local_stored_data (doc TEXT)");
  const folder = path.join(root, "kessaro-local-1");
  mkdirSync(folder);
  writeFileSync(path.join(folder, "kessaro.db.new"), "");
  return folder;
}

test.each([
  ["a folder that was moved away", "folder of", (folder: string) => renameSync(folder, `${folder} moved`)],
  [
    "a file in the place of its folder",
    "folder of",
    (folder: string) => {
      renameSync(folder, `${folder} moved`);
      writeFileSync(folder, "");
    },
  ],
  ["an empty folder", "file of", (folder: string) => rmSync(path.join(folder, "kessaro.db"))],
  ["an empty file", "file of", (folder: string) => writeFileSync(path.join(folder, "kessaro.db"), "")],
  [
    "only the engine's log",
    "file of",
    (folder: string) => renameSync(path.join(folder, "kessaro.db"), path.join(folder, "kessaro.db-wal")),
  ],
])("a knowledge base with %s is not made anew", (_, missing, lose) => {
  const folder = makeKnowledgeBase();
  databases.getDb("kessaro-local-1").exec("CREATE TABLE notes (text)");
  databases.closeDb("kessaro-local-1");
  lose(folder);
  const left = readdirSync(root, { recursive: true });
  expect(() => databases.getDb("kessaro-local-1")).toThrow(missing);
  expect(readdirSync(root, { recursive: true })).toEqual(left);
});

test("nothing is made in the place of the folder of all databases while that is moved away", () => {
  databases.getDb("kessaro-a").exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('a')");
  renameSync(root, `${root} moved`);
  for (const name of ["kessaro-a", "kessaro-a", "kessaro-b"])
    expect(() => databases.getDb(name)).toThrow(`is missing: "${root}"`);
  renameSync(`${root} moved`, root);
  expect(databases.getDb("kessaro-a").prepare("SELECT text FROM notes").pluck().all()).toEqual(["a"]);
});

test.each([
  ["its folder is deleted", (folder: string) => rmSync(folder, { recursive: true })],
  ["its file is deleted", (folder: string) => rmSync(path.join(folder, "kessaro.db"))],
  ["its file is renamed", (folder: string) => renameSync(path.join(folder, "kessaro.db"), path.join(folder, "old.db"))],
])("an open database has all rows when %s", (_, lose) => {
  const connection = databases.getDb("kessaro-a");
  connection.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('a')");
  lose(path.dirname(connection.name));
  databases.getDb("kessaro-a").exec("INSERT INTO notes VALUES ('b')");
  databases.closeDb("kessaro-a");
  expect(databases.getDb("kessaro-a").prepare("SELECT text FROM notes").pluck().all()).toEqual(["a", "b"]);
});

test("only an open database can be deleted, and what is written next is kept", () => {
  databases.getDb("kessaro-a").exec("CREATE TABLE notes (text)");
  databases.closeDb("kessaro-a");
  databases.deleteDatabase("kessaro-a");
  expect(readNotes("kessaro-a")).toEqual([]);
  databases.deleteDatabase("kessaro-a");
  databases.getDb("kessaro-a").exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('new')");
  databases.closeDb("kessaro-a");
  expect(readNotes("kessaro-a")).toEqual(["new"]);
});

test("a file that is put in the place of an open database is kept beside it, and the user is told", () => {
  const connection = databases.getDb("kessaro-a");
  connection.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('a')");
  const other = path.join(root, "other.db");
  new Database(other).exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('other')").close();
  renameSync(other, connection.name);
  expect(readNotes("kessaro-a")).toEqual(["a"]);
  const [aside] = readdirSync(path.dirname(connection.name)).filter((name) => name.startsWith("kessaro until"));
  const kept = path.join(path.dirname(connection.name), aside);
  expect(new Database(kept).prepare("SELECT text FROM notes").pluck().all()).toEqual(["other"]);
  expect(sendErrorToRenderer).toHaveBeenCalledWith(expect.stringContaining(kept));
});

test("what a crash has left in the log stays with its database, and is not played into a backup in its place", async () => {
  const connection = databases.getDb("kessaro-a");
  connection.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('old')");
  connection.pragma("wal_checkpoint(TRUNCATE)");
  const backup = path.join(root, "backup.db");
  await connection.backup(backup);
  markAsUnopened(backup);
  connection.exec("CREATE TABLE more (text); INSERT INTO notes VALUES ('last minute')");
  const crashed = ["kessaro-copied", "kessaro-restored"].map((name) => {
    const folder = path.join(root, name);
    mkdirSync(folder);
    for (const rest of ["", "-wal"]) copyFileSync(connection.name + rest, path.join(folder, `kessaro.db${rest}`));
    return folder;
  });
  copyFileSync(backup, path.join(crashed[1], "kessaro.db"));

  expect(readNotes("kessaro-copied")).toEqual(["old", "last minute"]);
  expect(readNotes("kessaro-restored")).toEqual(["old"]);
  expect(readdirSync(crashed[1])).toContainEqual(expect.stringMatching(/^kessaro until .+\.db-wal$/));

  // From now on it has a log of its own.
  databases.getDb("kessaro-restored").exec("INSERT INTO notes VALUES ('new')");
  const again = path.join(root, "kessaro-again");
  mkdirSync(again);
  for (const rest of ["", "-wal"])
    copyFileSync(path.join(crashed[1], `kessaro.db${rest}`), `${again}/kessaro.db${rest}`);
  expect(readNotes("kessaro-again")).toEqual(["old", "new"]);
});

test("a folder of databases is for one server at a time", () => {
  databases.getDb("kessaro-a");
  const other = new SQLiteDatabaseDirectory(root);
  expect(() => other.getDb("kessaro-a")).toThrow(NOTES_IN_USE);
  databases.closeAll();
  expect(other.getDb("kessaro-a").open).toBe(true);
  other.closeAll();
});

test("a knowledge base in the lists of two home folders is for one server at a time, and what one writes the other reads anew", () => {
  const folder = makeKnowledgeBase();
  databases.getDb("kessaro-local-1").exec("CREATE TABLE notes (text)");
  const other = new SQLiteDatabaseDirectory(path.join(root, "other home"));
  other.getDb("kessaro-browser").exec("CREATE TABLE local_stored_data (doc TEXT)");
  const value = [{ _id: "local-1", directory: folder, isChosenFolder: true }];
  const doc = JSON.stringify({ key: "localKnowledgeBases", value });
  other.getDb("kessaro-browser").prepare("INSERT INTO local_stored_data VALUES (?)").run(doc);
  const add = (to: SQLiteDatabaseDirectory, text: string) => {
    to.admitReader("window", "kessaro-local-1");
    to.getDb("kessaro-local-1").exec(`INSERT INTO notes VALUES ('${text}')`);
  };

  expect(() => add(other, "refused")).toThrow(NOTES_IN_USE);
  databases.closeDb("kessaro-local-1");
  add(other, "a");
  expect(() => add(databases, "refused")).toThrow(NOTES_IN_USE);
  other.leaveUnused("kessaro-local-1");
  add(databases, "b");
  databases.closeDb("kessaro-local-1");
  expect(() => add(other, "unread")).toThrow(NOTES_CHANGED);
  expect(other.getDb("kessaro-local-1").prepare("SELECT text FROM notes").pluck().all()).toEqual(["a", "b"]);
  other.closeAll();
});

test.skipIf(process.platform !== "linux").each([
  ["goes on", "unchanged", undefined],
  ["is read anew", "changed", "kessaro.db"],
  ["is read anew", "changed by a computer from which it was torn too", "kessaro.db-wal"],
])("an open database %s when its drive has gone and come back %s", (_, _state, changed) => {
  databases.getDb("kessaro-a").exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('a')");
  databases.admitReader("window", "kessaro-a");
  // What was opened before gives nothing any more.
  for (const handle of readdirSync("/proc/self/fd")) {
    if (!existsSync(`/proc/self/fd/${handle}`)) continue;
    const file = readlinkSync(`/proc/self/fd/${handle}`);
    if (!file.startsWith(path.join(root, "kessaro-a")) || file.endsWith("-shm")) continue;
    closeSync(Number(handle));
    expect(openSync("/dev/null", "r")).toBe(Number(handle));
  }
  if (changed) utimesSync(path.join(root, "kessaro-a", changed), 1, 1);
  databases.getDb("kessaro-a").exec("INSERT INTO notes VALUES ('b')");
  expect(readNotes("kessaro-a")).toEqual(["a", "b"]);
  const goOn = () => databases.admitReader("window", "kessaro-a");
  if (changed) expect(goOn).toThrow(NOTES_CHANGED);
  else goOn();
});

test("an open knowledge base whose folder is moved is not made anew, and goes on once it is back", () => {
  const folder = makeKnowledgeBase();
  databases.getDb("kessaro-local-1").exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('a')");
  renameSync(folder, `${folder} moved`);
  expect(() => databases.getDb("kessaro-local-1")).toThrow(`is missing: "${folder}"`);
  renameSync(`${folder} moved`, folder);
  expect(databases.getDb("kessaro-local-1").prepare("SELECT text FROM notes").pluck().all()).toEqual(["a"]);
});

test("a closed database opens anew, but not once the server ends", () => {
  const first = databases.getDb("kessaro-a");
  databases.closeDb("kessaro-a");
  expect(first.open).toBe(false);
  const second = databases.getDb("kessaro-a");
  databases.closeAll();
  expect(second.open).toBe(false);
  expect(() => databases.getDb("kessaro-a")).toThrow("The SQLite server is shutting down");
});

/*
 * Runs the backup code on real SQLite files in a temporary folder that each test gets anew, and
 * checks which archives are left and what they hold. The first tests cover making a backup: open
 * transactions, settings, closing in the middle, clocks, failures and damage. The later ones cover
 * the removal of old backups and need only files with the right names, sizes or dates. Several
 * tests depend on the order in which files are made or changed, because the code compares
 * modification times.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openPromise } from "yauzl";
import { backUpAfterClosing, backUpBeforeReplacement, backUpDatabase } from "./backup.ts";
import {
  deleteOlderBackups,
  deleteOldReplaced,
  getBackupsToDelete,
  listBackups,
  missesBackup,
} from "./backup_retention.ts";

// Stage reports and messages to the renderer become empty functions, as there is no parent process
// to take them here.
vi.mock("./parent_process.ts", () => ({ reportBackupStage() {}, sendErrorToRenderer() {} }));

let root: string;
let folder: string;
let backups: string;
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-backups-"));
  folder = path.join(root, "kessaro-a");
  backups = path.join(folder, "backups");
  mkdirSync(backups, { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true }));

/**
 * The date is in UTC, as in the name that `makeTodaysBackup` gives.
 */
const today = `Kessaro_Backup_${new Date().toISOString().slice(0, 10)}.db`;

async function readZip(file: string): Promise<{ name: string; content: Buffer }> {
  const zip = await openPromise(file);
  for await (const entry of zip.eachEntry()) {
    // Leaves after the first entry, since a backup's archive holds a single file.
    return { name: entry.fileName, content: await buffer(await zip.openReadStreamPromise(entry)) };
  }
  throw new Error("The archive is empty");
}

test("a backup holds all that is committed, also when a transaction is open and another backup of the day exists", async () => {
  const connection = new Database(path.join(folder, "kessaro.db"));
  connection.pragma("journal_mode = WAL");
  connection.exec("CREATE TABLE t(a)");
  // This earlier archive lacks the row, so the check at the end also proves that the second backup
  // replaced it.
  await backUpDatabase({ connection, folder }, root, {});

  connection.exec("BEGIN; INSERT INTO t VALUES ('late')");
  const backup = backUpDatabase({ connection, folder }, root, {});
  // The copy looks every 50 ms whether the transaction is over, and so starts only after this
  // commit.
  setTimeout(() => connection.exec("COMMIT"), 100);
  await backup;
  connection.close();

  expect(readdirSync(backups)).toEqual([`${today}.zip`]);
  // Neither the uncompressed copy nor a write-ahead log is left beside the database.
  expect(readdirSync(folder).sort()).toEqual(["backups", "kessaro.db"]);
  const { name, content } = await readZip(path.join(backups, `${today}.zip`));
  expect(name).toBe(today);
  const restored = path.join(root, "restored.db");
  writeFileSync(restored, content);
  expect(new Database(restored).prepare("SELECT a FROM t").all()).toEqual([{ a: "late" }]);
});

test("a copy takes the settings along that lie in a database of their own, in the place of older ones", async () => {
  const settingsFile = path.join(root, "settings.db");
  const settings = new Database(settingsFile);
  settings.pragma("journal_mode = WAL");
  settings.exec("CREATE TABLE user_data(_id PRIMARY KEY, doc); INSERT INTO user_data VALUES (1, 'mine')");
  const connection = new Database(path.join(folder, "kessaro.db"));
  // The older table has other columns on purpose: the copy must take over the table's definition
  // from the settings, not just its rows.
  connection.exec("CREATE TABLE quanta(a); CREATE TABLE user_data(old); INSERT INTO user_data VALUES ('old')");
  const stored = () => connection.prepare("SELECT * FROM user_data").all();
  await backUpDatabase({ connection, folder, settingsFile }, root, {});
  // The settings go into the copy only; the database in use keeps its own table.
  expect(stored()).toEqual([{ old: "old" }]);
  const restored = path.join(root, "restored.db");
  writeFileSync(restored, (await readZip(path.join(backups, `${today}.zip`))).content);
  expect(new Database(restored).prepare("SELECT * FROM user_data").all()).toEqual([{ _id: 1, doc: "mine" }]);
  for (const each of [connection, settings]) each.close();
});

test("the application may close while a backup is on its way", async () => {
  const file = path.join(folder, "kessaro.db");
  const connection = new Database(file);
  connection.pragma("journal_mode = WAL");
  connection.exec("CREATE TABLE quanta(a)");
  const add = connection.prepare("INSERT INTO quanta VALUES (?)");
  connection.transaction(() => {
    // About 20 MB of random bytes hardly compress, which keeps the packing busy while the next
    // steps run.
    for (let row = 0; row < 2000; row++) add.run(randomBytes(10_000));
  })();
  const backup = backUpDatabase({ connection, folder }, root, {});
  // The first file in the folder is the unfinished archive. By then the copy of the database is
  // complete, so the next row cannot be in it and the connection may be closed.
  await vi.waitUntil(() => readdirSync(backups).length > 0);
  add.run("late");
  connection.close();
  // The second backup waits for the first at the lock, then makes an archive of the same name that
  // has the late row.
  await Promise.all([backup, backUpAfterClosing({ file })]);

  expect(readdirSync(backups)).toEqual([`${today}.zip`]);
  const restored = path.join(root, "restored.db");
  writeFileSync(restored, (await readZip(path.join(backups, `${today}.zip`))).content);
  // The 2000 rows of the transaction and the late one.
  expect(new Database(restored).prepare("SELECT count(*) FROM quanta").pluck().get()).toBe(2001);
});

test("a backup never takes the place of a later one that was finished sooner", async () => {
  const connection = new Database(path.join(folder, "kessaro.db"));
  connection.exec("CREATE TABLE t(a)");
  const backup = backUpDatabase({ connection, folder }, root, {});
  const file = path.join(backups, `${today}.zip`);
  // The backup has only begun at this point, so its archive finds this file already in place when
  // it is done.
  writeFileSync(file, "by another server");
  // A minute ahead is later than the time of the copy, so the finished archive counts as outdated
  // and is discarded.
  const later = new Date(Date.now() + 60_000);
  utimesSync(file, later, later);
  await backup;
  connection.close();
  expect(readFileSync(file, "utf8")).toBe("by another server");
  expect(readdirSync(backups)).toEqual([`${today}.zip`]);
});

test("what is written while a backup is packed comes into the next one", async () => {
  const file = path.join(folder, "kessaro.db");
  const connection = new Database(file);
  connection.exec("CREATE TABLE quanta(a)");
  connection.prepare("INSERT INTO quanta VALUES (?)").run(randomBytes(20_000_000));
  const backup = backUpDatabase({ connection, folder }, root, {});
  await vi.waitUntil(() => readdirSync(backups).length > 0);
  connection.exec("INSERT INTO quanta VALUES ('late')");
  connection.close();
  await backup;
  // The archive bears the time at which the copy was made, not the time at which packing ended.
  // The late row has made the database newer than that.
  expect(missesBackup(file)).toBe(true);
});

test("a backup from a day on which the clock was years ahead keeps no later one from being made", async () => {
  const file = path.join(folder, "kessaro.db");
  const connection = new Database(file);
  connection.exec("CREATE TABLE quanta(a); INSERT INTO quanta VALUES ('new')");
  connection.close();
  const wrong = "Kessaro_Backup_2100-01-01.db.zip";
  writeFileSync(path.join(backups, wrong), "");
  // Both the name and the file's time lie in 2100, so neither may be taken for the newest backup.
  utimesSync(path.join(backups, wrong), new Date("2100-01-01"), new Date("2100-01-01"));
  await backUpAfterClosing({ file });
  expect(readdirSync(backups).sort()).toEqual([`${today}.zip`, wrong]);
  expect(missesBackup(file)).toBe(false);
});

test("a backup that fails leaves no copy that takes the room of the notes", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // A folder in the archive's place makes the final rename fail. It is made before the database,
  // because a target newer than the copy would be kept without trying to rename.
  mkdirSync(path.join(backups, `${today}.zip`));
  const connection = new Database(path.join(folder, "kessaro.db"));
  connection.exec("CREATE TABLE t(a)");
  await expect(backUpDatabase({ connection, folder }, root, {})).rejects.toThrow("EISDIR");
  connection.close();
  expect(readdirSync(folder).sort()).toEqual(["backups", "kessaro.db"]);
});

test("damaged notes that were replaced stay, while every day has a damaged copy", async () => {
  const file = path.join(folder, "kessaro.db");
  const made = new Database(file);
  // Rows of 3000 bytes fill about a page each, so the file has pages behind the first one that can
  // be damaged.
  made.exec("CREATE TABLE t(a); INSERT INTO t SELECT zeroblob(3000) FROM json_each('[1,2,3,4,5,6,7,8]')");
  made.close();
  const content = readFileSync(file);
  // Overwrites the last 4096 bytes only. The start stays intact, so the database still opens and
  // can be copied.
  writeFileSync(file, content.fill(99, content.length - 4096));
  vi.spyOn(console, "error").mockImplementation(() => {});
  const connection = new Database(file);
  // This backup names no other archive for damaged content, so it keeps its own name, while the
  // daily one goes to the name for damaged copies.
  await backUpBeforeReplacement({ connection, folder });
  await backUpDatabase({ connection, folder }, root, {});
  connection.close();
  const expected = [expect.stringMatching(/^Before_Replacement_.*\.db\.zip$/), "Damaged_Kessaro_Backup.db.zip"];
  expect(readdirSync(backups).sort()).toEqual(expected);
});

test("plain backups of all knowledge bases are packed, but never over a good archive", async () => {
  const others = path.join(root, "kessaro-b", "backups");
  mkdirSync(path.join(others, "a folder of the user"), { recursive: true });
  // The second one already has an archive beside it, which must survive.
  const [old, torn] = ["Kessaro_Backup_2024-03-03.db", "Kessaro_Backup_2024-03-04.db"];
  // Each file contains its own name, which shows later where the content of an archive came from.
  for (const name of [old, torn, `${torn}.zip`, "before exams.db"]) writeFileSync(path.join(others, name), name);
  const connection = new Database(path.join(folder, "kessaro.db"));
  connection.exec("CREATE TABLE t(a)");
  // The backup is made for `kessaro-a`, but plain files are packed in every folder that starts
  // with `kessaro-`.
  await backUpDatabase({ connection, folder }, root, {});
  connection.close();

  expect(readdirSync(others).sort()).toEqual([`${old}.zip`, `${torn}.zip`, "a folder of the user", "before exams.db"]);
  expect(String((await readZip(path.join(others, `${old}.zip`))).content)).toBe(old);
});

const addBackups = (names: string[]) => {
  // The size of 100 bytes matters for the limits in the last test.
  for (const name of names) writeFileSync(path.join(backups, name), "x".repeat(100));
};

// 3 March 2024 was a Sunday.
test.each<[string, string[], string[]]>([
  ["the first of a week is its weekly one", ["03-03", "03-04", "03-05", "03-06"], ["03-04"]],
  ["the week ends with Saturday", ["03-02", "03-03", "03-09", "03-10"], []],
  ["weekly ones count apart", ["02-11", "02-18", "02-25", "03-03", "03-04"], ["02-11"]],
])("retention: %s", async (_case, days, removed) => {
  const nameOf = (day: string) => `Kessaro_Backup_2024-${day}.db.zip`;
  addBackups([...days.map(nameOf), "before exams.db", "before exams.zip"]);
  mkdirSync(path.join(backups, "a folder of the user"));
  // Keeps 2 daily and 3 weekly ones. In the first case 03-05 and 03-06 stay as the latest days and
  // 03-03 as the first of its week, so only 03-04 goes.
  expect(await getBackupsToDelete(backups, 2, 3)).toEqual(removed.map(nameOf));
  // Numbers that a settings field once let through must not cost the last one.
  expect((await getBackupsToDelete(backups, 0, 0)).length).toBe((await listBackups(backups)).length - 1);
});

test("notes that were replaced stay for 90 days, and the last ten for good", async () => {
  const nameOf = (daysAgo: number) => {
    const day = new Date(Date.now() - daysAgo * 86_400_000).toISOString().slice(0, 10);
    return `Before_Replacement_${day}T10-00-00.db.zip`;
  };
  const older = [200, 150, 100].map(nameOf);
  // The one of 95 days is past the limit and stays only as the tenth of the last ten.
  const kept = [95, 80, 70, 60, 50, 40, 30, 20, 10, 5].map(nameOf);
  addBackups([...older, ...kept]);
  await deleteOldReplaced(backups);
  expect(readdirSync(backups).sort()).toEqual(kept);
  addBackups([1, 2, 3].map(nameOf));
  await deleteOldReplaced(backups);
  // Three newer ones push that of 95 days out of the last ten. Those of 70 and 80 days are out as
  // well, but younger than 90 days: 13 - 1 = 12.
  expect(readdirSync(backups)).toHaveLength(12);
});

test("a folder that is too large loses its oldest backups, but never the last one", async () => {
  const names = ["03", "04", "05"].map((day) => `Kessaro_Backup_2024-03-${day}.db.zip`);
  addBackups(names);
  // Three files of 100 bytes exceed 250, and without the oldest they come to 200. The counts of 4
  // would keep all three.
  await deleteOlderBackups(backups, 4, 4, 250);
  expect(readdirSync(backups)).toEqual(names.slice(1));
  await deleteOlderBackups(backups, 4, 4, 50);
  // A single file is still over 50 bytes, yet it stays.
  expect(readdirSync(backups)).toEqual(names.slice(2));
});

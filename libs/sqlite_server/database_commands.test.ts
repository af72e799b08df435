/*
 * Runs DatabaseCommands against real SQLite files in a temporary folder, with no page or server
 * process in between. One test makes the clock jump so that a statement counts as slow, and looks
 * at what was printed. The others share useStick, which sets up a database outside the home folder
 * and a clock that can be moved on. They check when such a database is closed, and which readers
 * are refused after its file was changed from elsewhere.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ITransactionOpts } from "#libs/shared/sqlite_wire.ts";
import { NOTES_CHANGED } from "#libs/shared/sqlite_wire.ts";
import { DatabaseCommands } from "./database_commands.ts";
import { SQLiteDatabaseDirectory } from "./database_directory.ts";

let folder: string;
let databases: SQLiteDatabaseDirectory;
let commands: DatabaseCommands;
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-commands-"));
  // The home folder is one level down, so that useStick can put its own folder beside it and not
  // inside.
  databases = new SQLiteDatabaseDirectory(path.join(folder, "kessaro"));
  commands = new DatabaseCommands(databases);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // The databases are closed before their folder is removed, since Windows does not delete files
  // that are open.
  databases.closeAll();
  rmSync(folder, { recursive: true });
});

test("what is printed of a slow statement tells nothing of people's notes", async () => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  let time = 0;
  // Each look at the clock comes two seconds after the last, so the measured duration is at least
  // 2000 ms, over the limit of 1000 ms for printing.
  vi.spyOn(Date, "now").mockImplementation(() => (time += 2000));
  const values = [{ text: "SELECT ? AS word", values: ["secret"] }];
  const { result } = await commands.handleQueries({
    type: "runQueries",
    dbName: "kessaro-a",
    queries: { type: "usual", values },
  });
  expect(result[0]!.rows).toEqual([{ word: "secret" }]);
  const printed = JSON.stringify(log.mock.calls);
  expect(printed).toContain("SELECT ? AS word");
  expect(printed).not.toContain("secret");
});

const STICK = "kessaro-local-stick";

/** Notes in a folder of their own, as on a stick. */
async function useStick() {
  const thesis = path.join(folder, "Thesis");
  const file = path.join(thesis, "kessaro.db");
  mkdirSync(thesis);
  // This empty file marks a knowledge base that was just made. Without it, a listed folder that
  // has no database is reported as missing its file.
  writeFileSync(`${file}.new`, "");
  const doc = JSON.stringify({ key: "localKnowledgeBases", value: [{ _id: "local-stick", directory: thesis }] });
  const list = databases.getDb("kessaro-browser");
  list.exec("CREATE TABLE local_stored_data (doc TEXT)");
  list.prepare("INSERT INTO local_stored_data VALUES (?)").run(doc);
  const run = async (reader: string, text: string, transactionOpts?: ITransactionOpts) => {
    const queries = { type: "usual" as const, values: [{ text, values: [] }] };
    const reply = await commands.handleQueries({ type: "runQueries", dbName: STICK, queries, transactionOpts, reader });
    return reply.result[0]!.rows.map(({ a }) => a);
  };
  await run("worker", "CREATE TABLE t(a)");
  // Only `performance` is faked, as unused time is measured with it. Dates and awaited timers stay
  // real.
  vi.useFakeTimers({ toFake: ["performance"] });
  /** The engine leaves its log beside a database as long as it has it open. */
  const isOpen = () => existsSync(`${file}-wal`);
  // 61 seconds are just over LONGEST_UNUSED_MS. DatabaseCommands has no timer of its own, so
  // closeUnused is called by hand.
  const passMinute = () => {
    vi.advanceTimersByTime(61_000);
    commands.closeUnused();
  };
  const writeElsewhere = (text: string) => new Database(file).exec(`INSERT INTO t VALUES ('${text}')`).close();
  return { thesis, file, run, isOpen, passMinute, writeElsewhere };
}

test("a database on a disk of its own is closed after a minute without use, and nobody notices", async () => {
  const { run, isOpen, passMinute } = await useStick();
  vi.advanceTimersByTime(30_000);
  await run("worker", "INSERT INTO t VALUES ('one')", { transactionId: "long", first: true });
  vi.advanceTimersByTime(31_000);
  commands.closeUnused();
  // The first closeUnused came 31 seconds after the insert, too early. By this one 92 seconds have
  // passed, and only the open transaction still keeps the database open.
  passMinute();
  expect(isOpen()).toBe(true);
  await run("worker", "INSERT INTO t VALUES ('two')", { transactionId: "long", last: true });
  passMinute();
  expect(isOpen()).toBe(false);
  expect(databases.getDb("kessaro-browser").open).toBe(true);
  expect(await run("worker", "SELECT a FROM t")).toEqual(["one", "two"]);
  passMinute();
  // The one on the stick was closed again a moment ago, yet closeAll still names its file.
  expect(databases.closeAll().map(({ file }) => path.relative(folder, file))).toEqual([
    "kessaro/kessaro-browser/kessaro.db",
    "Thesis/kessaro.db",
  ]);
});

test.each([
  ["while it is closed", false],
  ["after its disk was taken away while it was open", true],
])("who has read notes that another computer changes %s can no longer write to them", async (_, isTorn) => {
  const { thesis, run, passMinute, writeElsewhere } = await useStick();
  if (!isTorn) passMinute();
  renameSync(thesis, `${thesis} away`);
  await expect(run("worker", "SELECT a FROM t")).rejects.toThrow("is missing");
  renameSync(`${thesis} away`, thesis);
  writeElsewhere("theirs");
  for (const text of ["SELECT a FROM t", "DELETE FROM t"])
    await expect(run("worker", text)).rejects.toThrow(NOTES_CHANGED);
  // That the row is still there also shows that the refused DELETE did not run.
  expect(await run("next worker", "SELECT a FROM t")).toEqual(["theirs"]);
  passMinute();
  // Closing for lack of use and opening again does not count as a change, so this reader may go
  // on.
  expect(await run("next worker", "SELECT a FROM t")).toEqual(["theirs"]);
  await expect(run("worker", "SELECT a FROM t")).rejects.toThrow(NOTES_CHANGED);
});

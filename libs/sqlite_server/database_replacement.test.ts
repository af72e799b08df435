/*
 * Replaces a database by a download, with real SQLite files in a temporary folder and a real HTTP
 * server on the loopback address. A test sets `answer` to choose what the server sends, calls
 * `replaceAndLoadDBFromURL`, and then reads table `t` through `handleQueries` to see whether "old"
 * or "new" is there. Folder, server, directory and commands are made anew before each test and
 * taken down after it. Only the timers of `node:timers/promises` are faked, so the waits between
 * attempts are noted in `waits` and take no time.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import type { ITransactionOpts } from "#libs/shared/sqlite_wire.ts";
import { DatabaseCommands } from "./database_commands.ts";
import { SQLiteDatabaseDirectory } from "./database_directory.ts";

/**
 * `vi.mock` is moved above the imports, so the array that its factory uses has to be made there,
 * too.
 */
const waits = vi.hoisted(() => [] as number[]);
vi.mock("node:timers/promises", () => ({ setTimeout: async (ms: number) => void waits.push(ms) }));

/**
 * Without the prefix of a local knowledge base, its folder may be made on first use, and with no
 * space or slash in it the name is also the folder's name.
 */
const dbName = "kessaro-a";
let folder: string;
let databases: SQLiteDatabaseDirectory;
let commands: DatabaseCommands;
let downloads: Server;
let answer: RequestListener;
let signedURL: string;
let log: MockInstance[];
/** A database that says "new". */
let download: Buffer;

beforeEach(async () => {
  waits.length = 0;
  log = (["log", "warn"] as const).map((level) => vi.spyOn(console, level).mockImplementation(() => {}));
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-replacement-"));
  // Closing folds the log into the file, so that the one file read next holds the row.
  fillDatabase(path.join(folder, "download.db"), "new").close();
  download = readFileSync(path.join(folder, "download.db"));
  databases = new SQLiteDatabaseDirectory(folder);
  commands = new DatabaseCommands(databases);
  // `answer` is looked up at each request: a test may set it after the server has started.
  downloads = createServer((request, response) => answer(request, response));
  await new Promise<void>((resolve) => downloads.listen(0, "127.0.0.1", resolve));
  signedURL = `http://127.0.0.1:${(downloads.address() as AddressInfo).port}/kb.db?signature=secret`;
});
afterEach(() => {
  databases.closeAll();
  downloads.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * The caller has to close what it gets. Until then the row is still in the "-wal" file.
 */
function fillDatabase(file: string, content: string): Database.Database {
  const database = new Database(file);
  database.pragma("journal_mode = WAL");
  database.exec("CREATE TABLE t(a)");
  database.prepare("INSERT INTO t VALUES (?)").run(content);
  return database;
}

const run = (text: string, transactionOpts?: ITransactionOpts) =>
  commands.handleQueries({
    type: "runQueries",
    dbName,
    queries: { type: "usual", values: [{ text, values: [] }] },
    transactionOpts,
  });
const readContent = async () => (await run("SELECT a FROM t")).result[0].rows[0].a;

test("what a crashed server left behind doesn't come back over the new file", async () => {
  // Copied while it is open: its rows are still in the log.
  const old = fillDatabase(path.join(folder, "old.db"), "old");
  mkdirSync(path.join(folder, dbName));
  for (const suffix of ["", "-wal"]) {
    copyFileSync(path.join(folder, `old.db${suffix}`), path.join(folder, dbName, `kessaro.db${suffix}`));
  }
  // Closed any earlier, it would have folded in its log and removed it, with nothing left to copy.
  old.close();
  answer = (_request, response) => void response.end(download);
  await commands.replaceAndLoadDBFromURL({ dbName, signedURL });
  expect(await readContent()).toBe("new");
});

test("queries that come during the download run after it, against the new file", async () => {
  databases.getDb(dbName).exec("CREATE TABLE t(a); INSERT INTO t VALUES ('old')");
  expect(await readContent()).toBe("old");
  let during: Promise<unknown> | undefined;
  answer = (_request, response) => {
    // Not awaited here: the query waits for the replacement, which waits for this response.
    during = readContent();
    // The global timer is real. A query that nothing held back would have time to read "old" from
    // the former file.
    setTimeout(() => response.end(download), 50);
  };
  await commands.replaceAndLoadDBFromURL({ dbName, signedURL });
  expect(await during).toBe("new");
});

test("an open transaction is finished first, although others wait behind it", async () => {
  await run("CREATE TABLE t(a)", { transactionId: "t", first: true });
  // Awaited only after the transaction's last query, since it cannot run before that.
  const waitsForTransaction = run("INSERT INTO t VALUES ('old')");
  answer = (_request, response) => void response.end(download);
  const replacement = commands.replaceAndLoadDBFromURL({ dbName, signedURL });
  await run("SELECT 1", { transactionId: "t", last: true });
  await waitsForTransaction;
  await replacement;
  expect(await readContent()).toBe("new");
});

// The listeners read `download` only when a request comes, after `beforeEach` has filled it. Half
// a database still has its proper head, so it fails only once the engine reads it.
test.each<[string, string, RequestListener]>([
  ["a missing file", "HTTP 404: Not Found", (_request, response) => void response.writeHead(404).end()],
  ["the login page of a network", "not a SQLite database", (_request, response) => void response.end("<html></html>")],
  ["nothing", "not a SQLite database", (_request, response) => void response.end()],
  ["half a database", "malformed", (_request, response) => void response.end(download.subarray(0, 4096))],
])("the old database stays when the download is %s", async (_case, message, listener) => {
  databases.getDb(dbName).exec("CREATE TABLE t(a); INSERT INTO t VALUES ('old')");
  answer = listener;
  const failure = await commands.replaceAndLoadDBFromURL({ dbName, signedURL }).catch((error) => error.message);
  expect(failure).toMatch(/^Failed after 5 attempts. Last error: /);
  expect(failure).toContain(message);
  // Five attempts have four waits between them, each twice as long as the one before, and none
  // after the last.
  expect(waits).toEqual([1000, 2000, 4000, 8000]);
  expect(JSON.stringify(log.map((spy) => spy.mock.calls))).not.toContain("secret");
  expect(await readContent()).toBe("old");
  expect(readdirSync(path.join(folder, dbName)).filter((name) => name.includes("tmp"))).toEqual([]);
});

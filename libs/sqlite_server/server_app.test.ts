/*
 * Drives one running server over HTTP and a web socket, and checks its replies, the messages it
 * sends to its parent and the files in its home folder. The server is shared by the whole run, so
 * tests stay apart only through their database names, which `createDatabase` counts up. Some tests
 * restart or abandon the server: they have to run one after another, and whoever ends it must
 * start it again for those that follow. What the parent hears comes by another way than the reply,
 * so such messages are polled for.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, expect, test } from "vitest";
import { NOTES_CHANGED, type QueryReply } from "#libs/shared/sqlite_wire.ts";
import { TestServer } from "./test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

let databases = 0;
/** A new database with the table `t(a)`. */
async function createDatabase(): Promise<string> {
  // The first call gets `kessaro-0`, the next `kessaro-1`: two tests never meet in one table.
  const name = `kessaro-${databases++}`;
  await server.query(name, "CREATE TABLE t(a TEXT)");
  return name;
}
/**
 * One statement with a list of values for each text: `insert("a", "b")` gives `[["a"], ["b"]]` and
 * so adds two rows.
 */
const insert = (...texts: string[]) => ({
  type: "prepared" as const,
  query: { text: "INSERT INTO t VALUES (?)", values: [] },
  preparedValues: texts.map((text) => [text]),
});
/**
 * The texts joined by commas, as in "1,2". An empty table gives an empty string.
 */
const storedIn = async (name: string) => (await server.query(name, "SELECT a FROM t")).map(({ a }) => a).join();

// The token is spared for the exact address `/health` alone: a mere `?x` behind it already asks
// for one. The token without its scheme is refused as well. `/debug` without a database name gets
// past the token and fails in its handler, hence 500, while a body that is cut off is no JSON,
// hence 400.
test.each<[number, string, RequestInit]>([
  [200, "/health", { headers: { Authorization: "" } }],
  [401, "/health?x", { headers: { Authorization: "" } }],
  [401, "/debug?dbName=kessaro-x", { headers: { Authorization: "test-token" } }],
  [401, "/queries", { method: "POST", headers: { Authorization: "Basic other" }, body: "{}" }],
  // A browser asks first, without the token, whether the page may send it.
  [204, "/queries", { method: "OPTIONS", headers: { Authorization: "", Origin: "http://js.kessaro.localhost" } }],
  [500, "/debug", {}],
  [404, "/nowhere", {}],
  [400, "/queries", { method: "POST", body: '{"type"' }],
  [200, "/sentry-tags", { method: "POST", headers: { "Content-Encoding": "gzip" }, body: gzipSync("{}") }],
])("status %i for %s", async (status, route, init) => {
  expect((await server.fetch(route, init)).status).toBe(status);
});

test("what is read aside is what was committed, also while somebody writes and others read", async () => {
  const name = await createDatabase();
  await server.run(name, insert("1"));
  const readAside = (text: string, value: number) =>
    server.run(name, { type: "usual", values: [{ text, values: [value] }], aside: true });
  // Stays open during the reads below, so "2" is written but not committed.
  await server.run(name, insert("2"), { transactionId: "open", first: true });
  const texts = "SELECT group_concat(a) || ? AS found FROM t";
  // Five reads at once, each with a number of its own, so that an answer given to the wrong caller
  // would show.
  const found = await Promise.all([7, 8, 9, 10, 11].map((value) => readAside(texts, value)));
  // The number is appended to the joined texts: "1" and 10 make "110". Had a read seen the open
  // transaction, it would have found "1,2" and answered "1,210".
  expect(found.flat(2).map((row) => row.found)).toEqual(["17", "18", "19", "110", "111"]);
  await expect(readAside("SELECT missing + ?", 1)).rejects.toThrow("no such column: missing");
  // `last` commits "2" and "3" together. Only now does a read aside find "1,2,3", which with 0
  // appended is "1,2,30".
  await server.run(name, insert("3"), { transactionId: "open", last: true });
  expect(await readAside(texts, 0)).toEqual([[{ found: "1,2,30" }]]);
});

test("a socket answers whoever names the token", async () => {
  // The token travels as the socket's protocol. The promise resolves on an error too, so that a
  // refused socket can be looked at instead of failing the test.
  const open = async (token: string) => {
    const socket = new WebSocket(`ws://127.0.0.1:${server.port}`, token);
    await new Promise((resolve) => {
      socket.onopen = socket.onerror = resolve;
    });
    return socket;
  };
  expect((await open("other")).readyState).not.toBe(WebSocket.OPEN);
  const socket = await open(server.authToken);
  // Listens before anything is sent, so the reply can't be missed.
  const reply = new Promise<MessageEvent>((resolve) => {
    socket.onmessage = resolve;
  });
  const queries = { type: "usual", values: [{ text: "SELECT missing", values: [] }] };
  socket.send(JSON.stringify([7, { type: "runQueries", dbName: "kessaro-socket", queries }]));
  // The 7 comes back with the reply, which is how a page tells answers apart. A failing query is
  // an ordinary reply and leaves the connection open.
  expect(JSON.parse((await reply).data)).toEqual([7, { status: "error", message: "no such column: missing" }]);
  socket.close();
});

test("values keep their kind, and a prepared statement answers once for each list", async () => {
  // Whole numbers have to reach the engine as integers: bound as a float, 5 would have the kind
  // "real" and the text "n5.0". The largest one here is still a safe integer, and the text holds a
  // zero character that must not cut it off.
  const rows = await server.run("kessaro-values", {
    type: "prepared",
    query: { text: "SELECT value, typeof(value) AS kind, 'n' || value AS text FROM (SELECT ? AS value)", values: [] },
    preparedValues: [[5], [0.5], [2 ** 52], ["ä\0ö"], [null]],
  });
  // There is one list of rows for each list of values, so flattening once gives five rows in the
  // order of the values.
  expect(rows.flat()).toEqual([
    { value: 5, kind: "integer", text: "n5" },
    { value: 0.5, kind: "real", text: "n0.5" },
    { value: 2 ** 52, kind: "integer", text: `n${2 ** 52}` },
    { value: "ä\0ö", kind: "text", text: "nä\0ö" },
    { value: null, kind: "null", text: null },
  ]);
});

test("a failing query answers with the engine's words and shows them to the user", async () => {
  const reply = await server.post<QueryReply>("/queries", {
    type: "runQueries",
    dbName: "kessaro-fails",
    queries: { type: "usual", values: [{ text: "SELECT * FROM missing", values: [] }] },
  });
  expect(reply).toEqual({ status: "error", message: "no such table: missing" });
  const toast = { type: "error-toast", message: "Database error (queries): no such table: missing" };
  await expect.poll(() => server.messages.map((message) => JSON.parse(message))).toContainEqual(toast);
});

test("an aborted transaction takes nothing along that others wrote or read in between", async () => {
  const name = await createDatabase();
  const transactionId = "aborted";
  await server.run(name, insert("first"), { transactionId, first: true });
  // Not awaited here: it may have to wait for the open transaction, which ends only further down.
  const otherWrite = server.run(name, insert("other"));
  await storedIn(name);
  await server.run(name, insert("second"), { transactionId });
  // Carries no statements, only the wish to roll back.
  await server.run(name, { type: "usual", values: [] }, { transactionId, rollback: true });
  await otherWrite;
  expect(await storedIn(name)).toBe("other");
});

test("after a crash nothing of an unfinished transaction is there, and its rest is refused", async () => {
  const name = await createDatabase();
  await server.run(name, insert("committed"));
  await server.run(name, insert("half"), { transactionId: "torn", first: true });
  // What is open is known to the running process alone, so the new one has never heard of "torn".
  await server.restart();
  await expect(server.run(name, insert("other half"), { transactionId: "torn", last: true })).rejects.toThrow(
    "Transaction torn is not open",
  );
  // A page that was loaded anew has left it: nobody has to be told.
  expect(server.messages.join()).not.toContain("Transaction torn");
  expect(await storedIn(name)).toBe("committed");
});

test("a batch can come statement by statement", async () => {
  const name = await createDatabase();
  const randId = "batch";
  for (const a of ["1", "2"]) {
    // Each request is awaited before the next, since the server appends statements in the order in
    // which they arrive.
    await server.fetch("/paginated_usual_queries_add", {
      method: "POST",
      body: JSON.stringify({ randId, query: { text: "INSERT INTO t VALUES (?)", values: [a] } }),
    });
  }
  // The first call takes the collected statements out of the server's memory. A repeated one finds
  // nothing and fails instead of inserting everything twice.
  const runBatch = () => server.post("/paginated_usual_queries_done", { randId, dbName: name });
  expect(await runBatch()).toMatchObject({ status: "success" });
  expect(await runBatch()).toEqual({ status: "error", message: "Failed to find values for randId=batch" });
  expect(await storedIn(name)).toBe("1,2");
});

test("databases open without the Chinese tokenizer, only its dictionaries cannot be loaded", async () => {
  expect(await server.post("/load_chinese_fts_tokenizer", { dbName: "kessaro-zh" })).toEqual({
    status: "error",
    message: "no such function: jieba_dict",
  });
});

test("a backup asked for over HTTP tells its stages to the parent", async () => {
  const name = await createDatabase();
  expect(await server.post("/backups", { dbName: name })).toEqual({ status: "success" });
  await expect.poll(() => server.messages).toContain('{"type":"sqlite-backup-stage","stage":"finished"}');
});

test("what was there before a replacement stays beside the backups of days", async () => {
  const name = await createDatabase();
  await server.post("/backups", { dbName: name, isBeforeReplacement: true });
  // Keeps no days and no weeks, the strictest cleaning there is, and still the backup from before
  // the replacement has to survive it.
  await server.post("/backups", { dbName: name, daysToKeepNumber: 0, weeksToKeepNumber: 0 });
  const backups = readdirSync(path.join(server.homeFolder, "kessaro", name, "backups")).sort();
  expect(backups).toEqual([
    expect.stringMatching(/^Before_Replacement_.+\.db\.zip$/),
    expect.stringMatching(/^Kessaro_Backup_/),
  ]);
});

test("a database that was put aside leaves its place empty until the next start, whoever asks for it", async () => {
  const name = await createDatabase();
  await server.run(name, insert("kept"));
  const file = path.join(server.homeFolder, "kessaro", name, "kessaro.db");
  const target = await (await server.fetch(`/db-move-aside?dbName=${name}`)).text();
  // Whether this write is refused doesn't matter, only that it creates no new file in the empty
  // place.
  await server.run(name, insert("late")).catch(() => {});
  expect([existsSync(file), existsSync(target)]).toEqual([false, true]);
});

test("who has read notes before their repair begins anew: else nobody would fill a search that was damaged", async () => {
  const name = await createDatabase();
  const queries = { type: "usual", values: [{ text: "SELECT a FROM t", values: [] }] };
  const readBy = (reader: string) => server.post("/queries", { type: "runQueries", dbName: name, reader, queries });
  await readBy("worker");
  await server.fetch(`/db-repair?dbName=${name}`);
  // "worker" first read when no change was counted, and the repair counted one, so 0 no longer
  // equals 1. "next worker" begins at 1 and is let in.
  expect(await readBy("worker")).toMatchObject({ message: expect.stringContaining(NOTES_CHANGED) });
  expect(await readBy("next worker")).toMatchObject({ status: "success" });
});

test("while a part of the notes is damaged, the backups of better days stay", async () => {
  const name = await createDatabase();
  // About 90 kB of text, so that the eleventh page, which is overwritten below, lies well within
  // the file.
  await server.run(name, insert(...Array.from({ length: 100 }, () => "x".repeat(900))));
  const file = path.join(server.homeFolder, "kessaro", name, "kessaro.db");
  const backups = path.join(path.dirname(file), "backups");
  mkdirSync(backups);
  for (const day of ["03", "04"]) writeFileSync(path.join(backups, `Kessaro_Backup_2024-03-${day}.db.zip`), "");
  const backUpWith = async (content: Buffer) => {
    // The file may only be exchanged while the server has it closed. The backup then opens the new
    // content.
    await server.fetch(`/db-close?dbName=${name}`);
    writeFileSync(file, content);
    await server.post("/backups", { dbName: name, daysToKeepNumber: 0, weeksToKeepNumber: 1 });
    return readdirSync(backups).length;
  };
  // Closing brings what is still in the log into the file, so the bytes read next are complete.
  await server.fetch(`/db-close?dbName=${name}`);
  const sound = readFileSync(file);
  // `Buffer.from` copies, so `sound` keeps its bytes while one page of the copy is filled with
  // sevens.
  const damaged = Buffer.from(sound).fill(7, 10 * 4096, 11 * 4096);
  // The two old backups and a new one: nothing was cleaned away, although only one week is to be
  // kept.
  expect(await backUpWith(damaged)).toBe(3);
  await expect.poll(() => server.messages.some((message) => message.includes("damaged"))).toBe(true);
  expect(await backUpWith(sound)).toBe(2);
  const today = readdirSync(backups).find((name) => name.startsWith("Kessaro_Backup"))!;
  const good = readFileSync(path.join(backups, today));
  await backUpWith(damaged);
  expect(readFileSync(path.join(backups, today))).toEqual(good);
});

test("the end of the server brings the backup of notes up to date, and a crash lets the next one know", async () => {
  const name = "kessaro-day";
  const insertNote = (id: string) =>
    server.run(name, { type: "usual", values: [{ text: "INSERT INTO quanta VALUES (?)", values: [id] }] });
  // This test needs the table `quanta`, so it doesn't go through `createDatabase`.
  await server.run(name, { type: "usual", values: [{ text: "CREATE TABLE quanta (_id)", values: [] }] });
  await insertNote("morning");
  const backups = path.join(server.homeFolder, "kessaro", name, "backups");
  const timeOfBackup = () => statSync(path.join(backups, readdirSync(backups)[0])).mtimeMs;
  // The server loses its parent, closes its databases and backs them up before it exits. Only then
  // is the time of the file read.
  await server.abandon();
  const evening = timeOfBackup();

  const backUp = () => server.post("/backups", { dbName: name, onlyIfMissed: true });
  await server.restart();
  expect(await backUp()).toEqual({ status: "success" });
  // The backup made at the end already holds everything, so `onlyIfMissed` leaves the file
  // untouched.
  expect(timeOfBackup()).toBe(evening);
  await insertNote("noon");
  // Here the server ends without its last backup, so "noon" is missing from the file and the next
  // request has to write it anew.
  await server.restart();
  await backUp();
  expect(timeOfBackup()).toBeGreaterThan(evening);
});

test("a server whose parent is gone closes its databases and ends", async () => {
  const name = await createDatabase();
  await server.abandon();
  // Only the database is left: closing has folded the log into it and removed the files beside it.
  expect(readdirSync(path.join(server.homeFolder, "kessaro", name))).toEqual(["kessaro.db"]);
  // The parent can be gone before anybody listens for its leaving, so the server also has to look
  // for it once by itself.
  await server.abandonAtItsStart();
  // Leaves a running server for `afterAll` to stop.
  await server.restart();
});

/*
 * Runs the SQLite modules against one test server, from opening a database to the debug report.
 * The tests share that server and the handles that databases.ts keeps, so rows put by one test are
 * still there for a later one on the same database. Each test therefore takes a database of its
 * own, except the last, which goes on with kessaro-e under a new key. Where a call names an owner,
 * such as b, it ends at the database kessaro-b; tests that steer transactions take the db of the
 * handle by its full name, and both ways lead to the same connection.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { QueryBatch } from "#libs/shared/sqlite_wire.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { execQueries, execQuery, getOrCreateSQLiteDatabase } from "./databases.ts";
import { sqliteDebugInfo } from "./debug_info.ts";
import { setSqliteServerState } from "./server_state.ts";
import { sql, toQuery } from "./sql.ts";
import { LostConnection } from "./sqlite_server_backend.ts";

let server: TestServer;
/**
 * Reads port and token anew at each call, because they can differ once the server was restarted.
 */
const stateOfServer = () => {
  const { port, authToken } = server;
  return { type: "started", port, authToken, pid: 1, managerId: "" } as const;
};
const tellOfServer = () => setSqliteServerState(stateOfServer());
beforeAll(async () => {
  server = await TestServer.start();
  tellOfServer();
});
afterAll(() => server.stop());

/**
 * Values are bound, not written into the SQL. It is a plain INSERT, so a key that exists already
 * makes the statement fail, which the test of all or nothing relies on.
 */
const put = (key: string, value: unknown) => sql`INSERT INTO key_value_store (key, value) VALUES (${key}, ${value})`;
const keysOf = async (owner: string) =>
  (await execQuery<{ key: string }>(owner, sql`SELECT key FROM key_value_store ORDER BY key`)).map(({ key }) => key);

test("a database is opened once, and not at all while a migration fails", async () => {
  const attempts: number[] = [];
  const migration = {
    id: 1000,
    name: "extra",
    async up() {
      // Counted before the throw, so the failed attempt is in the sum: one failure and one success
      // for the two parallel calls make 2.
      attempts.push(1);
      if (attempts.length === 1) throw new Error("no");
    },
  };
  await expect(getOrCreateSQLiteDatabase("kessaro-a", "test", [migration])).rejects.toThrow("no");
  // The failure left no handle behind, so the migration runs again here. Both calls start before
  // either has a handle, and the lock for the name makes the second take what the first has
  // opened.
  const [first, second] = await Promise.all([
    getOrCreateSQLiteDatabase("kessaro-a", "test", [migration]),
    getOrCreateSQLiteDatabase("kessaro-a", "test", [migration]),
  ]);
  expect(second.db).toBe(first.db);
  expect(attempts).toHaveLength(2);
  await expect(getOrCreateSQLiteDatabase(" ", "test")).rejects.toThrow("Database name is not present");
  await expect(getOrCreateSQLiteDatabase("kessaro-a/1", "test")).rejects.toThrow("Database store is not enabled");
});

test("statements: values of every kind, lists, all or nothing", async () => {
  await execQueries("b", [put("text", "it's"), put("number", 1.5), put("flag", true), put("none", undefined)]);
  const names = ["flag", "none"];
  const rows = await execQuery("b", sql`SELECT * FROM key_value_store WHERE key IN (${sql.join(names)}) ORDER BY key`);
  expect(rows).toEqual([
    { key: "flag", value: 1 },
    { key: "none", value: null },
  ]);
  // An empty list has to stay valid SQL that matches no row.
  expect(await execQuery("b", sql`SELECT * FROM key_value_store WHERE key IN (${sql.join([])})`)).toEqual([]);
  // The key "text" is stored already, so the second statement fails and has to take "new" with it,
  // as the unchanged keys below show.
  await expect(execQueries("b", [put("new", 1), put("text", 1)])).rejects.toMatchObject({ dbName: "kessaro-b" });
  expect(await keysOf("b")).toEqual(["flag", "none", "number", "text"]);
});

test("everything sent during an ambient transaction shares its fate", async () => {
  const { db } = await getOrCreateSQLiteDatabase("kessaro-c", "test");
  await db.runInAmbientTransaction(async () => {
    await execQueries("c", [put("a", 1)]);
    expect(await keysOf("c")).toEqual(["a"]);
  });
  // Not awaited here, so that the rejection can be checked below. The insert of "b" has succeeded
  // by the time of the throw, so its absence afterwards shows that it was rolled back.
  const failing = db.runInAmbientTransaction(async () => {
    await execQueries("c", [put("b", 1)]);
    throw new Error("changed my mind");
  });
  await expect(failing).rejects.toThrow("changed my mind");
  expect(await keysOf("c")).toEqual(["a"]);
});

test("nobody reads what a worker has left half done, but what somebody is still writing", async () => {
  await execQueries("orphans", [put("stored", 1)]);
  // What is imported at the top keeps its modules. Only the imports below get fresh ones, and
  // these have to be told of the server again.
  vi.resetModules();
  const { SqliteServerBackend } = await import("./sqlite_server_backend.ts");
  (await import("./server_state.ts")).setSqliteServerState(stateOfServer());
  // Stands for the browser's list of held locks: an owner whose name is in it is still at work,
  // any other has ended.
  vi.stubGlobal("navigator", { locks: { query: async () => ({ held: [{ name: "alive" }] }) } });
  for (const [owner, keys] of [
    ["ended", ["stored"]],
    ["alive", ["half", "stored"]],
  ] as const) {
    const half: QueryBatch = { type: "usual", values: [toQuery(put("half", 1))] };
    // Opens a transaction with `first` and never sends a `last`, as a worker does that ends in the
    // middle. The round of "ended" must come to nothing, or the next round would insert the key
    // "half" a second time and fail.
    await server.run("kessaro-orphans", half, { transactionId: owner, first: true, owner });
    const query = toQuery(sql`SELECT key FROM key_value_store ORDER BY key`);
    const [rows] = await new SqliteServerBackend("kessaro-orphans").run({ type: "usual", values: [query] });
    expect(rows!.map(({ key }) => key)).toEqual(keys);
  }
  vi.unstubAllGlobals();
});

test("a transaction that an ambient one overtakes ends by itself, and one that has joined it ends with it", async () => {
  const { db } = await getOrCreateSQLiteDatabase("kessaro-e", "test");
  const part = (transactionId: string, key: string, place: { first?: true; last?: true }) =>
    db.run({ type: "usual", values: [toQuery(put(key, 1))] }, { transactionId, ...place });
  await part("before", "a", { first: true });
  let rest: Promise<unknown> | undefined;
  const ambient = db.runInAmbientTransaction(async () => {
    // Not awaited yet: the last part of "before" has to be sent while this one is pending, so that
    // neither can hold up the other for good.
    const inside = execQueries("e", [put("c", 1)]);
    await part("before", "b", { last: true });
    await inside;
    await part("within", "d", { first: true });
    // The timer fires after the callback has returned, so the ambient transaction must stay open
    // until "within" has sent its last part. Otherwise "d" and "e" would not share one
    // transaction.
    rest = new Promise((resolve) => setTimeout(resolve)).then(() => part("within", "e", { last: true }));
  });
  await ambient;
  await rest;
  expect(await keysOf("e")).toEqual(["a", "b", "c", "d", "e"]);
});

test("a read goes on after the server was restarted, also when the clock is set meanwhile; a write does not pretend", async () => {
  await execQueries("d", [put("a", 1)]);
  await server.kill();
  // Starts while no server runs and stays pending until the new address is told below. Repeating a
  // read changes nothing, whereas a repeated write might count twice, so the write is rejected
  // with the lost connection as its cause.
  const read = keysOf("d");
  await expect(execQueries("d", [put("b", 1)])).rejects.toMatchObject({ cause: expect.any(LostConnection) });
  // Moves the clock a day ahead, so a wait that is measured by Date.now() would seem to have run
  // out during the restart.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 86_400_000);
  await server.restart();
  clock.mockRestore();
  tellOfServer();
  expect(await read).toEqual(["a"]);
});

test("the debug report shows what ran last, without texts", async () => {
  await execQueries("e", [put("my lawyer", 0)]);
  const lines = await sqliteDebugInfo();
  const start = lines.indexOf("========== SQLite DB: kessaro-e (running) ==========");
  // Without the heading, `start` would be -1 and the slice only the last line, so the match would
  // fail. A dot matches no line break, so duration, statement and values must stand in one line.
  // "my lawyer" has 9 characters and appears only as that length.
  expect(lines.slice(start).join("\n")).toMatch(
    /run=.*in_tr=true.*INSERT INTO key_value_store .* <> \[text of 9\] \[0\]/,
  );
});

/*
 * Tests the storage in a real browser, without a SQLite server. One browser serves all tests and
 * is reset before each. The work happens inside `evaluate`, on the global that `browser_page.ts`
 * sets up, and only values that can be copied come back. Several tests break something on purpose,
 * such as a worker, a store or a connection, and then check that the data is whole.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { TestBackend } from "../backend/test_backend.ts";
import type { browserStorage as pageStorage } from "./browser_page.ts";
import { StorageBrowser } from "./storage_browser.ts";

/**
 * Gives the global its type for functions that run in the page. It has to be `var`, as only that
 * adds a property to the type of `globalThis`.
 */
declare global {
  var browserStorage: typeof pageStorage;
}

let browser: StorageBrowser;
beforeAll(async () => {
  browser = await StorageBrowser.start(undefined, "browser.html");
});
beforeEach(() => browser.reset());
// If the start has failed there is no browser, and an error here would only hide the first one.
afterAll(() => browser?.stop());

test("without a SQLite server, notes are kept in the browser", async () => {
  const window = await browser.openWindow();
  await window.evaluate(async () => {
    await browserStorage.notes.lookup("kb1").insert({ _id: "note", text: "kept", time: 1_700_000_000_123 });
    await browserStorage.waitUntilChangesAreStored("test");
  });
  // On a busy machine a reload can end the database worker while the heavy one still writes. The window stops then, as after each
  // failure of a database, and the next reload finds everything.
  const read = async () => {
    await window.reload();
    const found = window.evaluate(() => browserStorage.notes.lookup("kb1").findOneAsync("note")).catch(() => undefined);
    // A window that has stopped may never answer. After ten seconds the attempt counts as empty,
    // and the poll reloads and asks again.
    return Promise.race([found, sleep(10_000)]);
  };
  await expect.poll(read, { timeout: 60_000 }).toMatchObject({ text: "kept", time: 1_700_000_000_123 });
});

// The owner's name selects the store, see `keepDocumentsInIndexedDb`, so the four rows cover both
// stores, with and without shared workers.
test.each([
  { owner: "sqliteUser", hasSharedWorkers: true },
  { owner: "sqliteUser", hasSharedWorkers: false },
  { owner: "indexedUser", hasSharedWorkers: true },
  { owner: "indexedUser", hasSharedWorkers: false },
])(
  "notes are stored, linked and synced, and outlive a failed store: $owner, shared workers $hasSharedWorkers",
  async ({ owner, hasSharedWorkers }) => {
    const backend = await TestBackend.start();
    onTestFinished(() => backend.stop());
    const options = { hasSharedWorkers, backend: { url: backend.url, signIn: backend.addAccount(owner) } };
    const sync = (owner: string) => browserStorage.zibs.lookup(owner).database.syncAll(true, "test");
    const children = (owner: string) => browserStorage.childrenOf(owner, "top");
    // What the backend has received, as opposed to what a window shows.
    const sent = (id: string) => backend.documentsOf(owner, "quanta").storedById.get(id)?.state;

    const first = await browser.openWindow(options);
    await first.evaluate(async (owner) => {
      const zibs = browserStorage.zibs.lookup(owner);
      // Their parent is still on the other device.
      for (const _id of ["own", "removed"]) await zibs.insert({ _id, parent: "top", key: [_id] });
      await zibs.remove("removed");
      await browserStorage.waitUntilChangesAreStored("test");
    }, owner);

    const second = await browser.openWindow(options);
    // The parent arrives only after its child "own" was stored, so the link must be made late, and
    // in a window that did not insert the child.
    backend.takeFromOtherDevice(owner, "quanta", [{ _id: "top" }, { _id: "other", parent: "top" }]);
    await second.evaluate(sync, owner);
    expect(await second.evaluate(children, owner)).toEqual(["other", "own"]);
    expect(sent("own")).toMatchObject({ doc: { key: ["own"] } });
    // A removal has to be sent as a mark with its time; if the note were merely absent, other
    // devices would never learn of it.
    expect(sent("removed")).toHaveProperty("removedAt");

    await second.evaluate(async (owner) => {
      // From here on the store counts as failed, so the update below cannot go the usual way.
      // `keepUnstoredChanges` must carry it over the reload.
      browserStorage.setDatabaseError("The disk has failed");
      await browserStorage.zibs.lookup(owner).update("own", { $set: { key: ["typed last"] } });
      await browserStorage.keepUnstoredChanges();
    }, owner);
    await second.reload();
    const text = (owner: string) => browserStorage.zibs.lookup(owner).findOneAsync("own");
    await expect.poll(() => second.evaluate(text, owner), { timeout: 30_000 }).toMatchObject({ key: ["typed last"] });
    await second.evaluate(sync, owner);
    expect(sent("own")).toMatchObject({ doc: { key: ["typed last"] } });
    expect(await second.evaluate(children, owner)).toEqual(["other", "own"]);

    const inSqlite = await second.evaluate(
      (owner) => browserStorage.execQuery(owner, browserStorage.sql`SELECT _id FROM quanta`),
      owner,
    );
    // With SQLite there are three rows: "own", "top" and "other", without the removed one. With
    // IndexedDB the table stays empty, which shows that the notes really went elsewhere.
    expect(inSqlite).toHaveLength(owner === "indexedUser" ? 0 : 3);
  },
);

test("a window that holds up the deletion of its IndexedDB database lets go of it and stops", async () => {
  const window = await browser.openWindow();
  const source = await window.evaluate(async () => {
    const notes = browserStorage.notes.lookup("indexed1");
    await notes.waitUntilReactiveStoreLoaded();
    // The browser delays a deletion until all connections to the database are closed, so success
    // comes only after the window has let go of its own.
    await new Promise((resolve) => (indexedDB.deleteDatabase(notes.database.databaseName).onsuccess = resolve));
    return browserStorage.getFirstDatabaseErrorInfo().firstDatabaseErrorSource;
  });
  expect(source).toBe("blocked_connection_close");
});

test("SQL in the browser: full text, values of every kind, all or nothing", async () => {
  const window = await browser.openWindow();
  const rows = await window.evaluate(async () => {
    const { execQueries, execQuery, sql } = browserStorage;
    await execQueries("kb2", [
      sql`CREATE TABLE numbers (key TEXT PRIMARY KEY, value)`,
      sql`INSERT INTO numbers VALUES ('time', ${1_700_000_000_123}), ('half', ${0.5}), ('none', ${undefined})`,
      sql`CREATE VIRTUAL TABLE words USING fts5(text, tokenize = 'trigram')`,
      sql`INSERT INTO words VALUES (${"Überraschung"})`,
    ]);
    // The first statement would empty the table, but the second one fails. The three rows read
    // afterwards show that the deletion was undone with it.
    const failing = execQueries("kb2", [sql`DELETE FROM numbers`, sql`INSERT INTO nowhere VALUES (1)`]);
    const failure = await failing.then(
      () => "",
      (error: Error) => error.message,
    );
    return [
      failure,
      await execQuery("kb2", sql`SELECT key, value, typeof(value) AS type FROM numbers ORDER BY key`),
      await execQuery("kb2", sql`SELECT text FROM words WHERE words MATCH ${"rasch"}`),
    ];
  });
  expect(rows).toEqual([
    expect.stringContaining("no such table: nowhere"),
    [
      { key: "half", value: 0.5, type: "real" },
      { key: "none", value: null, type: "null" },
      { key: "time", value: 1_700_000_000_123, type: "integer" },
    ],
    [{ text: "Überraschung" }],
  ]);
});

test("the database worker may end at any time: what was written is whole, and the windows go on", async () => {
  const window = await browser.openWindow();
  const counts = await window.evaluate(async () => {
    const { execQueries, execQuery, sql } = browserStorage;
    await execQueries("kb3", [sql`CREATE TABLE pairs (id INTEGER, text TEXT)`]);
    const text = "x".repeat(20_000);
    const counts: number[] = [];
    for (let round = 0; round < 5; round++) {
      // The two rows of a pair go in one call and so in one transaction. Half a pair would make
      // the count odd.
      const writes = Array.from({ length: 20 }, (_, id) =>
        execQueries("kb3", [
          sql`INSERT INTO pairs VALUES (${id}, ${text})`,
          sql`INSERT INTO pairs VALUES (${id}, ${text})`,
        ]),
      );
      // Waits for a later write in each round, number 0, 3, 6, 9 and then 12, so that the worker
      // ends at different points of the work. Half a second is the limit, in case that write never
      // finishes.
      await Promise.race([writes[round * 3], new Promise((resolve) => setTimeout(resolve, 500))]);
      new BroadcastChannel("crazy-sql").postMessage("die");
      // Writes that were under way may fail, which is allowed. They must all have settled before
      // the count, or it could still change.
      await Promise.allSettled(writes);
      // Must be answered although the worker has just ended, so this also shows that the window
      // gets a new one.
      const [row] = await execQuery<{ count: number }>("kb3", sql`SELECT count(*) AS count FROM pairs`);
      counts.push(row!.count);
    }
    return counts;
  });
  expect(counts.every((count) => count % 2 === 0)).toBe(true);
  expect(counts.at(-1)).toBeGreaterThan(0);
});

test("a database file belongs to one worker, until it keeps another one waiting too long", async () => {
  const window = await browser.openWindow();
  const seen = await window.evaluate(async () => {
    const { DatabaseFileLock } = browserStorage;
    const seen: string[] = [];
    const holder = new DatabaseFileLock("file", () => seen.push("stolen"), 300);
    // Another holder for the same file. Both wait at most 300 ms before they take the lock away
    // from whoever has it.
    const other = new DatabaseFileLock("file", () => {}, 300);
    seen.push(await holder.acquireShared());
    // The same object cannot take the lock twice; the second request is rejected at once instead
    // of waiting for itself.
    await holder.acquireShared().catch((error) => seen.push(error.message));
    const startedAt = Date.now();
    // The holder never releases, so this resolves only by taking the lock over. The holder's
    // callback adds "stolen" before the time is noted.
    await other.acquireShared();
    seen.push(Date.now() - startedAt >= 300 ? "after the time-out" : "too soon");
    // Asked for while the other one still has the lock. The release follows at once, so this time
    // it is handed over without a theft and no second "stolen" appears.
    const waiting = holder.acquireShared();
    other.releaseShared();
    seen.push(await waiting);
    return seen;
  });
  expect(seen).toEqual(["file", "prev lock no released!", "stolen", "after the time-out", "file"]);
});

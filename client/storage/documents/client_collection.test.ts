/*
 * Tests collections from the outside, against a real SQLite server: writes go through a storage's
 * collections, and what arrived is read from the tables with plain SQL. Opening a storage again on
 * the same server plays a restart, since only flushed data is there to be found. All tests share
 * one server and one user's database, so each uses collection names of its own. Flushes happen
 * only where a test asks for them, which makes the steps between write and store observable.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openStorage as openStorageWithTimer } from "./test_storage.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

/** Stored is what a test flushes: on a busy machine the timer would come between its steps. */
async function openStorage(from: TestServer) {
  const storage = await openStorageWithTimer(from);
  // Has to follow the opening, which creates the cache, and precede the first write of the test.
  vi.spyOn(storage.getDatabaseCache(), "startDatabaseStoreTimer").mockReturnValue();
  return storage;
}

/**
 * Goes past the client's memory to what is really stored, keyed by id. The documents lie in the
 * `doc` column as JSON text.
 */
async function rows(table: string): Promise<Record<string, StoredDocument>> {
  const stored = await server.query("kessaro-userA", `SELECT * FROM ${table}`);
  return Object.fromEntries(stored.map(({ _id, doc }) => [_id, JSON.parse(doc as string)]));
}

test("what was written is there after a restart, whole or by field", async () => {
  const first = await openStorage(server);
  const notes = first.notes("whole_or_field");
  const kept = await notes.insert({ title: "one", body: { a: 1, b: true }, tags: ["x"] });
  const removed = await notes.insert({ title: "gone" });
  // Inserted and removed before any flush: it must never show up in the main table, yet its
  // removal is recorded in the table of deleted documents, as the end of the test checks.
  const neverStored = await notes.insert({ title: "short-lived" });
  await notes.remove(neverStored._id);
  await first.flush();
  expect(Object.keys(await rows("whole_or_field")).sort()).toEqual([kept._id, removed._id].sort());

  // Another program added a field: a change of one field leaves it alone.
  await server.query("kessaro-userA", "UPDATE whole_or_field SET doc = json_set(doc, '$.foreign', 'kept')");
  // Null, an empty array and false are values to be stored, not fields to be dropped. The dotted
  // path must add `c` and leave `a` and `b` of the body alone.
  await notes.update(kept._id, { $set: { "body.c": null, title: "two", tags: [], done: false } });
  await notes.remove(removed._id);
  await first.flush();

  const second = await openStorage(server);
  const found = await second.notes("whole_or_field").findOneAsync(kept._id);
  // The first storage never heard of `foreign`, so its memory plus that field is what the
  // restarted one has to read. Had the flush written the whole document, the field would be gone.
  expect(found).toEqual({ ...notes.findOneRaw(kept._id), foreign: "kept" });
  expect(found).toMatchObject({ title: "two", body: { a: 1, b: true, c: null }, tags: [], done: false });
  const deleted = await rows("deleted_whole_or_field");
  expect(Object.keys(deleted).sort()).toEqual([removed._id, neverStored._id].sort());
  expect(deleted[removed._id]).toMatchObject({ title: "gone", deletedAt: expect.any(Number) });
});

test("a removed document that comes back before, during or after a flush is stored once and no longer counts as removed", async () => {
  const storage = await openStorage(server);
  const notes = storage.notes("comes_back");
  for (const id of ["before", "during", "after"]) await notes.insert({ _id: id, title: "old" });
  await storage.flush();

  for (const id of ["before", "during", "after"]) await notes.remove(id);
  // Removal and return both fall before the flush, so the two have to cancel out in what is
  // queued.
  await notes.insert({ _id: "before", title: "new" });
  // Splits the flush in two: what has been queued is prepared here and written by `flush` below.
  // The insert between them hits the moment when the removal of "during" is already on its way.
  notes.database.prepareFlush();
  await notes.insert({ _id: "during", title: "new" });
  await notes.database.flush(Date.now());
  // A crash now must not lose it.
  expect(Object.keys(await rows("comes_back")).sort()).toEqual(["before", "during"]);
  // The removal of "after" has been stored by now, so this insert has to undo it in both tables.
  await notes.insert({ _id: "after", title: "new" });
  await storage.flush();

  expect(Object.values(await rows("comes_back")).map(({ title }) => title)).toEqual(["new", "new", "new"]);
  expect(await rows("deleted_comes_back")).toEqual({});
});

test("bookkeeping tells edits of the user from changes that follow or come from elsewhere", async () => {
  const storage = await openStorage(server);
  const now = vi.spyOn(Date, "now");
  const notes = storage.notes("bookkeeping", { schema: { derived: { isDerived: true } } });
  now.mockReturnValue(100);
  await notes.insert({ _id: "a", title: "one", derived: 1 });
  expect(notes.findOneRaw("a")).toMatchObject({ m: 100, u: 100, p: 100, y: 100, o: 100, z: 3, owner: "userA" });

  // Name, time, fields set, write options, expected bookkeeping. The rows build on each other:
  // "nothing new" at 300 only repeats a title because the row before has set it.
  const cases: [string, number, object, object, object][] = [
    ["an edit", 200, { title: "two" }, {}, { u: 200, p: 200, y: 200 }],
    ["nothing new", 300, { title: "two" }, {}, { u: 200, p: 200, y: 300 }],
    ["a computed field", 400, { derived: 2 }, {}, { u: 200, p: 200, y: 400 }],
    ["from the backend", 500, { title: "three", u: 450 }, { fromServer: true }, { u: 450, p: 200, y: 500 }],
  ];
  // `m` must stay at 100 throughout. Only the real edit moves `p`, to 200, while `u` also takes
  // over the 450 that the backend's change brings along, not the local time 500.
  for (const [name, time, $set, options, expected] of cases) {
    now.mockReturnValue(time);
    await notes.update("a", { $set: $set as Record<string, unknown> }, options);
    expect(notes.findOneRaw("a"), name).toMatchObject({ m: 100, ...expected });
  }
  // The clock is shared by the whole file; left frozen, it would stamp the documents of later
  // tests too.
  now.mockRestore();
});

test("readers of a document that is not in memory are woken when it has come", async () => {
  const first = await openStorage(server);
  const { _id } = await first.notes("on_demand").insert({ title: "stored" });
  await first.flush();

  const storage = await openStorage(server);
  const notes = storage.notes("on_demand");
  const seen: (string | undefined)[] = [];
  storage.Tracker.autorun(() => void seen.push(notes.findOneAsyncReactive(_id)?.title), "test");
  // The first run finds nothing and starts the read; the document's arrival must run the function
  // again, exactly once.
  await vi.waitFor(() => expect(seen).toEqual([undefined, "stored"]));

  // Watches reads from here on. The document found above is in memory and must not be asked for
  // again, and "missing", named twice in one call and once more in the next, may cost a single
  // read.
  const read = vi.spyOn(notes.DatabaseStore!, "bulkGet");
  expect(await notes.findManyAsync([_id, "missing", "missing"])).toHaveLength(1);
  expect(await notes.findOneAsync("missing")).toBeUndefined();
  expect(read.mock.calls).toEqual([[["missing"]]]);
});

test("a search in the store does not bring back what memory knows better", async () => {
  const first = await openStorage(server);
  await first.notes("by_selector").insert({ _id: "a", title: "old" });
  await first.flush();

  const storage = await openStorage(server);
  const notes = storage.notes("by_selector");
  // Not flushed, so the store still holds the old title. The search there hits the row, and memory
  // has to overrule it: first because the title differs, then because the document is removed.
  await notes.update("a", { $set: { title: "new" } });
  expect(await notes.findOneAsync({ title: "old" }, { useIndex: "title" })).toBeUndefined();
  await notes.remove("a");
  expect(await notes.findOneAsync({ title: "old" }, { useIndex: "title" })).toBeUndefined();
});

test("writes take effect in the order in which they were asked for", async () => {
  const storage = await openStorage(server);
  const notes = storage.notes("in_order");
  // Nothing is awaited until all six writes have been asked for, so their order rests on the
  // collection alone. The second removal finds the document already gone and must not fail.
  const inserted = notes.insert({ _id: "a", steps: "0" });
  const updates = [1, 2, 3].map((step) => notes.update("a", { $set: { steps: `${step}`, [`step${step}`]: true } }));
  const twoRemovals = [notes.remove("a"), notes.remove("a")];
  await Promise.all([inserted, ...updates, ...twoRemovals]);
  await storage.flush();
  expect(await rows("in_order")).toEqual({});
  // The removed document carries the last value, "3", and the field of the first step: the updates
  // ran in order and before the removal.
  expect(await rows("deleted_in_order")).toMatchObject({ a: { steps: "3", step1: true } });
});

test("one transaction holds the changes of all collections: one that cannot be written keeps all out", async () => {
  const storage = await openStorage(server);
  const [notes, others] = [storage.notes("together_a"), storage.notes("together_b")];
  await notes.insert({ _id: "first" });
  await storage.flush();
  // Makes the database refuse one of the two tables, so that the flush fails although the other
  // could be written.
  await server.query(
    "kessaro-userA",
    "CREATE TRIGGER refuse BEFORE INSERT ON together_b BEGIN SELECT RAISE(ABORT, 'refused'); END",
  );
  // The failure is reported on the console, which is expected here and would only clutter the
  // output.
  vi.spyOn(console, "error").mockImplementation(() => {});
  await notes.insert({ _id: "second" });
  await others.insert({ _id: "third" });
  await expect(storage.flush()).rejects.toThrow("refused");
  expect(storage.hasDatabaseError()).toBe(true);
  // "second" went to the table that accepts inserts, and still must not be there: the refusal next
  // door rolled it back.
  expect(Object.keys(await rows("together_a"))).toEqual(["first"]);

  await server.query("kessaro-userA", "DROP TRIGGER refuse");
  // The failed storage stays in its error state, so the test goes on with a new one, which has to
  // insert the lost documents again.
  const restarted = await openStorage(server);
  await restarted.notes("together_a").insert({ _id: "second" });
  await restarted.notes("together_b").insert({ _id: "third" });
  await restarted.flush();
  expect(Object.keys(await rows("together_b"))).toEqual(["third"]);
});

test("memory lets go of what is stored and nobody needs, and reads it again when somebody looks", async () => {
  const storage = await openStorage(server);
  const notes = storage.notes("released", { keepInMemory: ({ title }: StoredDocument) => title === "kept" });
  for (const id of ["free", "watched", "kept"]) await notes.insert({ _id: id, title: id });
  // A running reader counts as need: "watched" has to stay although it is stored and
  // `keepInMemory` does not ask for it.
  const reader = storage.Tracker.autorun(() => void notes.findOne("watched"), "test");
  // Nothing has been flushed, so letting go of anything would lose it.
  expect(notes.clearZibFromReactiveStoreToFreeMemory()).toBe(0);
  await storage.flush();
  await notes.insert({ _id: "unsaved" });
  // Only "free" may go. "watched" has a reader, "kept" is held by the option, and "unsaved" came
  // after the flush.
  expect(notes.clearZibFromReactiveStoreToFreeMemory()).toBe(1);
  expect([...notes.ReactiveStore.docs.keys()]).toEqual(["watched", "kept", "unsaved"]);
  expect(await notes.findOneAsync("free")).toMatchObject({ title: "free" });
  reader.stop();
});

test("a long import is stored as a whole or not at all, and does not fill the memory", async () => {
  // The ids start with `fails`, "true0" or "false0", so that rows of the two runs can be told
  // apart.
  const importNotes = async (count: number, fails: boolean) => {
    const storage = await openStorage(server);
    const notes = storage.notes("imported");
    const result = notes.database.withLongRunningImportTransaction(() =>
      storage.writeGuarantee("import", { allowClearingDocsFromMemoryStoreDuringRun: true }, async () => {
        for (let i = 0; i < count; i++) {
          await notes.insert({ _id: `${fails}${i}` });
          // Runs after the 10th and the 20th insert, in the middle of the transaction.
          if (i % 10 === 9) await storage.getDatabaseCache().releaseUnusedDocsFromMemory("import");
        }
        if (fails) throw new Error("unreadable file");
        // Fewer than 25 documents in memory prove that some were let go before the import had
        // ended.
        return notes.ReactiveStore.numDocs();
      }),
    );
    // Holds the failure back so that the flush below still runs; returning `result` hands it on to
    // the caller.
    await result.catch(() => {});
    // What is left in memory must not follow.
    await storage.flush();
    return result;
  };
  await expect(importNotes(25, true)).rejects.toThrow("unreadable file");
  expect(await rows("imported")).toEqual({});
  expect(await importNotes(25, false)).toBeLessThan(25);
  expect(Object.keys(await rows("imported")).filter((id) => id.startsWith("false"))).toHaveLength(25);
});

test("a write reaches a document that memory lets go of while the write waits for its turn", async () => {
  const storage = await openStorage(server);
  const notes = storage.notes("released_meanwhile");
  for (const _id of ["a", "b", "c"]) await notes.insert({ _id, title: "old" });
  await storage.flush();
  const { withMutationLock } = await import("./stored/mutation_lock.ts");
  const { runWindowReceiver } = await import("../locks/window_receivers.ts");
  // Takes the lock first and keeps it for 10 ms, so the update and the removal below have to wait.
  // When their turn comes, all three documents have left memory, and both writes must fetch what
  // they need from the store.
  const releasing = withMutationLock(() => sleep(10).then(() => notes.clearZibFromReactiveStoreToFreeMemory()));
  await Promise.all([notes.update("a", { $set: { title: "new" } }), notes.remove("b")]);
  expect(await releasing).toBe(3);
  await storage.flush();
  expect(await rows("released_meanwhile")).toEqual({
    a: expect.objectContaining({ title: "new" }),
    c: expect.anything(),
  });
  // A window's changes are merged into documents that were read a moment before.
  await runWindowReceiver(async () => expect(notes.clearZibFromReactiveStoreToFreeMemory()).toBe(0));
});

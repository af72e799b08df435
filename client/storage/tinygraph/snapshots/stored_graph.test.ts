/*
 * Starts one client thread after another on the same test server and the same fake IndexedDB, and
 * checks that the graph of a later thread agrees with the documents. Between the starts the tests
 * change what the next one finds: the stored snapshot, the flush time in the database, the
 * database file or the clock. A last flushed time of 0 after a start shows that no snapshot was
 * used. The fake IndexedDB is imported first because the snapshot store looks for indexedDB just
 * once, when its module loads.
 */
import "fake-indexeddb/auto";
import { copyFileSync, renameSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openStorage } from "../../documents/test_storage.ts";
import { BrowserStore } from "../../local_store/browser_store.ts";
import { LinkType } from "../graph_codes.ts";
import { describeTestCard } from "../test_graph.ts";
import { startThread } from "../test_thread.ts";

let server: TestServer;
beforeEach(async () => {
  // Only Date is faked, so that a test can move the clock while real timeouts, such as the sleep
  // in loadTinyGraph, still run out.
  vi.useFakeTimers({ toFake: ["Date"] });
  server = await TestServer.start();
});
afterEach(() => {
  vi.useRealTimers();
  return server.stop();
});
const HOUR = 3_600_000;

const start = () => startThread(server);

/** What the graph answers, with everything by string id. */
async function answers({ graph, numberOf }: Awaited<ReturnType<typeof start>>) {
  const top = await numberOf("top");
  // No test inserts "elsewhere". It has a number only because a document names it as a tag, and
  // its status must therefore be "Missing".
  const elsewhere = (await graph.zibIdToNumberIdMapper.getPossiblyMissingNumberIdAsync__DANGEROUS__("elsewhere"))!;
  // The result is dropped. The call is awaited so that the children have been read before
  // orderedChildren, which does not wait.
  await graph.getUnsortedChildrenAsync(top);
  return {
    children: graph.orderedChildren(top),
    tagged: await graph.getTagChildrenAsync(elsewhere),
    cards: await graph.getCardsInDeck(top, false, false, 0, 0),
    missing: graph.getZibNodeIdLoadStatus(elsewhere),
  };
}

test("after a restart the graph is what it was, whatever has become of its snapshot", async () => {
  const first = await start();
  await first.insertZib("top", {});
  await first.insertZib("a", { parent: "top", tags: ["elsewhere"] });
  await first.insertZib("b", { parent: "top", orderKey: "Zz" });
  await first.insertCard("card", { zibId: "b" });
  vi.setSystemTime(Date.now() + HOUR);
  await first.flushGraph();
  await first.insertZib("c", { parent: "top", tags: ["elsewhere"] });
  await first.insertCard("other card", { zibId: "c" });
  await first.zibs.remove("a");
  // This stores the documents but no new snapshot, so the changes since flushGraph can reach a
  // later start only through the documents.
  await first.flush();
  // The snapshot alone would still have "a" as a child and under the tag, and would lack "c" and
  // "other card". A start that read nothing but the snapshot would fail here.
  const expected = {
    children: ["b", "c"],
    tagged: ["c"],
    cards: ["card", "other card"],
    missing: "Missing",
  };
  expect(await answers(first)).toEqual(expected);

  const snapshots = new BrowserStore<{ key: string; blob: Blob; version: number }>("tinygraph", "blobs", 1);
  const stored = (await snapshots.get(`${first.graph.storageID}_blocks_v2`))!;
  const flushTime = first.graph.getLastFlushedTime();
  const bytes = new Uint8Array(await stored.blob.arrayBuffer());
  const withBytes = (changed: Uint8Array<ArrayBuffer>) => ({ ...stored, blob: new Blob([changed]) });
  // Each round ends with a flush that writes a newer time, so the time has to be set back before
  // the next start.
  const setDatabaseFlushTime = (time: number) =>
    server.query("kessaro-userA", `UPDATE tiny_graph_metadata SET value = '${time}' WHERE key = 'lastFlushedTime'`);
  // Each case has a name, the snapshot to put back, the flush time in the database and the time
  // from which the start should go on. The damaged blob keeps its length and has one byte
  // inverted. In the last case the snapshot is one millisecond ahead of the database, so it must
  // be refused although it is whole.
  const cases: [string, typeof stored | undefined, number, number][] = [
    ["as it was stored", stored, flushTime, flushTime],
    ["lost", undefined, flushTime, 0],
    ["damaged", withBytes(bytes.map((byte, index) => (index === bytes.length - 20 ? ~byte : byte))), flushTime, 0],
    ["cut off", withBytes(bytes.slice(0, bytes.length / 2)), flushTime, 0],
    ["newer than the database", stored, flushTime - 1, 0],
  ];
  for (const [name, snapshot, databaseFlushTime, startedFrom] of cases) {
    // This also removes what the round before has stored, which the next start could otherwise
    // read instead.
    await snapshots.clear();
    if (snapshot) await snapshots.put(snapshot);
    await setDatabaseFlushTime(databaseFlushTime);
    const next = await start();
    expect(next.graph.getLastFlushedTime(), name).toBe(startedFrom);
    expect(await answers(next), name).toEqual(expected);
    // Without a parent it does not show up in the expected answers of later rounds. It takes a new
    // number, which the check at the end compares with the others.
    await next.insertZib(`new after ${name}`, {});
    await next.flushGraph();
  }
  const numbers = await server.query(
    "kessaro-userA",
    "SELECT x FROM quanta UNION ALL SELECT x FROM missing_ids_quanta",
  );
  // UNION ALL keeps duplicates, so a number given out twice makes the set smaller: 1, 2, 2 are
  // three rows but a set of two.
  expect(new Set(numbers.map((row) => row.x)).size).toBe(numbers.length);
});

test("a database that went on elsewhere is not read with a snapshot of what it has never had", async () => {
  const snapshots = new BrowserStore<{ key: string; blob: Blob; version: number }>("tinygraph", "blobs", 1);
  const file = path.join(server.homeFolder, "kessaro", "kessaro-userA", "kessaro.db");
  const first = await start();
  await first.insertZib("top", {});
  vi.setSystemTime(Date.now() + HOUR);
  await first.flushGraph();
  // The database is closed first, since a copy of an open SQLite file may lack the latest writes.
  await server.fetch("/db-close?dbName=kessaro-userA");
  copyFileSync(file, `${file}.carried`);

  // Here it goes on too, and longer than over there, but that is given up.
  vi.setSystemTime(Date.now() + 2 * HOUR);
  for (const id of ["given up", "given up too"]) await first.insertZib(id, { parent: "top" });
  await first.flushGraph();
  first.kill();
  const key = `${first.graph.storageID}_blocks_v2`;
  const givenUp = (await snapshots.get(key))!;

  await server.fetch("/db-close?dbName=kessaro-userA");
  renameSync(`${file}.carried`, file);
  await snapshots.clear();
  vi.setSystemTime(Date.now() - HOUR);
  const elsewhere = await start();
  await elsewhere.insertZib("written elsewhere", { parent: "top" });
  vi.setSystemTime(Date.now() + 2 * HOUR);
  await elsewhere.insertZib("at last", {});
  await elsewhere.flushGraph();
  elsewhere.kill();
  // Counted in hours from the start, the copy was made at 1, this snapshot at 3, "written
  // elsewhere" at 2 and the database's last flush at 4. The snapshot is thus older than the last
  // flush, and reading only what changed after 3 would miss the note from 2. What gives it away is
  // that its time is not among the database's snapshotTimes.
  await snapshots.put(givenUp);

  const { graph, numberOf } = await start();
  expect(await graph.getUnsortedChildrenAsync(await numberOf("top"))).toEqual(["written elsewhere"]);
});

test("documents from before there was a graph get numbers and links at the first start", async () => {
  const storage = await openStorage(server);
  const { describeTestCard, zibDocument } = await import("../test_graph.ts");
  const zibs = storage.notes("quanta");
  await zibs.insert(zibDocument("top", {}));
  await zibs.insert(zibDocument("b", { parent: "top", tags: ["elsewhere"] }));
  await zibs.insert(zibDocument("a", { parent: "top" }));
  await storage.notes("cards").insert({ _id: "card", ...describeTestCard({ zibId: "a" }) });
  await storage.flush();

  // "b" was inserted before "a", so the expected order is not that of insertion.
  const expected = { children: ["a", "b"], tagged: ["b"], cards: ["card"], missing: "Missing" };
  expect(await answers(await start())).toEqual(expected);
  expect(await answers(await start())).toEqual(expected);
});

test("what is written with a clock that stands before the snapshot's is in the graph after a crash", async () => {
  const first = await start();
  await first.insertZib("top", {});
  await first.insertZib("gone", { parent: "top" });
  await first.flushGraph();

  vi.setSystemTime(Date.now() - HOUR);
  const second = await start();
  // The clock is an hour behind the snapshot, but load has sealed the store's clock up to just
  // before the flush time. These writes therefore get that time or a later one, and the next start
  // finds them among the changes.
  await second.insertZib("child", { parent: "top" });
  await second.zibs.remove("gone");
  await second.flush();
  second.kill();

  const { graph, numberOf } = await start();
  // The same time as in the first thread shows that its snapshot was read, so "child" came from
  // the documents.
  expect(graph.getLastFlushedTime()).toBe(first.graph.getLastFlushedTime());
  expect(await graph.getUnsortedChildrenAsync(await numberOf("top"))).toEqual(["child"]);
});

test("a start right after a long import need not read what was imported", async () => {
  const first = await start();
  const database = first.getOrCreateDatabaseForOwner("userA");
  await database.withLongRunningImportTransaction(() => first.insertZib("imported", {}));
  const snapshots = new BrowserStore<{ key: string; blob: Blob }>("tinygraph", "blobs", 1);
  // The end of the import starts a flush that nobody awaits, so the test has to poll for the
  // snapshot.
  await vi.waitFor(async () => expect(await snapshots.get(`${first.graph.storageID}_blocks_v2`)).toBeDefined());
  first.kill();
  const next = await start();
  expect(next.graph.getLastFlushedTime()).toBeGreaterThan(0);
  expect(next.graph.getDocumentAndTopLevelNumberIds()).toEqual([await next.numberOf("imported")]);
});

test("a snapshot of the version before is read only while this device has never built a newer one", async () => {
  const first = await start();
  await first.insertZib("top", {});
  await first.flushGraph();
  const snapshots = new BrowserStore<{ key: string; version: number }>("tinygraph", "blobs", 1);
  const stored = (await snapshots.get(`${first.graph.storageID}_blocks_v2`))!;
  // A snapshot of version 26 is used while the highest version built is 26. Once 27 is noted it is
  // passed over, and the start reads all documents.
  for (const [highestBuilt, startedFrom] of [
    [26, first.graph.getLastFlushedTime()],
    [27, 0],
  ]) {
    // Both records are written anew in each round, as a start may have changed them. The type does
    // not mention the blob, but the spread carries it along.
    await snapshots.put({ ...stored, version: 26 });
    await snapshots.put({ key: "highestBuiltTinyGraphVersion-userA", version: highestBuilt });
    const next = await start();
    expect(next.graph.getLastFlushedTime()).toBe(startedFrom);
    next.kill();
  }
});

test("very large notes leave the trash only when the graph's snapshot knows of their removal", async () => {
  const { zibs, insertZib, flush, flushGraph } = await start();
  const { deleteLargeDeletedItems } = await import("../../local_store/large_removed_notes.ts");
  await server.query(
    "kessaro-userA",
    `INSERT INTO sync2 (_id, doc) VALUES ('quanta', '{"lastSync": ${2 * Date.now()}}')`,
  );
  await insertZib("small", {});
  await zibs.insert({ _id: "large", key: ["x".repeat(1_100_000)] });
  await flushGraph();
  for (const id of ["small", "large"]) await zibs.remove(id);
  await flush();
  // The removal is stored, but the snapshot is from before it. If the trash forgot the note now, a
  // start from that snapshot would find no sign that it had gone.
  expect(await deleteLargeDeletedItems("userA")).toBe(0);
  await flushGraph();
  expect(await deleteLargeDeletedItems("userA")).toBe(1);
  expect(await server.query("kessaro-userA", "SELECT _id FROM deleted_quanta")).toEqual([{ _id: "small" }]);
});

test("a note that was removed and came back since the snapshot is there once after a restart", async () => {
  const first = await start();
  await first.insertZib("top", {});
  const createdAt = Date.now();
  await first.insertZib("a", { parent: "top", fields: { createdAt } });
  await first.cards.insert({ _id: "card", createdAt, ...describeTestCard({ zibId: "a" }) });
  vi.setSystemTime(Date.now() + HOUR);
  await first.flushGraph();
  const removed = [
    [first.zibs, "a"],
    [first.cards, "card"],
  ] as const;
  // Copied before the removal, after which the collection no longer has them.
  const documents = removed.map(([collection, id]) => structuredClone(collection.findOneRaw(id)!));
  vi.setSystemTime(Date.now() + HOUR);
  for (const [collection, id] of removed) await collection.remove(id);
  await first.flush();
  for (const [index, [collection]] of removed.entries()) {
    // Without its old number x the document has to be given one on its return. Its createdAt still
    // lies before the snapshot and so does not show that it came back later.
    const { x: _number, ...fields } = documents[index]!;
    await collection.insert(fields as { _id: string });
  }
  await first.flush();
  for (const thread of [first, await start()]) {
    const top = await thread.numberOf("top");
    await thread.graph.getUnsortedChildrenAsync(top);
    // Only "top" may stand at the top level, and the next check allows a single link, to the
    // number that "a" has now. A leftover of its earlier life would appear as an extra entry in
    // one of them.
    expect(thread.graph.getDocumentAndTopLevelNumberIds()).toEqual([top]);
    expect(thread.graph.graph.linkedZibs(top, LinkType.CHILDREN)).toEqual([await thread.numberOf("a")]);
    expect(await thread.graph.getCardsInDeck(top, false, false, 0, 0)).toEqual(["card"]);
  }
});

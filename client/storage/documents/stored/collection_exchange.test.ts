/*
 * Two windows, A and B, and a worker share one test server, and their copies of a document have to
 * end equal however edits, removals and messages cross. A write waits in its window's queue until
 * a handover or `settle` carries it to the worker, and the tests then compare what `copies`
 * answers. Where a worker or page has ended, messages are taken out by hand and applied with
 * `isLate`, or replayed through `replaceWorker`. The server is shared, so each test names a
 * collection of its own. The short sleeps keep write times apart, because late changes are judged
 * by their times.
 */
import fc from "fast-check";
import { afterAll, beforeAll, expect, test } from "vitest";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { newDocumentsFirst } from "../../worker/kept_changes.ts";
import type { TakenChanges } from "../made_changes.ts";
import { openStorage } from "../test_storage.ts";
import { openThreads } from "../test_threads.ts";

/** A longer run: KESSARO_TEST_RUNS=5000 */
const RUNS = Number(process.env.KESSARO_TEST_RUNS ?? 50);

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

test("two windows that write different fields of one document both keep their edit", async () => {
  const { A, B, settle, copies } = await openThreads(server, "exchange_fields");
  await A.insert({ _id: "n", key: "k", map: { a: 1 } });
  await settle();
  // Only the written paths travel, so B's message carries `map.c` alone. If it carried the whole
  // `map`, the later arrival would wipe out the other window's entry.
  await Promise.all([A.update("n", { $set: { key: "k2", "map.b": 2 } }), B.update("n", { $set: { "map.c": 3 } })]);
  await settle();
  const all = await copies();
  expect(all[0]).toMatchObject({ key: "k2", map: { a: 1, b: 2, c: 3 } });
  for (const copy of all) expect(copy).toEqual(all[0]);
});

test("what the user types while older text comes back from the worker stays", async () => {
  const { A, handOver, receive, settle, copies } = await openThreads(server, "exchange_typing");
  await A.insert({ _id: "n", text: "" });
  await settle();
  const seen: string[] = [];
  // Notes the text at each change of A's store, since a brief return to an older text would be
  // gone by the end.
  A.ReactiveStore.changes.addListener(() => seen.push(A.findOneRaw("n")!.text));
  for (const text of ["a", "ab", "abc"]) {
    await A.update("n", { $set: { text } });
    // This brings the text of the round before.
    await receive("A");
    // The last text stays in A's queue, where it has to hold its own against older news until
    // `settle` hands it over.
    if (text !== "abc") await handOver("A");
  }
  // Equal neighbours count once, because an echo may write the same text again. A fallback would
  // still show, as in a, ab, a, ab, abc.
  expect(seen.filter((text, i) => text !== seen[i - 1])).toEqual(["a", "ab", "abc"]);
  await settle();
  for (const copy of await copies()) expect(copy?.text).toBe("abc");
});

test("removals and edits that cross end the same for everybody", async () => {
  const { A, B, worker, handOver, settle, tellWindows, copies } = await openThreads(server, "exchange_removal");
  const steps: [string, () => Promise<unknown>, string | undefined][] = [
    ["insert", () => A.insert({ _id: "n", text: "1" }), "1"],
    ["removal wins over an edit that arrives later", () => A.remove("n"), undefined],
    ["it comes back", () => B.insert({ _id: "n", text: "2" }), "2"],
    ["an edit, then a removal elsewhere", () => B.remove("n"), undefined],
    ["the worker itself writes", () => worker.insert({ _id: "n", text: "3" }), "3"],
  ];
  // The steps build on one another with the same id, and words in their names decide which
  // crossing edit is made first.
  for (const [name, step, expected] of steps) {
    // This edit waits in B's queue while A removes the document. When the worker finds nothing to
    // merge it into, it queues the removal again, so that B drops its copy too.
    const edit = name.includes("wins") ? B.update("n", { $set: { text: "lost" } }) : undefined;
    // Here the edit has already left A when B removes the document, so the worker gets to know
    // both.
    const before = name.includes("elsewhere")
      ? A.update("n", { $set: { text: "old" } }).then(() => handOver("A"))
      : undefined;
    await Promise.all([edit, before]);
    await step();
    tellWindows();
    await settle();
    await settle();
    const texts = (await copies()).map((copy) => copy?.text);
    expect(texts, name).toEqual([expected, expected, expected, expected]);
  }
});

test("a window asks for nothing that it cannot know yet: the worker merges into documents that only the store has", async () => {
  const first = await openStorage(server);
  await first.notes("exchange_lazy").insert({ _id: "n", text: "stored", other: 1 });
  await first.flush();
  const { A, worker, settle, copies } = await openThreads(server, "exchange_lazy");
  await A.update("n", { $set: { text: "changed" } });
  // Proves the starting point: the worker has to read the row before it merges. Otherwise it would
  // count the id as unknown, or lose `other`.
  expect(worker.findOneRaw("n")).toBeUndefined();
  await settle();
  for (const copy of await copies()) expect(copy).toMatchObject({ text: "changed", other: 1 });
});

test("a document that the worker before was writing when it ended is stored, although it could be read already", async () => {
  const { A, worker, settle, copies } = await openThreads(server, "exchange_half");
  await A.insert({ _id: "n", text: "new" });
  const made = A.takeMadeChanges("A")!;
  const doc = JSON.stringify(made.whole[0]);
  const text = "INSERT INTO exchange_half (_id, x, doc) VALUES ('n', 1, ?)";
  const transactionId = "half";
  // The transaction stays open, so the row stands for one that the ended worker was still writing.
  await server.run(
    "kessaro-userA",
    { type: "usual", values: [{ text, values: [doc] }] },
    { transactionId, first: true },
  );
  // The worker finds the document present and queues just its update time for storing. That small
  // write is what lets a flush notice that the row has vanished after the rollback.
  await worker.applyMadeChanges({ ...structuredClone(made), isLate: true });
  await server.run("kessaro-userA", { type: "usual", values: [] }, { transactionId, rollback: true });
  await copies();
  await settle();
  await expect.poll(async () => (await copies()).at(-1)).toMatchObject({ text: "new" });
});

test("of what two windows remove unread, the trash has everything, also what a third one has just written", async () => {
  const first = await openStorage(server);
  await first.notes("exchange_unread").insert({ _id: "n", text: "stored", other: 1 });
  await first.flush();
  const { A, B, worker, settle, copies } = await openThreads(server, "exchange_unread");
  await worker.update("n", { $set: { text: "later" } });
  for (const window of [A, B]) {
    // Neither window has read the document, so the removal carries only the id, the number and the
    // fields to set. The worker has to fill in the rest, including its own unsaved "later".
    await window.removeMany([{ _id: "n", numberId: 1, set: { reason: "test" } }]);
    expect([window.isStagedForDeletion("n"), await window.findOneAsync("n")]).toEqual([true, undefined]);
  }
  await settle();
  expect(await copies()).toEqual([undefined, undefined, undefined, undefined]);
  const removed = await server.query("kessaro-userA", "SELECT doc FROM deleted_exchange_unread");
  // The match also covers the length of the list: two removals of one document leave one row in
  // the trash.
  expect(removed.map(({ doc }) => JSON.parse(doc as string))).toMatchObject([
    { text: "later", other: 1, reason: "test" },
  ]);
});

test("whatever two windows write at the same time, all copies end equal", async () => {
  // Opened once for all runs, so a run begins with whatever document the one before it left
  // behind.
  const { A, B, worker, settle, copies } = await openThreads(server, "exchange_random");
  // The paths overlap on purpose: `map` replaces the record that `map.a` and `map.b` write into.
  // An undefined value removes a nested field but stores null in `title`.
  const step = fc.record({
    notes: fc.constantFrom(A, B, worker),
    action: fc.constantFrom("insert", "remove", "settle", "title", "map.a", "map.b", "map"),
    value: fc.constantFrom(1, 2, 3, null, undefined),
  });
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 30 }), async (steps) => {
      // Nothing waits for anything else, but messages keep their order.
      const writes: Promise<unknown>[] = [];
      let messages = Promise.resolve();
      for (const { notes, action, value } of steps) {
        if (action === "settle") messages = messages.then(settle);
        else if (action === "insert") writes.push(notes.insert({ _id: "n", title: value }));
        else if (action === "remove") writes.push(notes.remove("n"));
        else writes.push(notes.update("n", { $set: { [action]: action === "map" ? { a: value } : value } }));
        // Waiting only after the value 1 mixes finished writes with ones that still overlap.
        if (value === 1) await writes.at(-1);
      }
      await Promise.all(writes);
      await messages;
      await settle();
      await settle();
      // No particular value is expected, because the order of arrival decides it. Only equality
      // counts.
      const [first, ...others] = await copies();
      for (const other of others) expect(other).toEqual(first);
    }),
    { numRuns: RUNS },
  );
}, 60_000);

test("changes that an ended page has kept undo nothing that was written since", async () => {
  const { A, B, worker, settle } = await openThreads(server, "exchange_late");
  for (const _id of ["edited", "removed"]) await A.insert({ _id, text: "first" });
  await settle();
  await A.insert({ _id: "new", text: "first" });
  const stored = A.takeMadeChanges("A")!;
  // A copy is applied, because the worker stamps its own times into the objects it receives, and
  // `stored` is needed unchanged below.
  await worker.applyMadeChanges(structuredClone(stored));
  await A.update("edited", { $set: { text: "kept", other: "kept" } });
  await A.remove("removed");
  const kept = A.takeMadeChanges("A")!;

  await sleep(5);
  await settle();
  for (const id of ["edited", "removed", "new"]) await B.update(id, { $set: { text: "since" } });
  await settle();
  // `stored` arrives for the second time and `kept` for the first, both after B's edits. Fields
  // are judged singly: the older `text` gives way, while `other` has no rival and stays. The
  // removal is older than B's edit and is dropped.
  for (const made of [stored, kept]) await worker.applyMadeChanges({ ...made, isLate: true });
  expect(worker.findMany(["edited", "removed", "new"])).toMatchObject([
    { text: "since", other: "kept" },
    { text: "since" },
    { text: "since" },
  ]);
});

test("what two windows did one after the other stays so when the next worker hears of it the other way round", async () => {
  const { A, B, settle, replaceWorker, copies, handedOver } = await openThreads(server, "exchange_replaced");
  const write = (notes: typeof A, _id: string, text: string) => notes.update(_id, { $set: { text } });
  // Both writes happen before a handover, so the queue keeps only the whole document and forgets
  // the removal. `bringBackLater` settles in between, which makes them two messages.
  const bringBack = (_id: string) => B.remove(_id).then(() => B.insert({ _id, text: "back" }));
  const store = () => settle().then(() => copies());
  const bringBackLater = (_id: string) =>
    B.remove(_id)
      .then(store)
      .then(() => B.insert({ _id, text: "back" }));
  type Step = (id: string) => Promise<unknown>;
  // A missing text means that the document must be gone. The last step is A's, made after B's was
  // settled and never heard by the old worker.
  const cases: [what: string, step: Step, text?: string, withoutWorker?: Step][] = [
    ["edited", (id) => write(B, id, "by B"), "by B"],
    ["removed", (id) => B.remove(id)],
    ["removed after it was stored", (id) => copies().then(() => B.remove(id))],
    ["edited by both", (id) => write(B, id, "by B"), "by A again", (id) => write(A, id, "by A again")],
    ["edited, then removed", (id) => write(B, id, "by B"), undefined, (id) => A.remove(id)],
    ["brought back, then edited", bringBack, "by A again", (id) => write(A, id, "by A again")],
    ["brought back later, then edited", bringBackLater, "by A again", (id) => write(A, id, "by A again")],
  ];
  for (const [what, step, text, withoutWorker] of cases) {
    await A.insert({ _id: what, text: "by A" });
    await settle();
    await sleep(5);
    await step(what);
    await settle();
    await sleep(5);
    await withoutWorker?.(what);
    const made = A.takeMadeChanges("A");
    if (made) handedOver.A.push(structuredClone(made));
    // The order is turned against the times. In "edited", B's text comes before A's insertion and
    // must still win; in the "back" cases, A's last edit comes before the document that B brought
    // back.
    await replaceWorker(what.includes("back") ? ["A", "B"] : ["B", "A"]);
    await settle();
    await settle();
    const texts = (await copies(what)).map((copy) => copy?.text);
    expect(texts, what).toEqual([text, text, text, text]);
  }
});

test("what two pages have kept is whole again, also when the first has written to a line of the second", async () => {
  const { A, B, settle, replaceWorker, copies, handedOver } = await openThreads(server, "exchange_kept");
  for (const _id of ["edited", "removed"]) await B.insert({ _id, text: "by B" });
  await settle();
  await sleep(5);
  await A.update("edited", { $set: { text: "by A" } });
  await A.remove("removed");
  await settle();
  const kept = newDocumentsFirst([...handedOver.A, ...handedOver.B]);
  // A alone hands over what both pages kept, with new documents first, so that its edit finds the
  // line that B had inserted. The array is refilled in place, since the helper holds the same one.
  handedOver.A.splice(0, Number.POSITIVE_INFINITY, ...kept);
  await replaceWorker(["A"]);
  expect([(await copies("edited")).at(-1)?.text, (await copies("removed")).at(-1)]).toEqual(["by A", undefined]);
});

test("a text that gives way to a later one is told of when who has kept that one never saw it", async () => {
  const unheard: unknown[] = [];
  const { A, B, worker, handOver, settle } = await openThreads(server, "exchange_unseen", {
    sharedTexts: ["text"],
    async settleCrossed(_: unknown, { unheardTexts }: TakenChanges) {
      unheard.push(...(unheardTexts ?? []));
      // No edits in answer means that the settling ends after one round.
      return [];
    },
  });
  for (const _id of ["by both", "by A"]) await A.insert({ _id, text: "first" });
  await settle();
  await B.update("by both", { $set: { text: "by B" } });
  await handOver("B");
  await sleep(5);
  const kept = [];
  for (const text of ["by", "by A"]) {
    for (const _id of ["by both", "by A"]) await A.update(_id, { $set: { text } });
    kept.push(A.takeMadeChanges("A")!);
  }
  // Each message comes twice, and the repeats must report nothing more. "by B" is reported once,
  // when "by" replaces it; "by" then gives way to A's own next text, which is no loss to tell of.
  for (const made of [...kept, ...kept]) await worker.applyMadeChanges({ ...structuredClone(made), isLate: true });
  expect(worker.findOneRaw("by both")).toMatchObject({ text: "by A" });
  expect(unheard).toEqual([{ _id: "by both", field: "text", text: "by B" }]);
});

test("a document that only a window still has is stored anew when it is edited there", async () => {
  const { A, B, worker, settle, copies } = await openThreads(server, "exchange_unknown");
  await A.insert({ _id: "n", text: "old", other: 1 });
  await settle();
  await copies();
  // With the row deleted as well, the worker has the document neither in memory nor in the store,
  // and no removal is noted that would explain it.
  expect(worker.clearZibFromReactiveStoreToFreeMemory()).toBe(1);
  await server.query("kessaro-userA", "DELETE FROM exchange_unknown");
  await B.update("n", { $set: { text: "new" } });
  // In the first round the worker names the id as unknown and B queues its whole document. The
  // second round hands that over, which is how `other` comes back.
  await settle();
  await settle();
  for (const copy of await copies()) expect(copy).toMatchObject({ text: "new", other: 1 });
});

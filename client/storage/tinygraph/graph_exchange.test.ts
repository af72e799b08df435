/*
 * Replays random writes, message deliveries and worker deaths against two windows and one heavy
 * worker, then compares the graph that each thread ended with. Writes land in a window first; a
 * hand-over applies them in the worker, whose merged answer waits in an inbox for each window
 * until a receive step. The steps themselves run one after another, so conflicts come from
 * messages that are still undelivered. What was handed over is kept until a store step, because a
 * new worker needs it again. A second test forces two Zibs onto one number.
 */
import "fake-indexeddb/auto";
import fc from "fast-check";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { MadeChanges, MergedChanges } from "../documents/made_changes.ts";
import { BrowserStore } from "../local_store/browser_store.ts";
import { startThread } from "./test_thread.ts";

let server: TestServer;
beforeAll(async () => {
  // Only the date is faked. Real timers keep running, so code that awaits a timeout still goes on.
  vi.useFakeTimers({ toFake: ["Date"] });
  server = await TestServer.start();
});
afterAll(() => {
  vi.useRealTimers();
  // Returning the promise makes the runner wait until the server has stopped.
  return server.stop();
});
const HOUR = 3_600_000;
/** A longer run: KESSARO_TEST_RUNS=5000 */
const RUNS = Number(process.env.KESSARO_TEST_RUNS ?? 15);

type Thread = Awaited<ReturnType<typeof startThread>>;
/**
 * With so few ids the two windows often write the same Zib before they hear of each other.
 */
const ZIBS = 6;
/**
 * Both bounds are inclusive, hence the minus one: 0 to 5. `zib` and `other` are drawn separately
 * and may be equal, so a Zib can be its own parent or tag.
 */
const zib = fc.integer({ min: 0, max: ZIBS - 1 });
const writes = ["insert", "insert", "remove", "move", "tag", "untag", "insert card", "move card", "remove card"];
const step = fc.record({
  by: fc.constantFrom("A", "B"),
  do: fc.oneof(
    { weight: 8, arbitrary: fc.constantFrom(...writes) },
    { weight: 4, arbitrary: fc.constantFrom("hand over", "receive") },
    { weight: 1, arbitrary: fc.constantFrom("store", "store the graph", "kill the worker") },
  ),
  zib,
  other: zib,
});

/** Two windows and their heavy worker. Messages arrive only when the test delivers them. */
async function openThreads() {
  const asWorker = { ownsLocalStore: true, hasOtherThreads: true };
  const asWindow = { ownsLocalStore: false, hasOtherThreads: true };
  let worker = await startThread(server, asWorker);
  let starting: Promise<void> = Promise.resolve();
  const dead = new Set<Thread>();
  /** What a worker had not answered when it died, windows ask the next one. */
  const ask = async (name: string, args: unknown[]): Promise<unknown> => {
    // While a new worker starts, `worker` still holds the dead one, so a question must wait here
    // first.
    await starting;
    // Kept apart from `worker`, which may be replaced during the call. An answer from a worker
    // that died meanwhile is dropped and the question is put again, so one question can run twice.
    const asked = worker;
    const answer = await asked.heavyFunctions[name]!(...args);
    return dead.has(asked) ? ask(name, args) : answer;
  };
  const names = Object.keys(worker.heavyFunctions);
  const heavyWorker = {
    heavyFunctions: Object.fromEntries(names.map((name) => [name, (...args: unknown[]) => ask(name, args)])),
  };
  const startWindow = () => startThread(server, asWindow, heavyWorker);
  const windows: Record<string, Thread> = { A: await startWindow(), B: await startWindow() };
  const inboxes: Record<string, MergedChanges[]> = { A: [], B: [] };
  /** Windows hand these over again when the worker dies. */
  let unstored: MadeChanges[] = [];

  const collectionOf = (thread: Thread, { collectionName }: MadeChanges | MergedChanges) =>
    collectionName === "cards" ? thread.cards : thread.zibs;

  async function take(made: MadeChanges): Promise<void> {
    const collection = collectionOf(worker, made);
    // The clone stands in for the copy that a message between threads makes: without it, worker
    // and window would share objects and a change in one would show in the other.
    await worker.runWindowReceiver(() => collection.applyMadeChanges(structuredClone(made)));
    const merged = collection.takeMergedChanges();
    // The sender gets the merged result too, since the worker may have decided otherwise than the
    // window, for example on a number.
    if (merged) for (const inbox of Object.values(inboxes)) inbox.push(structuredClone(merged));
  }
  async function handOver(name: string): Promise<void> {
    const { zibs, cards } = windows[name]!;
    const made = [zibs, cards].flatMap((collection) => collection.takeMadeChanges(name) ?? []);
    // Noted before the worker takes them, and dropped only after a flush.
    unstored.push(...made);
    for (const changes of made) await take(changes);
  }
  return {
    windows,
    startWindow,
    handOver,
    worker: () => worker,
    async receive(name: string) {
      const thread = windows[name]!;
      // The inbox is emptied before the first message is applied, so each message is applied once
      // and in the order of arrival.
      for (const message of inboxes[name]!.splice(0))
        await thread.runWindowReceiver(() => collectionOf(thread, message).applyMergedChanges(message));
    },
    async store() {
      await worker.flush();
      unstored = [];
    },
    async storeGraph() {
      // The exclusive moment waits for the writes of all windows.
      for (const name of Object.keys(windows)) await handOver(name);
      // The faked clock stands still between these jumps, and they add up: after three such steps
      // it is three hours ahead.
      vi.setSystemTime(Date.now() + HOUR);
      await worker.flushGraph();
      unstored = [];
    },
    async killWorker() {
      worker.kill();
      dead.add(worker);
      starting = startThread(server, asWorker).then((next) => {
        worker = next;
      });
      // Without this wait the changes below would go to the dead worker. They are merged anew and
      // sent to both inboxes, so a window may receive a change that it has already applied.
      await starting;
      for (const made of unstored) await take(made);
    },
  };
}

test(
  "whatever windows do at once, all threads end with one graph, also when the worker dies",
  async () => {
    // Opened once for all runs, so the threads carry their graphs from one run into the next.
    const { windows, worker, startWindow, handOver, receive, store, storeGraph, killWorker } = await openThreads();
    const snapshots = new BrowserStore("tinygraph", "blobs", 1);
    let run = 0;
    await fc.assert(
      fc.asyncProperty(fc.array(step, { minLength: 5, maxLength: 40 }), async (steps) => {
        // A fresh prefix keeps the runs apart in the shared threads. It also counts the repeats
        // with which fast-check shrinks a failing case.
        const prefix = `run ${++run} zib `;
        for (const { by, do: what, zib, other } of steps) {
          const { zibs, cards, insertZib, insertCard } = windows[by]!;
          const id = prefix + zib;
          const cardId = `${id} card`;
          const otherId = prefix + other;
          const setTag = (t: boolean) => zibs.update(id, { $set: { [`${Z.TYPE_PARENT_DICT}.${otherId}`]: { t } } });
          // Looks only into this window: if the other one has inserted the same id and that is not
          // received yet, both insert it. When the Zib is there, no branch matches and the step
          // does nothing.
          if (what === "insert" && !zibs.findOne(id)) await insertZib(id, { parent: otherId });
          else if (what === "remove") await zibs.remove(id);
          else if (what === "move") await zibs.update(id, { $set: { [Z.PARENT]: otherId } });
          else if (what === "tag") await setTag(true);
          else if (what === "untag") await setTag(false);
          else if (what === "insert card" && !cards.findOne(cardId)) await insertCard(cardId, { zibId: id });
          else if (what === "move card") await cards.update(cardId, { $set: { zibId: otherId } });
          else if (what === "remove card") await cards.remove(cardId);
          else if (what === "hand over") await handOver(by);
          else if (what === "receive") await receive(by);
          else if (what === "store") await store();
          else if (what === "store the graph") await storeGraph();
          else if (what === "kill the worker") await killWorker();
        }
        // Both hand over before either receives. In one loop, A would receive before B had handed
        // over, and would miss B's last writes.
        for (const name of ["A", "B"]) await handOver(name);
        for (const name of ["A", "B"]) await receive(name);
        await store();

        const expected = await graphOf(worker(), prefix);
        expect(await graphOf(windows.A!, prefix), "window A").toEqual(expected);
        expect(await graphOf(windows.B!, prefix), "window B").toEqual(expected);
        // Every other new window finds no snapshot.
        if (run % 10 === 5) await snapshots.clear();
        // With 15 runs, a window starts after runs 5, 10 and 15. It has no inbox, so it must reach
        // the same graph by loading alone.
        if (run % 5 === 0) expect(await graphOf(await startWindow(), prefix), "new window").toEqual(expected);
      }),
      { numRuns: RUNS },
    );
  },
  // Each new worker loads all modules anew, which takes long on a busy machine.
  Math.max(180_000, RUNS * 1000),
);

test("a document from a window whose number belongs to another Zib gets one of its own", async () => {
  const { windows, worker, handOver, receive } = await openThreads();
  await worker().insertZib("other", {});
  const number = await worker().numberOf("other");
  await windows.A!.insertZib("parent", {});
  await windows.A!.insertZib("child", { parent: "parent" });
  // As if all numbers had been given anew since this window started.
  windows.A!.zibs.findOneRaw("parent")!.x = number;
  // The worker meets a number that it has given to `other`. The receive then brings its decision
  // back to the window.
  await handOver("A");
  await receive("A");
  const numbers = await Promise.all(["other", "parent", "child"].map((id) => worker().numberOf(id)));
  expect(new Set(numbers).size).toBe(3);
  // Each thread is asked under its own number for `parent`: the link from `child` must have
  // followed when the number changed.
  for (const thread of [worker(), windows.A!])
    expect(await thread.graph.getUnsortedChildrenAsync(await thread.numberOf("parent"))).toEqual(["child"]);
});

/** Who is there, and who names whom. The number of a Zib that is not there may differ between threads. */
async function graphOf({ graph }: Thread, prefix: string) {
  const answers: Record<string, unknown> = {};
  for (let index = 0; index < ZIBS; index++) {
    const id = prefix + index;
    const number = await graph.zibIdToNumberIdMapper.getPossiblyMissingNumberIdAsync__DANGEROUS__(id);
    // A thread that never heard of the id counts the same as one that knows it but finds nothing
    // there. If Zib 2 is removed while Zib 4 still has it as parent, the entry stays, with
    // "missing" as number and Zib 4 among the children.
    if (number === undefined) continue;
    const isPresent = graph.getZibNodeIdLoadStatus(number) === "Present";
    // Sorted because threads may have learned of the links in different orders.
    const children = (await graph.getUnsortedChildrenAsync(number)).sort();
    const tagged = (await graph.getTagChildrenAsync(number)).sort();
    const cards = (await graph.getCardsInZib(number)).sort();
    if (isPresent || children.length + tagged.length + cards.length > 0)
      answers[id] = { number: isPresent ? number : "missing", children, tagged, cards };
  }
  return answers;
}

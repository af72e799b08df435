/*
 * Runs the consumer jobs against a real test server through three starts of the storage that share
 * its database. One consumer of `notes` records each page it gets in `seen`, and `takeSeen`
 * empties that list between the steps, so each expectation covers only what came since the one
 * before. The steps build on each other: a later start gets few ids only because the earlier one
 * stored how far it came.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openStorage } from "../documents/test_storage.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

test("a consumer gets every change once, in pages, and goes on after a restart where it stopped", async () => {
  const seen: string[][] = [];
  let begin = () => {};
  const start = async () => {
    const storage = await openStorage(server);
    const { provide } = await import("#libs/shared/service.ts");
    const { consumerJobs } = await import("../needs.ts");
    const { localStore } = await import("../jobs/needs.ts");
    const runner = await import("./consumer_runner.ts");
    provide(consumerJobs, { runConsumersNextTime: runner.runConsumersNextTime });
    provide(localStore, { openKnowledgeBases: () => [], flushToDatabaseStore: storage.flush });
    const made = storage.notes("made");
    runner.registerConsumer({
      topic: "test",
      collectionName: "notes",
      async run({ ids, removedIds }) {
        begin();
        // Keeps a run open long enough for a second call to meet it halfway.
        await sleep(20);
        // `made` has no consumer, so this write asks for no further run.
        if (ids.length === 1) await made.insert({ _id: ids[0] });
        seen.push([...ids, ...removedIds.map((id) => `-${id}`)]);
      },
    });
    return { ...runner, notes: storage.notes(), Tracker: storage.Tracker };
  };
  const takeSeen = () => seen.splice(0);

  const first = await start();
  await Promise.all(Array.from({ length: 1500 }, (_, index) => first.notes.insert({ _id: `n${index}` })));
  await first.finishConsumerJobs();
  const pages = takeSeen();
  // 1500 changes with a page size of 1000 give one full page and a rest of 500.
  expect(pages.map((page) => page.length)).toEqual([1000, 500]);
  expect(new Set(pages.flat()).size).toBe(1500);
  await first.finishConsumerJobs();
  expect(takeSeen()).toEqual([]);
  // The timer may have begun the run.
  await first.notes.insert({ _id: "late" });
  const hasBegun = new Promise<void>((resolve) => {
    begin = resolve;
  });
  void first.finishConsumerJobs();
  await hasBegun;
  // The run has already taken its knowledge base off the waiting list, so this call must wait for
  // the run's lock. If it returned at once, `seen` would still be empty.
  await first.finishConsumerJobs();
  expect(takeSeen()).toEqual([["late"]]);

  const second = await start();
  await second.notes.update("n7", { $set: { text: "new" } });
  await second.notes.remove("n8");
  await second.finishConsumerJobs();
  expect(takeSeen()).toEqual([["n7", "-n8"]]);

  // Changes are read by time after the stored start point, so a time taken plainly from this clock
  // would lie before it and the update of `n9` would be missed.
  const anHourAgo = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000);
  const third = await start();
  await third.notes.update("n9", { $set: { text: "after the clock was set back" } });
  await third.finishConsumerJobs();
  anHourAgo.mockRestore();
  expect(takeSeen()).toEqual([["n9"]]);
  // What it made of a page is stored by the time the page counts as handled.
  expect(await server.query("kessaro-userA", "SELECT _id FROM made WHERE _id = 'n9'")).toHaveLength(1);
});

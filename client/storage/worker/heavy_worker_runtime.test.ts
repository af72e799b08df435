/*
 * Runs the heavy worker's commands directly, with no link between threads, to check two promises
 * to windows: a function sees what its window wrote before, and a call that waits for the worker's
 * writes ends when they are stored. Storage opened with `ownsLocalStore: false` plays the window,
 * with `true` the worker. The worker's modules are imported after its storage has been opened.
 */
import "fake-indexeddb/auto";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openStorage } from "../documents/test_storage.ts";
import type { LinkerRef } from "./link/gigalink.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

test("a function of the heavy worker sees what its window had written before", async () => {
  const window = await openStorage(server, { ownsLocalStore: false, hasOtherThreads: true });
  const written = window.notes();
  await written.insert({ _id: "a", title: "old" });
  // Taken after each write, so that the insert and the update are handed over separately and the
  // function can run between them.
  const inserted = written.takeMadeChanges("window")!;
  await written.update("a", { $set: { title: "new" } });
  const updated = written.takeMadeChanges("window")!;

  const worker = await openStorage(server, { ownsLocalStore: true, hasOtherThreads: true });
  const { HeavyWorkerRuntime } = await import("./heavy_worker_runtime.ts");
  const { heavyFunctionModules } = await import("./needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  const notes = worker.notes();
  provide(heavyFunctionModules, { readTitle: async () => async () => (await notes.findOneAsync("a"))?.title });

  const sender = {} as LinkerRef;
  const titles: unknown[] = [];
  for (const made of [inserted, updated]) {
    await HeavyWorkerRuntime.sendUpdatesAfterWriteGuarantee(sender, "test", [structuredClone(made)]);
    // The hand-over answers once the collection is found, which can be before the change is
    // applied. This call then waits for the `receiving` lock, so round one reads "old" and round
    // two "new".
    const { result } = await HeavyWorkerRuntime.runHeavyWorkerFunctionAndWaitForWrites(sender, "readTitle", []);
    titles.push(result);
  }
  expect(titles).toEqual(["old", "new"]);
});

test("a call that waits for what the worker writes is answered when that is in the database", async () => {
  // The threads above may still open their database, and only browsers have the lock that keeps two from migrating it.
  const ownServer = await TestServer.start();
  onTestFinished(() => ownServer.stop());
  const worker = await openStorage(ownServer, { ownsLocalStore: true, hasOtherThreads: true });
  const { HeavyWorkerRuntime } = await import("./heavy_worker_runtime.ts");
  const { heavyFunctionModules } = await import("./needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  const notes = worker.notes("written");
  provide(heavyFunctionModules, { write: async () => async () => notes.insert({ _id: "w", title: "mine" }) });
  // Without `writesCanBeRepeated` the call goes through `storeAll` before it answers. The empty
  // argument list names no knowledge base, so it waits for all of them.
  const options = { waitForWorkerWrites: true };
  await HeavyWorkerRuntime.runHeavyWorkerFunctionAndWaitForWrites({} as LinkerRef, "write", [], options);

  // As after the worker's end: another one knows only what is stored.
  const next = await openStorage(ownServer, { ownsLocalStore: true, hasOtherThreads: true });
  expect((await next.notes("written").findOneAsync("w"))?.title).toBe("mine");
});

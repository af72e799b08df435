/*
 * Sends one large write between two modules on the same channel and checks that it is applied in a
 * single call.
 */
import { expect, test, vi } from "vitest";
import type { MergedChanges } from "../documents/made_changes.ts";
import { WindowSyncModule } from "./window_sync_module.ts";

// Without this the constructor returns before it opens a channel.
vi.mock("../locks/storage_mode.ts", async (original) => ({ ...(await original()), useHeavyWorker: true }));

test("thousands of documents take effect together, without those of a worker that ended midway", async () => {
  const applied: string[][] = [];
  const applyMergedChanges = async ({ documents }: MergedChanges) => void applied.push(documents.map(({ _id }) => _id));
  const [worker] = [0, 1].map(() => new WindowSyncModule({ owner: "a", collectionName: "notes", applyMergedChanges }));
  // 4500 documents travel as 2000, 2000 and 500. Only the last message applies them, joined in
  // order; "half told" has counter 1, not 2, and is dropped.
  const ids = Array.from({ length: 4500 }, (_, index) => `note ${index}`);
  const ended = new BroadcastChannel(worker.windowSyncKey);
  ended.postMessage({ workerWriteBatchCounter: 1, ahead: [{ _id: "half told" }] });
  ended.close();
  worker.send({ workerWriteBatchCounter: 2, merged: { documents: ids.map((_id) => ({ _id })) } as MergedChanges });
  await expect.poll(() => applied).toEqual([ids]);
});

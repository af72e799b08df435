/*
 * Runs the window's hand-over queue against a fake heavy worker that numbers each batch and
 * records the last changes it got. Both tests share the module's state: the first starts the
 * listeners and reports the worker ready, and the second relies on that and on the queue being
 * empty again.
 */
import { expect, test, vi } from "vitest";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import { heavyWorkerReadyEvent, notesMissingEvent } from "./heavy_worker_client.ts";
import { forgetOwnKeptChanges, keepChanges, leaveChanges } from "./kept_changes.ts";
import { storedWindowBatch } from "./window_batches.ts";
import { handOverToWorker, keepWaitingChanges, startHandOvers } from "./window_hand_over.ts";

/**
 * Mock factories run before the imports, so the state they share has to be hoisted with them.
 */
const made = vi.hoisted(() => ({ changes: [] as MadeChanges[], sent: [] as MadeChanges[], number: 0 }));
vi.mock("./kept_changes.ts", () => ({
  keepChanges: vi.fn(async () => {}),
  forgetOwnKeptChanges: vi.fn(async () => {}),
  leaveChanges: vi.fn(async () => {}),
}));
vi.mock("./worker_writes.ts", () => ({ allCollections: () => [{ takeMadeChanges: () => made.changes.splice(0) }] }));
vi.mock("./heavy_worker_client.ts", async () => {
  const { EventHub } = await import("#client/runtime/signals/event_hub.ts");
  const worker = {
    async sendUpdatesAfterWriteGuarantee(_name: string, changes: MadeChanges[]) {
      made.sent = changes;
      return { electionValue: "w", number: ++made.number };
    },
  };
  return {
    getHeavyWorker: async () => worker,
    heavyWorkerEndedEvent: new EventHub("ended"),
    heavyWorkerReadyEvent: new EventHub("ready"),
    notesMissingEvent: new EventHub("missing"),
  };
});

const write = async (...ids: string[]) => {
  made.changes.push(...ids.map((knowledgeBaseId) => ({ knowledgeBaseId }) as MadeChanges));
  await handOverToWorker("write", { reloadAfterwards: false });
};

test("the browser keeps what waits for a full disk once, and nothing that is stored by then", async () => {
  startHandOvers();
  heavyWorkerReadyEvent.dispatchEvent();
  await write("roomy");
  await write("full");
  const kept = () =>
    vi.mocked(keepChanges).mock.calls.map(([all]) => all.map(({ knowledgeBaseId }) => knowledgeBaseId));
  await keepWaitingChanges();
  await keepWaitingChanges();
  expect(kept()).toEqual([["roomy", "full"]]);
  // "roomy" went in batch 1 and "full" in batch 2. With no entry in `behind`, "roomy" counts as
  // stored up to 2 and is dropped; "full" stays, as 2 > 0. The shrunken queue makes the next call
  // keep changes again, but only once. "w" must match the fake worker's election value, or nothing
  // is dropped.
  storedWindowBatch.receive({ electionValue: "w", number: 2, behind: { full: 0 } });
  await waitOneTick();
  await keepWaitingChanges();
  await keepWaitingChanges();
  expect(kept()).toEqual([["roomy", "full"], ["full"]]);
  storedWindowBatch.receive({ electionValue: "w", number: 2, behind: {} });
  await expect.poll(() => vi.mocked(forgetOwnKeptChanges).mock.calls.length).toBe(1);
});

test("no further worker gets what is for a knowledge base whose disk was taken away", async () => {
  await write("stick", "here");
  await write("stick");
  notesMissingEvent.dispatchEvent("stick");
  expect(leaveChanges).toHaveBeenCalledExactlyOnceWith("stick", [
    { knowledgeBaseId: "stick" },
    { knowledgeBaseId: "stick" },
  ]);
  // A ready worker gets the whole remaining queue in one call, marked late. The second hand-over
  // held only "stick" and is gone.
  heavyWorkerReadyEvent.dispatchEvent();
  await waitOneTick();
  expect(made.sent).toEqual([{ knowledgeBaseId: "here", isLate: true }]);
});

/*
 * Plays two windows and a worker in one process, each with storage modules of its own, against one
 * test server. A hand-over takes a window's changes straight into the worker, and the merged
 * result then waits in both inboxes until that window receives, so a test chooses the
 * interleaving. Hand-overs are also recorded, to be replayed into a replacement worker.
 */
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { ClientCollection } from "./client_collection.ts";
import type { MadeChanges, MergedChanges } from "./made_changes.ts";
import { openStorage } from "./test_storage.ts";

type Notes = ClientCollection<StoredDocument>;
type WindowName = "A" | "B";

const WINDOW = { ownsLocalStore: false, hasOtherThreads: true };
const WORKER = { ownsLocalStore: true, hasOtherThreads: true };

/** For tests: two windows and the heavy worker. Messages arrive only when the test delivers them. */
export async function openThreads(server: TestServer, collectionName: string, options = {}) {
  let workerStorage = await openStorage(server, WORKER);
  const openWorker = async (): Promise<Notes> => {
    const notes = workerStorage.notes(collectionName, options);
    // Node has no lock that would keep several threads from migrating one database at once.
    await notes.hasInitialized.waitUntilTrue();
    return notes;
  };
  let worker = await openWorker();
  const openWindow = async (): Promise<Notes> => (await openStorage(server, WINDOW)).notes(collectionName, options);
  const windows = { A: await openWindow(), B: await openWindow() };
  const inboxes: Record<WindowName, MergedChanges[]> = { A: [], B: [] };

  // Not cleared by a replacement, so a second one replays from the first hand-over again.
  const handedOver: Record<WindowName, MadeChanges[]> = { A: [], B: [] };

  async function handOver(name: WindowName): Promise<void> {
    const made = windows[name].takeMadeChanges(name);
    // Recorded before the worker applies it, and cloned separately for each, so that nothing done
    // to one copy alters a later replay.
    if (made) handedOver[name].push(structuredClone(made));
    if (made) await worker.applyMadeChanges(structuredClone(made));
    // Also without new changes from this window, so that whatever else the worker has merged goes
    // out.
    tellWindows();
  }
  /** What the last one has not flushed is gone. The windows hand over again, one after the other. */
  async function replaceWorker(names: readonly WindowName[]): Promise<void> {
    // Has to precede the reassignment, because each storage has a cache of its own.
    workerStorage.getDatabaseCache().knowledgeBaseIdToDatabaseMap.clear();
    workerStorage = await openStorage(server, WORKER);
    worker = await openWorker();
    // The order follows `names`, not the time of writing: with B before A, all of B's hand-overs
    // come before A's first.
    for (const made of names.flatMap((name) => handedOver[name]))
      await worker.applyMadeChanges({ ...structuredClone(made), isLate: true });
    tellWindows();
  }
  function tellWindows(): void {
    const merged = worker.takeMergedChanges();
    if (merged) for (const inbox of Object.values(inboxes)) inbox.push(structuredClone(merged));
  }
  async function receive(name: WindowName): Promise<void> {
    // The inbox is emptied before the first await, so a message that arrives meanwhile waits for
    // the next call.
    for (const message of inboxes[name].splice(0)) await windows[name].applyMergedChanges(message);
  }
  async function settle(): Promise<void> {
    // Both hand over before either receives, so A already hears of what B wrote.
    for (const name of ["A", "B"] as const) await handOver(name);
    for (const name of ["A", "B"] as const) await receive(name);
  }
  /** The documents as each thread and the local store have them. */
  async function copies(id = "n"): Promise<(StoredDocument | undefined)[]> {
    await workerStorage.flush();
    const stored = await server.query("kessaro-userA", `SELECT doc FROM ${collectionName} WHERE _id = '${id}'`);
    const row = stored[0] && (JSON.parse(stored[0].doc as string) as StoredDocument);
    // In the order window A, window B, worker, store.
    return [...[windows.A, windows.B, worker].map((notes) => notes.findOneRaw(id)), row];
  }
  return {
    A: windows.A,
    B: windows.B,
    worker,
    handOver,
    receive,
    settle,
    tellWindows,
    handedOver,
    replaceWorker,
    copies,
  };
}

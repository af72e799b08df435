import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { ClientCollection } from "./client_collection.ts";
import type { MergedChanges } from "./made_changes.ts";
import { openStorage } from "./test_storage.ts";

type Notes = ClientCollection<StoredDocument>;
type WindowName = "A" | "B";

const WINDOW = { ownsLocalStore: false, hasOtherThreads: true };
const WORKER = { ownsLocalStore: true, hasOtherThreads: true };

/** For tests: two windows and the heavy worker. Messages arrive only when the test delivers them. */
export async function openThreads(server: TestServer, collectionName: string, options = {}) {
  const workerStorage = await openStorage(server, WORKER);
  const worker = workerStorage.notes(collectionName, options);
  // Node has no lock that would keep several threads from migrating one database at once.
  await worker.hasInitialized.waitUntilTrue();
  const openWindow = async (): Promise<Notes> => (await openStorage(server, WINDOW)).notes(collectionName, options);
  const windows = { A: await openWindow(), B: await openWindow() };
  const inboxes: Record<WindowName, MergedChanges[]> = { A: [], B: [] };

  async function handOver(name: WindowName): Promise<void> {
    const made = windows[name].takeMadeChanges(name);
    if (made) await worker.applyMadeChanges(structuredClone(made));
    tellWindows();
  }
  function tellWindows(): void {
    const merged = worker.takeMergedChanges();
    if (merged) for (const inbox of Object.values(inboxes)) inbox.push(structuredClone(merged));
  }
  async function receive(name: WindowName): Promise<void> {
    for (const message of inboxes[name].splice(0)) await windows[name].applyMergedChanges(message);
  }
  async function settle(): Promise<void> {
    for (const name of ["A", "B"] as const) await handOver(name);
    for (const name of ["A", "B"] as const) await receive(name);
  }
  /** The documents as each thread and the local store have them. */
  async function copies(): Promise<(StoredDocument | undefined)[]> {
    await workerStorage.flush();
    const stored = await server.query("kessaro-userA", `SELECT doc FROM ${collectionName}`);
    const row = stored[0] && (JSON.parse(stored[0].doc as string) as StoredDocument);
    return [windows.A.findOneRaw("n"), windows.B.findOneRaw("n"), worker.findOneRaw("n"), row];
  }
  return { A: windows.A, B: windows.B, worker, handOver, receive, settle, tellWindows, copies };
}

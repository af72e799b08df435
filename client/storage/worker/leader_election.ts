import { generateId } from "../ids/document_id.ts";
import { heavyWorkerLock } from "../locks/storage_locks.ts";
import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";

/** Names this worker among all that ever serve. */
export const electionValue = generateId();

/** Called once by a heavy worker. It serves from the moment in which it holds the lock, until its end. */
export async function standForElection(onLost: () => void): Promise<void> {
  await heavyWorkerLock.acquire();
  void heavyWorkerLock.lockFlag.waitUntilFalse().then(onLost);
}

export async function waitUntilElected(): Promise<void> {
  if (isWorker && useHeavyWorker) await heavyWorkerLock.lockFlag.waitUntilTrue();
}

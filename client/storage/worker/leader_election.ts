import { generateId } from "../ids/document_id.ts";
import { ownLockName } from "../locks/client_id.ts";
import { heavyWorkerLock } from "../locks/storage_locks.ts";
import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";

/** Names this worker among all that ever serve. */
export const electionValue = generateId();

const ASK_AGAIN_MS = 500;

/**
 * Called once by a heavy worker. It serves from the moment in which it holds the lock, until its end. Each build of the page has
 * a worker of its own, and the browser lets one live on for minutes after its last window: it is told when another one waits.
 */
export async function standForElection(onLost: () => void, onNeededNoLonger: () => void): Promise<void> {
  const waiting = new BroadcastChannel("heavyWorkerWaits");
  const asking = setInterval(() => waiting.postMessage(""), ASK_AGAIN_MS);
  await heavyWorkerLock.acquire();
  clearInterval(asking);
  waiting.onmessage = async () => {
    const { pending = [] } = await navigator.locks.query();
    // Each window that it serves waits for its end.
    if (!pending.some(({ name }) => name === ownLockName)) onNeededNoLonger();
  };
  void heavyWorkerLock.lockFlag.waitUntilFalse().then(onLost);
}

export async function waitUntilElected(): Promise<void> {
  if (isWorker && useHeavyWorker) await heavyWorkerLock.lockFlag.waitUntilTrue();
}

import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { databaseErrorEvent } from "../jobs/database_error.ts";
import { surroundings } from "./needs.ts";
import { isWorker, useHeavyWorker } from "./storage_mode.ts";

/** Each window holds a lock of this form for its whole life, each worker one of the second form. */
const WINDOW_PREFIX = "open_tab_";
const WORKER_PREFIX = "open_worker_";
const ATTEMPTS = 3;
const RETRY_MS = 100;

/** The name of the lock that this thread holds from its start to its end. */
export const ownLockName = (isWorker ? WORKER_PREFIX : WINDOW_PREFIX) + Math.random();

/** The lock service's id of this window or worker: unknown until found, and always without the lock service. */
export let clientId: string | undefined;
/** Set once `clientId` is known; every lock waits for it. */
export const findClientIdFlag = new WaitableFlag("findClientId", !useHeavyWorker);

if (useHeavyWorker) setTimeout(holdOwnLock, 0);

export async function getNumOpenTabs(): Promise<{ openTabs: number; openOtherTabs: number }> {
  if (!useHeavyWorker) return { openTabs: 1, openOtherTabs: 0 };
  const held = (await navigator.locks.query()).held;
  if (!held) return { openTabs: 1, openOtherTabs: 0 };
  const windows = held.filter((lock) => lock.name?.startsWith(WINDOW_PREFIX));
  return { openTabs: windows.length, openOtherTabs: windows.filter((lock) => lock.name !== ownLockName).length };
}

export async function isAnyWorkerAlive(): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  return held.some((lock) => lock.name?.startsWith(WORKER_PREFIX));
}

/** Whether a client of the lock service is a window or worker that lives and has no database error. */
export function isLiveClient(client: string, held: readonly LockInfo[]): boolean {
  return held.some(
    (lock) =>
      lock.clientId === client && (lock.name?.startsWith(WINDOW_PREFIX) || lock.name?.startsWith(WORKER_PREFIX)),
  );
}

async function holdOwnLock(): Promise<void> {
  // A worker keeps it to its very end, which follows its database error: by this the windows notice.
  const untilEnd = new Promise<void>((end) => {
    if (!isWorker) databaseErrorEvent.addListener(end);
  });
  const hold = async () => {
    clientId = await findClientId();
    findClientIdFlag.set(true);
    await untilEnd;
  };
  // The browser has been seen to break it. Without it a worker that lives is taken for ended, by every window that comes.
  while (await navigator.locks.request(ownLockName, hold).catch(isBroken));
}

/** One that was held. */
function isBroken(error: Error): true {
  if (!error.message.includes("steal")) throw error;
  return true;
}

async function findClientId(): Promise<string> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const { held = [] } = await navigator.locks.query();
    const found = held.find((lock) => lock.name === ownLockName)?.clientId;
    if (found) return found;
    await sleep(RETRY_MS);
  }
  surroundings().showErrorToast("Cant get lock - restarting");
  surroundings().reloadPage("findClientId", { force: true });
  throw new Error("Failed to get clientId from lock");
}

import { sleep } from "#client/runtime/waiting/sleep.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { isAnyWorkerAlive } from "../locks/client_id.ts";
import { HEAVY_WORKER_NAME } from "./link/linker_messages.ts";

/*
 * The browser's network process may end while a worker's script is on its way. The browser then waits for it for ever, and links
 * every window that asks for a worker of this name to the one that never comes. So the next one gets another name. All windows
 * agree on it through the local storage, and a worker that comes after all finds that it was given up.
 *
 * When the browser's storage process ends, the local storage forgets its last seconds, and a name that was given up is back. No
 * worker would ever serve under it. So each name has one successor: from any older name, windows get to the same worker.
 */

const NAME_KEY = "heavyWorkerName";
const GIVEN_UP = "given up: ";
const FIRST_LOOK_MS = 1000;
/** Doubled each time: where everything is slow, workers only take long. */
const FIRST_PATIENCE_MS = 5000;

/** Asked anew for each attempt to link to it. */
export function currentWorkerName(): string {
  return readLocalStorage(NAME_KEY) ?? HEAVY_WORKER_NAME;
}

/** `isThere` says that the worker has answered. */
export async function replaceWorkerThatNeverComes(isThere: () => boolean, linkAgain: () => void): Promise<void> {
  for (let patience = FIRST_PATIENCE_MS; !isThere(); patience *= 2) {
    if (await leaveGivenUpName()) linkAgain();
    const name = currentWorkerName();
    for (let waited = 0; waited < patience; waited += FIRST_LOOK_MS) {
      await sleep(FIRST_LOOK_MS);
      if (isThere()) return;
      if (await isAnyWorkerAlive()) waited = 0;
    }
    // Another window may have been quicker.
    if (name === currentWorkerName()) await keepOut(name);
    await leaveGivenUpName();
    linkAgain();
  }
}

/** Answers whether the next worker has another name now. */
async function leaveGivenUpName(): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  const givenUp = new Set(held.filter(({ mode }) => mode === "exclusive").map((lock) => lock.name));
  const before = currentWorkerName();
  let name = before;
  while (givenUp.has(GIVEN_UP + name)) name = successorOf(name);
  if (name !== before) localStorageIfAny()?.setItem(NAME_KEY, name);
  return name !== before;
}

function successorOf(name: string): string {
  const number = Number(name.slice(HEAVY_WORKER_NAME.length + 1));
  return `${HEAVY_WORKER_NAME}-${number + 1}`;
}

/*
 * One lock decides, since a worker may come in the very moment in which it is given up: two of them would wait for each other.
 * Workers share it, and a window has it for itself.
 */

/** In a worker that has just come. */
export async function wasGivenUp(): Promise<boolean> {
  const [name] = String((globalThis as { name?: string }).name).split(" {");
  return !(await holdForLife(GIVEN_UP + name, "shared"));
}

/** When this window ends, a worker that nobody else is linked to ends too. */
const keepOut = (name: string) => holdForLife(GIVEN_UP + name, "exclusive");

/** Answers false where the lock is not free. */
function holdForLife(lockName: string, mode: LockMode): Promise<boolean> {
  return new Promise((answer) => {
    const hold = (lock: Lock | null) => {
      answer(lock !== null);
      return lock && new Promise(() => {});
    };
    // The browser has been seen to break locks. Nothing is to end because of that.
    navigator.locks.request(lockName, { mode, ifAvailable: true }, hold).catch(() => answer(true));
  });
}

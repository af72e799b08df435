import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";

/** Shorter than two frames: a key that is pressed during a long series of writes is answered in time. */
const LONGEST_SLICE_MS = 25;

const collectionMutationFlag = new WaitableFlag("collectionMutationFlag");
const { port1: receiver, port2: sender } = new MessageChannel();
let sliceStartedAt: number | undefined;

/**
 * Runs `write` while no document of any collection of this thread is being inserted, updated or removed, so that writes
 * take effect in the order in which they were asked for. `write` must not call another one.
 */
export function withMutationLock<T>(write: () => Promise<T>): Promise<T> {
  return collectionMutationFlag.withLock(async () => {
    await leaveRoomForOthers();
    return write();
  });
}

/** Writes that find everything in memory follow each other without ever letting the page paint or a timer run. */
async function leaveRoomForOthers(): Promise<void> {
  if (sliceStartedAt === undefined) {
    sliceStartedAt = performance.now();
    void nextTask().then(() => {
      sliceStartedAt = undefined;
    });
  } else if (performance.now() - sliceStartedAt > LONGEST_SLICE_MS) await nextTask();
}

/** By message, because hidden windows get their timers late. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    receiver.addEventListener("message", () => resolve(), { once: true });
    receiver.start();
    sender.postMessage(0);
  });
}

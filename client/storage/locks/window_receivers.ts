import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";

let running = 0;
const noneRunningFlag = new WaitableFlag("doneRunningWindowReceivers", true);

/**
 * Takes in what another window or the heavy worker has sent; writes wait meanwhile. It counts as running from this very
 * moment: a window gives its write lock back as soon as the heavy worker has answered its hand-over, so whoever then sees
 * the lock free must find the hand-over here.
 */
export async function runWindowReceiver(receive: () => Promise<void>): Promise<void> {
  running++;
  noneRunningFlag.set(false);
  try {
    await receive();
  } finally {
    running--;
    noneRunningFlag.set(running === 0);
  }
}

export function isRunningWindowReceivers(): boolean {
  return running > 0;
}

export function waitUntilDoneRunningWindowReceivers(): Promise<void> {
  return noneRunningFlag.waitUntilTrue();
}

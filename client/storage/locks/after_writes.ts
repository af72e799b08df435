import { getNumOngoingWriteGuarantees, registerOnNextWriteGuaranteeEndsCallback } from "./write_guarantee.ts";

const LONGEST_WAIT_MS = 1000;

/**
 * Runs once, when no write is open any more, and after a second in any case. For what looks through many documents: a long edit
 * would have it do so after each of its changes.
 */
export function afterWrites(callback: () => void): void {
  if (getNumOngoingWriteGuarantees() === 0) {
    queueMicrotask(callback);
    return;
  }
  let isDone = false;
  const run = () => {
    if (isDone) return;
    isDone = true;
    clearTimeout(timer);
    callback();
  };
  const timer = setTimeout(run, LONGEST_WAIT_MS);
  registerOnNextWriteGuaranteeEndsCallback(run);
}

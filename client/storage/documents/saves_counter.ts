import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** Whether changes are being written to the local store at this moment. */
export const isSavingToDatabase = new ReactiveVar(false, undefined, "isSavingToDatabase");
let running = 0;
let savingSince = 0;
let savedFor = 0;

/** Each call needs its `endSavingToDatabase`. */
export function beginSavingToDatabase(): void {
  if (running === 0) savingSince = performance.now();
  running++;
  isSavingToDatabase.set(true);
}

export function endSavingToDatabase(): void {
  running--;
  if (running > 0) return;
  savedFor += performance.now() - savingSince;
  isSavingToDatabase.set(false);
}

/** In milliseconds, of this window or worker. */
export const getTimeSavingToDatabaseStore = (): number => savedFor;

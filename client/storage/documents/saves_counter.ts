import { ReactiveVar } from "#client/runtime/reactive_var.ts";

/** Whether changes are being written to the local store at this moment. */
export const isSavingToDatabase = new ReactiveVar(false, undefined, "isSavingToDatabase");
let running = 0;

/** Each call needs its `endSavingToDatabase`. */
export function beginSavingToDatabase(): void {
  running++;
  isSavingToDatabase.set(true);
}

export function endSavingToDatabase(): void {
  running--;
  if (running === 0) isSavingToDatabase.set(false);
}

import { areChangesWaitingLong } from "#client/storage/worker/window_hand_over.ts";
import { usePolling } from "./use_polling.ts";

/** Whether people have to know that something which they have written here is not on the disk yet. */
export function useLongWait(): boolean {
  return usePolling(areChangesWaitingLong, 1000) ?? false;
}

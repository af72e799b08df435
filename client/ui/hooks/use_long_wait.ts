import { longestUnstoredMs } from "#client/storage/worker/window_hand_over.ts";
import { usePolling } from "./use_polling.ts";

/** What people have written is on the disk within a second or two. After this they have to know that it is not. */
const LONG_WAIT_MS = 10_000;

/** Whether something that this window has changed still waits for the disk after a long time. */
export function useLongWait(): boolean {
  return usePolling(() => longestUnstoredMs() > LONG_WAIT_MS, 1000) ?? false;
}

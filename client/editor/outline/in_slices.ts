import { waitOneTick } from "#client/runtime/sleep.ts";

const SLICE_MS = 8;

/** Does one after the other, and lets the page answer in between: what is in memory is written without any real wait. */
export async function inSlices<T>(items: readonly T[], write: (item: T) => Promise<unknown>): Promise<void> {
  let end = performance.now() + SLICE_MS;
  for (const item of items) {
    await write(item);
    if (performance.now() < end) continue;
    await waitOneTick();
    end = performance.now() + SLICE_MS;
  }
}

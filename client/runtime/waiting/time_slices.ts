import { nextMessageTask } from "./sleep.ts";

/** Less than a frame. */
const SLICE_MS = 10;
const CHUNK_SIZE = 50;

/** Long work lets the page answer in between: it calls `pause` after each small step. */
export class TimeSlices {
  private startedAt = performance.now();

  async pause(): Promise<void> {
    if (performance.now() - this.startedAt < SLICE_MS) return;
    await nextMessageTask();
    this.startedAt = performance.now();
  }
}

/** Runs the steps in order, some at a time. */
export function inSlices<T>(items: readonly T[], run: (item: T) => Promise<unknown>): Promise<void> {
  return groupsInSlices(items, (group) => Promise.all(group.map(run)));
}

/** For steps that take some items at once. */
export async function groupsInSlices<T>(items: readonly T[], run: (group: T[]) => Promise<unknown>): Promise<void> {
  const slices = new TimeSlices();
  for (let i = 0; i < items.length; i += CHUNK_SIZE) {
    await run(items.slice(i, i + CHUNK_SIZE));
    await slices.pause();
  }
}

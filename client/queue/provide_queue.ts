import { provideQueueCount } from "./queue_count.ts";

/** For windows, once at start-up. */
export function provideQueue(): void {
  provideQueueCount();
}

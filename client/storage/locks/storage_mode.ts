import { Env } from "#libs/shared/env.ts";

/**
 * Who does what in this thread. Windows run their storage through one heavy worker where the platform offers shared
 * workers and locks across windows. Elsewhere, as in tests that run in Node, one thread does everything.
 */
export const isWorker = Env.isWorker;

export const hasSharedWorkers = typeof SharedWorker !== "undefined";

export const useHeavyWorker =
  typeof navigator !== "undefined" && navigator.locks !== undefined && (isWorker || hasSharedWorkers);

/** Whether this thread writes the local store and syncs: the heavy worker, or a page that has none. */
export const ownsLocalStore = isWorker || !useHeavyWorker;

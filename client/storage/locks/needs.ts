import { service } from "#libs/shared/service.ts";

/** What locks and write guarantees ask of the window around them. */
// Filled in client/start/page_services.ts
// Filled in client/storage/worker/start_heavy_worker.ts
export const surroundings = service<{
  /** `force`: without asking anybody. In the heavy worker it ends the worker instead. */
  reloadPage(reason: string, options?: { force?: boolean; alsoOtherWindows?: boolean }): void;
  showErrorToast(text: string): void;
}>("surroundings", {
  reloadPage: (reason) => console.error("Nobody can reload this page:", reason),
  showErrorToast: (text) => console.error(text),
});

// Filled in client/storage/tinygraph/tiny_graph_cache.ts
export const graphIndexes = service<{
  /** Resolves once every knowledge base that is being opened has its graph. */
  waitUntilAllTinyGraphLoaded(): Promise<void>;
}>("graphIndexes", { waitUntilAllTinyGraphLoaded: async () => {} });

/** Where the changes of finished writes go. */
// Filled in client/storage/worker/start_heavy_worker.ts
// Filled in client/storage/worker/start_window_storage.ts
export const madeChanges = service<{
  /**
   * Called when the last open write ends, and now and then within a long one. It must take all changes of this thread before
   * its first wait, and resolve only when the heavy worker has them: the window holds the write lock until then.
   */
  handOver(name: string, options: { reloadAfterwards: boolean }): Promise<void>;
}>("madeChanges", { handOver: async () => {} });

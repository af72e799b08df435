/*
 * Maps the name of a heavy worker function to an async loader that resolves to the function
 * itself, without calling it. Functions imported at the top are loaded together with this table,
 * while the others bring in their module on the first call of their loader. The module system
 * keeps a loaded module, so later calls get the same instance and whatever state it holds.
 */
import { cardHeavyFunctions } from "#client/cards/heavy_functions.ts";
import { importHeavyFunctions } from "#client/import_export/heavy_functions.ts";
import { callZibMethod } from "#client/model/decks/heavy_worker_methods.ts";
import { noteHeavyFunctions } from "#client/model/heavy_functions.ts";
import { finishConsumerJobs } from "#client/storage/locks/consumer_runner.ts";
import { forgetStoredGraph } from "#client/storage/tinygraph/graph_rebuild.ts";
import { numberIdFunctions } from "#client/storage/tinygraph/numbers/heavy_worker_ids.ts";
import { copyTinyGraph } from "#client/storage/tinygraph/snapshots/worker_graph.ts";
import type { HeavyFunction } from "#client/storage/worker/needs.ts";

/**
 * What the functions that always run in the heavy worker are, by their names. Features name their modules here, imported
 * when they are first called: `reloadSearchCache: async () => (await import("#client/…")).reloadSearchCache`.
 */
export const functionModules: Record<string, () => Promise<HeavyFunction>> = {
  getNextNumberIdBatchInWorker: async () => numberIdFunctions.getNextNumberIdBatchInWorker,
  allocateMissingNumberId: async () => numberIdFunctions.allocateMissingNumberId,
  copyTinyGraph: async () => copyTinyGraph,
  forgetStoredTinyGraph: async () => forgetStoredGraph,
  tryRunningConsumerJobsForAllRegisteredKBs: async () => finishConsumerJobs,
  // The key is the name to look up and may differ from the export:
  // `deleteLargeDeletedItemsInHeavyWorker` resolves to `deleteLargeDeletedItems`. Renaming an
  // export leaves the key as it is.
  deleteLargeDeletedItemsInHeavyWorker: async () =>
    (await import("#client/storage/local_store/large_removed_notes.ts")).deleteLargeDeletedItems,
  callZibMethod: async () => callZibMethod,
  copyDebugInfo: async () => (await import("#client/storage/worker/worker_report.ts")).heavyWorkerReport,
  readWorkTimes: async () => (await import("#client/storage/worker/worker_report.ts")).readWorkTimes,
  bringBackZib: async () => (await import("#client/model/trash/restoring.ts")).bringBackRemovedZib,
  runUpgradeMigration: async () => (await import("#client/model/upgrades/upgrade_runner.ts")).runUpgradeMigration,
  ...noteHeavyFunctions,
  ...cardHeavyFunctions,
  ...importHeavyFunctions,
  // Order matters around the spreads: a key repeated in a later spread or entry silently replaces
  // the earlier one, so names have to be unique across all of them.
  getQueueIndicatorDataAsync: async () => (await import("#client/queue/goal/queue_goal.ts")).getQueueIndicatorDataAsync,
  getFlashcardHomeData: async () => (await import("#client/queue/overview/home/home_decks.ts")).readHomeDecks,
  getCardsToCacheInWorker: async () => (await import("#client/queue/card_cache/deck_cards.ts")).getCardsToCache,
  cancelCardsToCacheInWorker: async () => (await import("#client/queue/card_cache/deck_cards.ts")).cancelCardsToCache,
  prepareSearchIndex: async () => (await searchIndex()).prepareSearchIndex,
  finishSearchIndex: async () => (await searchIndex()).finishSearchIndex,
  reloadSearchCache: async () => (await searchIndex()).reloadSearchCache,
  emptySearchIndex: async () => (await searchIndex()).emptySearchIndex,
  makeWayForSearches: async () => (await searchIndex()).makeWayForSearches,
  raiseSearchRecency: async () => (await searchIndex()).raiseSearchRecency,
};

/**
 * Declared after the table that uses it, which works because the loaders read it only when called.
 * Calling a search loader while this module is still being evaluated would throw a ReferenceError.
 */
const searchIndex = () => import("#client/search/index_upkeep.ts");

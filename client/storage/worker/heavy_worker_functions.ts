/*
 * Registers functions under their names and exports for each a call that answers with a promise.
 * In the thread that owns the local store the call runs in place; elsewhere it goes over the link
 * to the heavy worker. Loading this module also fills the table of options of the loading thread.
 * The worker looks up `startAfterElection` in its own table, so the registration has to happen
 * there as well for that option to work.
 */
import { registerHeavyFunction } from "./heavy_functions.ts";

/**
 * Long or store-wide work of many features. It always runs in the heavy worker; what it runs there is named in
 * `workers/heavy/function_modules.ts`. Call these from anywhere.
 */
const question = { mayRepeat: true };
/**
 * May be repeated like a question, but the worker waits for its election before it loads and runs
 * the function.
 */
const afterElection = { ...question, startAfterElection: true };
/** A second time writes nothing new. */
const saving = { waitForWorkerWrites: true, mayRepeat: true };
/** Whoever needs the new form asks again. */
const upgrade = { waitForWorkerWrites: true, writesCanBeRepeated: true };

/**
 * The registered name, not the property, is what the worker looks up among its modules, and an
 * unknown one makes the call fail. The two can differ, as for `importKessaroJSONBackupFile`, so
 * renaming a property is harmless to the worker but renaming the string is not. Entries without
 * options are not asked again when the worker ends before it answers: the call fails, since part
 * of the work may be done. Give `mayRepeat` only to what can run twice without harm.
 */
export const heavyWorkerFunctions = {
  getZibIdsToDeckStatuses: registerHeavyFunction("getZibIdsToDeckStatuses", question),
  getSemesterFolderLastPracticedAt: registerHeavyFunction("getSemesterFolderLastPracticedAt", question),
  importKessaroJSONBackupRawInner: registerHeavyFunction("importKessaroJSONBackupRawInner"),
  importKessaroJSONBackupFile: registerHeavyFunction("importKessaroJSONBackupFileInner"),
  recomputeScheduleForAllCards: registerHeavyFunction("recomputeScheduleForAllCards"),
  fixActiveNextTimeOnAllDecks: registerHeavyFunction("fixActiveNextTimeOnAllDecks"),
  checkAllCards: registerHeavyFunction("checkAllCards"),
  getQueueIndicatorDataAsync: registerHeavyFunction("getQueueIndicatorDataAsync", question),
  numActionItemsInQueueSlowAsync: registerHeavyFunction("numActionItemsInQueueSlowAsync", question),
  deleteLargeDeletedItemsInHeavyWorker: registerHeavyFunction("deleteLargeDeletedItemsInHeavyWorker"),
  getZibsForTodaysCardsThatNeedInternet: registerHeavyFunction("getZibsForTodaysCardsThatNeedInternet", question),
  getTodaysActiveCardCount: registerHeavyFunction("getTodaysActiveCardCount", afterElection),
  getTodaysExamDeckCardCount: registerHeavyFunction("getTodaysExamDeckCardCount", afterElection),
  getTodaysCardMasteryLevels: registerHeavyFunction("getTodaysCardMasteryLevels", afterElection),
  globalNextPracticeTime: registerHeavyFunction("globalNextPracticeTime", afterElection),
  cancelCardsToCacheInWorker: registerHeavyFunction("cancelCardsToCacheInWorker"),
  getCardsToCacheInWorker: registerHeavyFunction("getCardsToCacheInWorker", question),
  reloadSearchCache: registerHeavyFunction("reloadSearchCache"),
  /** Adds to what the worker knows; twice changes nothing. */
  registerPowerupInWorker: registerHeavyFunction("registerPowerupInWorker", { mayRepeat: true, atOnce: true }),
  fixDuplicateDrawingItems: registerHeavyFunction("fixDuplicateDrawingItems"),
  fixLargeDrawingItems: registerHeavyFunction("fixLargeDrawingItems", saving),
  tryRunningConsumerJobsForAllRegisteredKBs: registerHeavyFunction("tryRunningConsumerJobsForAllRegisteredKBs"),
  saveDrawingItemsInHeavyWorker: registerHeavyFunction("saveDrawingItemsInHeavyWorker", saving),
  saveDrawingItemDiffsInHeavyWorker: registerHeavyFunction("saveDrawingItemDiffsInHeavyWorker", saving),
  ensureMay2026PowerupTypeChildrenMigratedInHeavyWorker: registerHeavyFunction(
    "ensureMay2026PowerupTypeChildrenMigratedInHeavyWorker",
    upgrade,
  ),
  may2026PowerupMigrationZibUpgradeInHeavyWorker: registerHeavyFunction(
    "may2026PowerupMigrationZibUpgradeInHeavyWorker",
    upgrade,
  ),
  may2026UpgradeZibIdsBatchInHeavyWorker: registerHeavyFunction("may2026UpgradeZibIdsBatchInHeavyWorker", upgrade),
};

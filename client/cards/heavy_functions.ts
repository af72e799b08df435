/*
 * Builds the table through which a named job reaches its code in the heavy worker. An entry is a
 * loader: awaiting its call yields the function to run, not yet a result, and that function is
 * then called with the job's arguments. Modules for exams and schedulers are imported inside their
 * loaders, so they cost nothing until one of their jobs is asked for. Jobs that merely put a
 * question to the graph index are made by askGraph, and two lookups that join the index with
 * stored objects are written out below.
 */
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { HeavyFunction } from "#client/storage/worker/needs.ts";
import { countTodaysCards, getZibsForTodaysCardsThatNeedInternet } from "./todays_cards.ts";
import { computeTodaysDailyGoalRecord } from "./todays_goal/goal_computation.ts";

/** What the heavy worker does for cards, by the names under which windows call it. */
export const cardHeavyFunctions: Record<string, () => Promise<HeavyFunction>> = {
  computeTodaysDailyGoalRecord: async () => computeTodaysDailyGoalRecord,
  getZibIdsToDeckStatuses: async () => getZibIdsToDeckStatuses,
  // The key is what callers use and may differ from the function's own name, so renaming a
  // function is harmless here while renaming a key breaks its callers.
  numActionItemsInQueueSlowAsync: async () => countTodaysCards,
  getZibsForTodaysCardsThatNeedInternet: async () => getZibsForTodaysCardsThatNeedInternet,
  computeExamSchedulerScheduleReturnInfo: async () => (await examPlans()).computeExamSchedulerScheduleReturnInfo,
  doesExamPlanFit: async () => (await examPlans()).doesExamPlanFit,
  giveUpExamPlans: async () => (await examPlans()).giveUpExamPlans,
  planCardsPerDay: async () => (await import("./exams/goal_range.ts")).planCardsPerDay,
  getExamCatchUpOptions: async () => (await import("./exams/goal_range.ts")).getExamCatchUpOptions,
  saveExam: async () => (await import("./exams/exam_writes.ts")).saveExam,
  restoreDatesOfExam: async () => (await import("./exams/exam_writes.ts")).restoreDatesOfExam,
  releaseCardsToLearn: async () => (await import("./exams/exam_writes.ts")).releaseCardsToLearn,
  learnCardsFirstAgain: async () => (await import("./exams/exam_writes.ts")).learnCardsFirstAgain,
  refreshExams: async () => (await import("./exams/exam_check.ts")).refreshExams,
  forecastPractice: async () => (await import("./schedulers/practice_forecast.ts")).forecastPractice,
  readTrainingHistories: async () => (await import("./schedulers/scheduler_training.ts")).readTrainingHistories,
  recomputeScheduleForAllCards: async () => (await scheduleRepairs()).recomputeScheduleForAllCards,
  fixActiveNextTimeOnAllDecks: async () => (await scheduleRepairs()).fixActiveNextTimeOnAllDecks,
  checkAllCards: async () => (await scheduleRepairs()).checkAllCards,
  getSemesterFolderLastPracticedAt: async () => getLastPracticedAt,
  getTodaysActiveCardCount: askGraph((graph) => graph.getTodaysActiveCardCount()),
  getTodaysExamDeckCardCount: askGraph((graph, date) => graph.getTodaysExamDeckCardCount(date)),
  getTodaysCardMasteryLevels: askGraph((graph) => graph.todaysCardsMasteryLevels()),
  globalNextPracticeTime: askGraph((graph) => graph.globalNextPracticeTime(0)),
};

/**
 * Evaluated on call, so the table above may refer to it before this line has run. Repeated imports
 * of a module yield the same instance, which makes a cache of our own needless.
 */
const scheduleRepairs = () => import("./exams/schedule_repairs.ts");
const examPlans = () => import("./exams/exam_plans.ts");

/**
 * Has to stay a hoisted function declaration: the table calls it while it is being built, and a
 * const at this place would throw when the module loads.
 */
function askGraph(question: (graph: TinyGraph, date?: number) => unknown): () => Promise<HeavyFunction> {
  return async () => async (knowledgeBaseId: string, date?: number) =>
    question(await getTinyGraphAsync(knowledgeBaseId), date);
}

/** By folder, in milliseconds. One that was never practised has no entry. */
async function getLastPracticedAt(knowledgeBaseId: string, folderIds: string[]): Promise<Record<string, number>> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const folders = await getZibCollection(knowledgeBaseId).findManyAsync([...folderIds]);
  const times = folders.map((folder) => [folder._id, graph.lastPracticedAt(folder[X_NUMBER_ID] ?? 0)] as const);
  // Compares with undefined and not for truth, so a time of 0 would be kept.
  return Object.fromEntries(times.filter((entry): entry is [string, number] => entry[1] !== undefined));
}

/** A `DeckActiveStatus` for each note that the graph index knows. */
async function getZibIdsToDeckStatuses(
  zibIds: readonly string[],
  knowledgeBaseId: string,
): Promise<Record<string, number>> {
  const statuses = (await getTinyGraphAsync(knowledgeBaseId)).getAllDeckStatuses();
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...zibIds]);
  // The index knows objects by number, callers by id. A note without a number has no place in the
  // index and is left out of the result.
  const known = zibs.filter((zib) => zib[X_NUMBER_ID]);
  // A note with the id "a" and the number 7 gets statuses[7] under the key "a".
  return Object.fromEntries(known.map((zib) => [zib._id, statuses[zib[X_NUMBER_ID]!]!]));
}

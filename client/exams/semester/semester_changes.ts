/*
 * Finds the folders that a new term leaves behind, and carries out what the user chose for them.
 * findOlderFolders narrows the given folders to those still studied but neither recent nor behind
 * an upcoming exam, and writes nothing. applySemesterPriorityChanges makes the new folders first,
 * then sets the changed statuses, waits for the jobs that follow from these writes, and last has
 * the daily goal computed anew. That order matters, as a goal computed earlier would rest on the
 * old priorities.
 */
import { resetAndComputeTodaysDailyGoalParts } from "#client/cards/todays_goal/todays_goal.ts";
import { addDays } from "#client/model/todos/calendar_days.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

/** What the user wants to be different in the new term. */
export interface SemesterPriorityChanges {
  /** To be created, in this order. */
  newFolderNames: readonly string[];
  statusChanges: readonly { folder: ZibObject; status: DeckStatus }[];
}

/** Made since then, a folder belongs to the new term already. */
const DAYS_OF_NEW_FOLDERS = 60;

/** Folders of earlier terms that are still studied. One with an exam stays: another priority would take its plan away. */
export async function findOlderFolders(folders: readonly ZibObject[]): Promise<ZibObject[]> {
  // A folder that is paused or maintained has stepped back already, so it isn't offered again.
  const studied = folders.filter((folder) => folder.getDeckStatus() === DeckStatus.Active && !folder.getExamDate());
  // The owner is read from the first folder below, so an empty list has to end here.
  if (studied.length === 0) return [];
  const graph = await getTinyGraphAsync(studied[0]!.owner);
  // Gives two groups of ids to spare: folders tied to the exam sources, and those made in the last
  // 60 days. On 1 September the limit is 3 July.
  const { activeExamFolderIds, recentFolderIds } = graph.getSemesterFolderData({
    activeExamSourceIds: await examSources(studied[0]!.owner),
    recentFolderCreatedAfter: addDays(new Date(currentTimeMs()), -DAYS_OF_NEW_FOLDERS),
  });
  const inUse = new Set([...activeExamFolderIds, ...recentFolderIds]);
  // A folder without a number is looked up as 0, and so counts as older unless 0 is among the ids.
  return studied.filter((folder) => !inUse.has(folder[X_NUMBER_ID] ?? 0));
}

/**
 * Numbers of the upcoming exams and of their sources in one flat list. Whatever has no number
 * drops out, because flatMap leaves nothing of an empty array.
 */
async function examSources(owner: string): Promise<number[]> {
  const { getUpcomingExamDecks } = await import("#client/cards/decks/exam_decks.ts");
  const exams = await getUpcomingExamDecks(owner);
  const sources = await Promise.all(exams.map((exam) => exam.getSourcesAsync()));
  return [...exams, ...sources.flat()].flatMap((zib) => zib[X_NUMBER_ID] ?? []);
}

export async function applySemesterPriorityChanges(changes: SemesterPriorityChanges): Promise<void> {
  const owner = currentKnowledgeBaseId();
  // Folders that have the wanted status already are dropped before anything is written. They also
  // don't count below, where the usage records and the setting depend on what really changed.
  const statusChanges = changes.statusChanges.filter(({ folder, status }) => folder.getDeckStatus() !== status);
  await writeGuarantee("applySemesterPriorityChanges", async () => {
    // One after the other, not at once, so that the folders are created in the order of their
    // names.
    for (const name of changes.newFolderNames) {
      const folder = await createZib(owner, { key: [name] });
      await folder.setIsFolder(true);
      await folder.setDeckStatus(DeckStatus.Active, true);
      void recordUsage("BackToSchoolReprioritizationWidgetCreatedFolder");
    }
    for (const { folder, status } of statusChanges) await folder.setDeckStatus(status, true);
  });
  // Cards rest and wake behind what their folders say, and the goal is worked out from them.
  await waitUntilFinishedAllConsumerJobs();
  const isSetTo = (status: DeckStatus) => statusChanges.some((change) => change.status === status);
  // A new folder is made as Active, so it counts as studying just like an older one set to that.
  // When folders only step back, the setting stays as the user has it.
  if (changes.newFolderNames.length > 0 || isSetTo(DeckStatus.Active)) {
    void recordUsage("BackToSchoolReprioritizationWidgetAppliedCurrentlyStudying");
    await coreUserSettings.includeAllCardsInDailyGoal.set(false, NOT_FOR_UNDO);
  }
  if (isSetTo(DeckStatus.Maintaining)) void recordUsage("BackToSchoolReprioritizationWidgetAppliedMaintaining");
  if (isSetTo(DeckStatus.Paused)) void recordUsage("BackToSchoolReprioritizationWidgetAppliedPause");
  // Awaited, so a caller that shows success does so with the new goal in place, and a failure here
  // reaches it as well.
  await resetAndComputeTodaysDailyGoalParts({ nonExam: true, reason: "semester_priorities_applied" }, owner);
}

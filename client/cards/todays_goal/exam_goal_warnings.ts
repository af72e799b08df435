/*
 * Carries out the user's answer to a warning that an exam's part of today's goal would change a
 * lot. Either answer first takes the warning out of the stored list under a write guarantee, and
 * only then has the goal worked out again. Accepting resets the exam's part. Dismissing records
 * the date and card count of the question, by which the planner knows to keep the old part.
 */
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { DAILY_GOAL_CHANGE, type ExamGoalChangeWarning } from "./exam_part.ts";
import { computeAndSaveTodaysTargetNumberOfItems, resetAndComputeTodaysDailyGoalParts } from "./todays_goal.ts";

/** Exams whose part of today's goal would change a lot. The user decides. Reactive. */
function getExamGoalChangeWarnings(owner = currentKnowledgeBaseId()): ExamGoalChangeWarning[] {
  return goalSettings.examWarningsNested.getNested(DAILY_GOAL_CHANGE, { owner }) ?? [];
}

export async function acceptExamDailyGoalChangeWarning(
  examId: string,
  owner = currentKnowledgeBaseId(),
): Promise<void> {
  await writeGuarantee("acceptExamDailyGoalChangeWarning", { pauseUndoRedo: true }, () => removeWarning(examId, owner));
  await resetAndComputeTodaysDailyGoalParts({ examIds: [examId], reason: "exam_goal_change_accepted" }, owner);
}

/** The exam keeps its part, and the question is not asked again today unless its cards change. */
export async function dismissExamDailyGoalChangeWarning(
  examId: string,
  owner = currentKnowledgeBaseId(),
): Promise<void> {
  const warning = Tracker.nonreactive(() => getExamGoalChangeWarnings(owner)).find((each) => each.examId === examId);
  if (!warning) return;
  // Both come from the warning and are not counted afresh. If cards were added since, the
  // dismissal no longer matches and the question can come back.
  const { cardCount, dateBucket } = warning;
  const options = { owner, ...NOT_FOR_UNDO };
  await writeGuarantee("dismissExamDailyGoalChangeWarning", { pauseUndoRedo: true }, async () => {
    await goalSettings.examDailyGoalChangeDismissals.setNested(examId, { dateBucket, cardCount }, options);
    await removeWarning(examId, owner);
  });
  // Has to follow the write, so that the next plan finds the dismissal. With 100 cards recorded
  // and 101 now, that plan keeps the part and records 101.
  await computeAndSaveTodaysTargetNumberOfItems(owner, { reason: "exam_goal_change_dismissed" });
}

function removeWarning(examId: string, owner: string): Promise<void> {
  const withoutExam = (warnings: ExamGoalChangeWarning[] = []) => warnings.filter((each) => each.examId !== examId);
  return goalSettings.examWarningsNested.setNested(DAILY_GOAL_CHANGE, withoutExam, { owner, ...NOT_FOR_UNDO });
}

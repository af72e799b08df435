import { dequal } from "dequal";
import { toasts } from "#client/model/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { getDateBucket } from "../learning_days.ts";
import { getLearningPlanStamp } from "../learning_plan/plan_record.ts";
import type { ExamGoalChangeWarning } from "../todays_goal/exam_part.ts";

/** A plan needs attention. Found in the heavy worker, kept for all windows and devices. */
export type ExamWarning = ExamGoalChangeWarning | BehindWarning | NewContentWarning;
export type ExamWarningType = ExamWarning["type"];
export type ExamWarningOf<T extends ExamWarningType> = Extract<ExamWarning, { type: T }>;

/** More has to be practised each day than the range of the exam's daily goal allows. */
export interface BehindWarning {
  type: "behind_on_schedule";
  examId: string;
  examName: string;
  rootCause: BehindCause;
  neededPerDay: number;
  catchUpDays: number;
  dailyGoalRangeMin: number;
  dailyGoalRangeMax: number;
}

export type BehindCause = "behind" | "new_cards" | "card_spike" | "high_forget_rate";

/** The weekly plan for new content no longer matches the cards that there are, or that are learnt. */
export interface NewContentWarning extends NewContentChange {
  type: "learn_new_content";
  examId: string;
  examName: string;
  sectionsPerWeekAdjustment: number;
  /** The Monday of the week in which it was found, such as "2026-03-09". */
  currentWeekStartDate: string;
  /** It counts only for this plan. */
  planStamp: string;
}

export interface NewContentChange {
  state: "new_content" | "expected_cards_missing" | "content_removed" | "behind" | "ahead_of_schedule";
  /** So many cards. */
  sections: number;
  expectedNewCards?: number;
  addedCards?: number;
  completedCardsByWeek?: Record<string, number>;
  learningEndDatePassed?: boolean;
  lateExpectedCards?: number;
}

const storedUnder: Record<ExamWarningType, string> = {
  daily_goal_change: "daily_goal_change",
  behind_on_schedule: "behind_on_schedule",
  learn_new_content: "learn_new_content_plan_v1",
};

/** Those that still hold. Reactive, like the next ones. */
function getStoredExamWarningsOfType<T extends ExamWarningType>(
  type: T,
  owner = currentKnowledgeBaseId(),
): ExamWarningOf<T>[] {
  const stored = goalSettings.examWarningsNested.getNested(storedUnder[type], { owner }) ?? [];
  return stored.filter((warning: ExamWarning) => warning.type === type && isValid(warning, owner));
}

export async function setExamWarningsOfType<T extends ExamWarningType>(
  type: T,
  warnings: readonly ExamWarningOf<T>[],
  owner = currentKnowledgeBaseId(),
): Promise<void> {
  const stored = goalSettings.examWarningsNested.getNested(storedUnder[type], { owner }) ?? [];
  if (dequal(stored, warnings)) return;
  await goalSettings.examWarningsNested.setNested(storedUnder[type], [...warnings], { owner, ...NOT_FOR_UNDO });
}

/** Without those that another one explains: who has added content is not behind. */
export function getVisibleExamWarningsOfType<T extends ExamWarningType>(
  type: T,
  owner = currentKnowledgeBaseId(),
): ExamWarningOf<T>[] {
  const warnings = getStoredExamWarningsOfType(type, owner);
  if (type !== "behind_on_schedule") return warnings;
  const changed = getStoredExamWarningsOfType("learn_new_content", owner).filter(
    ({ state }) => state === "new_content" || state === "content_removed",
  );
  return warnings.filter(({ examId }) => !changed.some((other) => other.examId === examId));
}

export function getAllVisibleExamWarnings(owner = currentKnowledgeBaseId()): ExamWarning[] {
  const types = ["daily_goal_change", "behind_on_schedule", "learn_new_content"] as const;
  return types.flatMap((type): ExamWarning[] => getVisibleExamWarningsOfType(type, owner));
}

export function getVisibleExamWarningForExam<T extends ExamWarningType>(
  examId: string,
  type: T,
  owner = currentKnowledgeBaseId(),
): ExamWarningOf<T> | undefined {
  return getVisibleExamWarningsOfType(type, owner).find((warning) => warning.examId === examId);
}

/** The plan has changed since. Then the exams have to be looked at again. */
export function hasOutdatedLearnNewContentWarnings(owner = currentKnowledgeBaseId()): boolean {
  const stored: NewContentWarning[] =
    goalSettings.examWarningsNested.getNested(storedUnder.learn_new_content, { owner }) ?? [];
  return stored.some((warning) => !isForPresentPlan(warning, owner));
}

/** Before the user acts on a warning: answers it if it still holds. Otherwise the user is told, and sees the new state. */
export async function refreshExamWarningBeforeAction<T extends ExamWarningType>(
  type: T,
  shown: ExamWarningOf<T>,
  recompute: () => Promise<ExamWarningOf<T> | null | undefined>,
  owner = currentKnowledgeBaseId(),
): Promise<ExamWarningOf<T> | undefined> {
  const present = await recompute();
  const content = (warning: ExamWarning) => JSON.parse(JSON.stringify({ ...warning, examName: undefined }));
  if (present && dequal(content(present), content(shown))) return present;
  await writeGuarantee("refreshExamWarning", { pauseUndoRedo: true }, async () => {
    const others = getStoredExamWarningsOfType(type, owner).filter(({ examId }) => examId !== shown.examId);
    await setExamWarningsOfType(type, present ? [...others, present] : others, owner);
  });
  const text = present
    ? "This warning was out of date and has been updated. Please check the updated warning for next steps."
    : "This warning was out of date and no longer needs any action. Your plan is unchanged.";
  toasts().info(translate(text));
  return undefined;
}

function isValid(warning: ExamWarning, owner: string): boolean {
  const deck = getZibCollection(owner).findOne(warning.examId);
  if (deck && !isUpcomingExamDeck(deck)) return false;
  if (warning.type === "learn_new_content") return isForPresentPlan(warning, owner);
  return warning.type !== "daily_goal_change" || warning.dateBucket === getDateBucket(undefined, owner);
}

function isForPresentPlan({ examId, planStamp }: NewContentWarning, owner: string): boolean {
  const config = getZibCollection(owner).findOne(examId)?.getExamConfig();
  return !config || getLearningPlanStamp(config) === planStamp;
}

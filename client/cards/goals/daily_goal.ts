import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { type NestedSettingDefinition, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDateBucket } from "../learning_days.ts";
import {
  computeDailyGoalProgress,
  type DailyGoalProgress,
  type DailyGoalRecord,
  goalWithoutExams,
  leftExamIdsByDateBucket,
  pickDailyGoalRecordsByDateBucket,
  satisfiedExamIdsByDateBucket,
  sumScopeCountsByDateBucket,
} from "./daily_goal_record.ts";
import { makeNestedCounterKey } from "./day_keys.ts";
import { type ExamGoalMark, goalSettings } from "./goal_settings.ts";
import { getPendingAnswers } from "./pending_answers.ts";
import { SyncableCounter } from "./syncable_counter.ts";

/** How far the user has come today. All reads are reactive and take all devices together. */

export const getActionsInQueueCounter = (owner: string) =>
  new SyncableCounter(goalSettings.numberOfActionsInQueueByDevice, owner);
export const getNeedToLearnLearnedCounter = (owner: string) =>
  new SyncableCounter(goalSettings.needToLearnCardsLearnedForFirstTimeByDevice, owner);
export const getTimeInQueueCounter = (owner: string) => new SyncableCounter(goalSettings.timeInQueueByDevice, owner);

/** As it was worked out. */
export function getTodaysDailyGoalInfo(owner = currentKnowledgeBaseId()): DailyGoalRecord | null {
  return (
    pickDailyGoalRecordsByDateBucket(ofToday(goalSettings.dailyGoalNested, owner)).get(
      getDateBucket(undefined, owner),
    ) ?? null
  );
}

/** Without the parts of exams that the user has left for today. */
export function getTodaysRemainingGoal(owner = currentKnowledgeBaseId()): DailyGoalRecord | null {
  const record = getTodaysDailyGoalInfo(owner);
  return record && goalWithoutExams(record, getExamIdsLeftForToday(owner));
}

/** The part of each exam, by its deck. */
export function getExamGoalsByExamIdForToday(owner = currentKnowledgeBaseId()): Record<string, number> {
  return getTodaysDailyGoalInfo(owner)?.examGoalsByExamId ?? {};
}

/** The part of the decks that are being studied. Nothing while there is no goal, or one without parts. */
export function getActiveCardsTodayTarget(owner = currentKnowledgeBaseId()): number | undefined {
  return getTodaysDailyGoalInfo(owner)?.activeGoal;
}

export function getStreakGoalForToday(owner = currentKnowledgeBaseId()): number | undefined {
  return getTodaysRemainingGoal(owner)?.streakGoal;
}

/** By "active", "other" and exam deck. Without what was learnt for the first time. */
export function getPracticedByScopeForToday(owner = currentKnowledgeBaseId()): Record<string, number> {
  return (
    sumScopeCountsByDateBucket(ofToday(goalSettings.practicedByScopeNested, owner)).get(
      getDateBucket(undefined, owner),
    ) ?? {}
  );
}

export function getPracticedByScopeForTodayIncludingPending(owner = currentKnowledgeBaseId()): Record<string, number> {
  const counts = getPracticedByScopeForToday(owner);
  for (const { countsTowardDailyGoal, practiceScopeKey: scope } of getPendingAnswers(owner))
    if (countsTowardDailyGoal) counts[scope] = (counts[scope] ?? 0) + 1;
  return counts;
}

/** All answers but the first successful ones of cards that were made to be learnt first. */
export function getGoalCountingActionsToday(owner = currentKnowledgeBaseId()): number {
  return Math.max(0, getActionsInQueueCounter(owner).getForToday() - getNeedToLearnLearnedCounter(owner).getForToday());
}

/** Null while there is no goal. */
export function getTodaysDailyGoalProgress(owner = currentKnowledgeBaseId()): DailyGoalProgress | null {
  return progressWith(owner, getPracticedByScopeForToday(owner), 0);
}

/** The same with the answers that are just being written, for whoever shows the goal during practice. */
export function getTodaysDailyGoalProgressIncludingPending(owner = currentKnowledgeBaseId()): DailyGoalProgress | null {
  return progressWith(owner, getPracticedByScopeForTodayIncludingPending(owner), countPendingActions(owner));
}

export function getQueueActionsTodayIncludingPending(owner = currentKnowledgeBaseId()): number {
  return getActionsInQueueCounter(owner).getForToday() + countPendingActions(owner);
}

export function getExamIdsSatisfiedToday(owner = currentKnowledgeBaseId()): Set<string> {
  const marks = ofToday(goalSettings.examGoalSatisfiedNested, owner);
  return satisfiedExamIdsByDateBucket(marks).get(getDateBucket(undefined, owner)) ?? new Set();
}

export function getExamIdsLeftForToday(owner = currentKnowledgeBaseId()): Set<string> {
  const marks = ofToday(goalSettings.examGoalSatisfiedNested, owner);
  return leftExamIdsByDateBucket(marks).get(getDateBucket(undefined, owner)) ?? new Set();
}

export function isExamGoalSatisfiedToday(examId: string, owner = currentKnowledgeBaseId()): boolean {
  return getExamIdsSatisfiedToday(owner).has(examId);
}

export function hasExamGoalSatisfiedForReasonToday(
  reason: ExamGoalMark["reason"],
  owner = currentKnowledgeBaseId(),
): boolean {
  const marks = ofToday(goalSettings.examGoalSatisfiedNested, owner) ?? {};
  return Object.values(marks).some((mark) => mark.v?.reason === reason);
}

/** The exam's part of today's goal counts as done. A mark stays as it was first set, until the user leaves the exam for today. */
export async function markExamGoalSatisfied(
  examId: string,
  reason: ExamGoalMark["reason"],
  owner = currentKnowledgeBaseId(),
): Promise<void> {
  const key = makeNestedCounterKey(getDateBucket(undefined, owner), examId);
  const options = { owner, ...NOT_FOR_UNDO };
  await goalSettings.examGoalSatisfiedNested.setNested(
    key,
    (mark) => (mark && reason !== "left" ? mark : { reason, setAt: currentTimeMs() }),
    options,
  );
}

export async function clearExamGoalSatisfied(
  examIds: readonly string[],
  owner = currentKnowledgeBaseId(),
): Promise<void> {
  const satisfied = getExamIdsSatisfiedToday(owner);
  for (const examId of examIds.filter((id) => satisfied.has(id))) {
    const key = makeNestedCounterKey(getDateBucket(undefined, owner), examId);
    await goalSettings.examGoalSatisfiedNested.setNested(key, null, { owner, ...NOT_FOR_UNDO });
  }
}

/** The entries of past days are many, and this is asked with each answer. */
const ofToday = <V>(setting: NestedSettingDefinition<V>, owner: string) =>
  setting.getNestedDictFrom(makeNestedCounterKey(getDateBucket(undefined, owner), ""), { owner });

function countPendingActions(owner: string): number {
  return getPendingAnswers(owner).filter((answer) => answer.countsTowardDailyGoal).length;
}

function progressWith(owner: string, scopeCounts: Record<string, number>, pending: number): DailyGoalProgress | null {
  const record = getTodaysRemainingGoal(owner);
  const practiced = getGoalCountingActionsToday(owner) + pending;
  return record && computeDailyGoalProgress(record, scopeCounts, practiced, getExamIdsSatisfiedToday(owner));
}

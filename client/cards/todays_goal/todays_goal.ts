import { captureException } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import {
  coreUserSettings,
  getActiveDailyTargetMode,
  getIncludeAllCardsInDailyGoal,
} from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import {
  clearExamGoalSatisfied,
  getExamIdsLeftForToday,
  getGoalCountingActionsToday,
  getTodaysDailyGoalInfo,
} from "../goals/daily_goal.ts";
import { type DailyGoalRecord, goalWithoutExams } from "../goals/daily_goal_record.ts";
import { makeNestedCounterKey } from "../goals/day_keys.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { getDateBucket } from "../learning_days.ts";
import { maybeRecordStreakCredit } from "../streaks/streak_credit.ts";
import { logGoal } from "./goal_log.ts";
import { SMALL_GOAL } from "./goal_plan.ts";

const computeInWorker = registerHeavyFunction<[string, string], number>("computeTodaysDailyGoalRecord", {
  startAfterElection: true,
  mayRepeat: true,
  waitForWorkerWrites: true,
  writesCanBeRepeated: true,
});

const settingsOfGoal = [
  goalSettings.maxDailyTarget,
  coreUserSettings.activeDailyTargetMode,
  coreUserSettings.includeAllCardsInDailyGoal,
];

const ZERO_GOAL_RETRY_MS = 60_000;
/** For which day and settings a goal was last asked for by itself, by knowledge base. */
const lastRequests = new Map<string, string>();
const zeroGoalRetries = new Map<string, number>();

/**
 * Today's goal in cards, null while there is none. Reactive. The first look on a day, and one after the settings of the goal
 * have changed, has it worked out.
 */
export function getCardsTodayTarget(owner = currentKnowledgeBaseId()): number | null {
  if (!UserDataStoreUtils.hasLoaded({ knowledgebaseId: owner })) return null;
  const record = getTodaysDailyGoalInfo(owner);
  // The heavy worker would go by what was chosen before.
  const isChoosing = settingsOfGoal.some((setting) => setting.isBeingWritten({ owner }));
  const reason = isChoosing ? undefined : reasonToCompute(owner, record);
  if (reason) {
    lastRequests.set(owner, dayAndSettings(owner));
    if (record?.totalGoal === 0) zeroGoalRetries.set(owner, currentTimeMs());
    Tracker.nonreactive(() => void computeAndSaveTodaysTargetNumberOfItems(owner, { reason }));
  }
  return record && goalWithoutExams(record, getExamIdsLeftForToday(owner)).totalGoal;
}

/** For whoever asks once: in a window that has just opened, the settings are still on their way. */
export async function getCardsTodayTargetAsync(owner = currentKnowledgeBaseId()): Promise<number | null> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  return Tracker.nonreactive(() => getCardsTodayTarget(owner));
}

/** Has today's goal worked out anew. Waiting for it is waiting for the heavy worker: never do it inside a write. */
export async function computeAndSaveTodaysTargetNumberOfItems(
  owner = currentKnowledgeBaseId(),
  { reason = "requested_recompute" }: { reason?: string } = {},
): Promise<void> {
  try {
    await computeInWorker(owner, reason);
    await maybeRecordStreakCredit(owner);
  } catch (error) {
    captureException(error, { tags: { context: "computeTodaysGoal" } });
  }
}

/**
 * The goal of a first day is found after the first card, and would stay at one however many follow. It grows with them up to
 * the goal of a small day: working it out again never makes it smaller than what is still due.
 */
export function renewSmallGoal(knowledgeBaseId: string, numDue: number): void {
  // Until then every goal looks too small.
  if (!UserDataStoreUtils.hasLoaded({ knowledgebaseId: knowledgeBaseId })) return;
  const isTooSmall = Tracker.nonreactive(() => {
    if (!getIncludeAllCardsInDailyGoal(knowledgeBaseId)) return false;
    const maxDailyTarget = goalSettings.maxDailyTarget.get({ owner: knowledgeBaseId }) ?? SMALL_GOAL;
    const reachable = numDue + getGoalCountingActionsToday(knowledgeBaseId);
    const goal = getTodaysDailyGoalInfo(knowledgeBaseId)?.totalGoal ?? 0;
    return goal < Math.min(SMALL_GOAL, maxDailyTarget, reachable);
  });
  if (isTooSmall) void computeAndSaveTodaysTargetNumberOfItems(knowledgeBaseId, { reason: "cards_added" });
}

export interface GoalParts {
  examIds?: readonly string[];
  /** The parts of active decks and of all other cards. */
  nonExam?: boolean;
  reason?: string;
}

/** The parts are worked out as if it were the first time today: after an exam or a priority has changed. */
export async function resetAndComputeTodaysDailyGoalParts(
  parts: GoalParts,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<void> {
  await resetTodaysDailyGoalParts(parts, knowledgeBaseId);
  await computeAndSaveTodaysTargetNumberOfItems(knowledgeBaseId, { reason: parts.reason });
}

async function resetTodaysDailyGoalParts(parts: GoalParts, owner = currentKnowledgeBaseId()): Promise<void> {
  const { examIds = [], nonExam = false, reason = "explicit_goal_parts_reset" } = parts;
  const dateBucket = getDateBucket(undefined, owner);
  const ownKey = makeNestedCounterKey(dateBucket, await getDeviceId());
  const chosen = Tracker.nonreactive(() => getTodaysDailyGoalInfo(owner));
  const records = recordsOfToday(owner);
  const logged = { knowledgeBaseId: owner, parts, reason };
  await writeGuarantee("resetTodaysDailyGoalParts", { pauseUndoRedo: true }, async () => {
    for (const [key, { totalGoal }] of records) {
      if (key === ownKey) continue;
      await goalSettings.dailyGoalNested.setNested(key, null, { owner, ...NOT_FOR_UNDO });
      logGoal("goal_record_cleared_for_reset", { ...logged, key, previousTotalGoal: totalGoal });
    }
    if (chosen) {
      const rest = recordWithout(chosen, examIds, nonExam);
      await goalSettings.dailyGoalNested.setNested(ownKey, rest, { owner, ...NOT_FOR_UNDO });
      logGoal("goal_parts_reset", {
        ...logged,
        dateBucket,
        previousTotalGoal: records.get(ownKey)?.totalGoal,
        previousEffectiveTotalGoal: chosen.totalGoal,
        totalGoal: rest.totalGoal,
        streakGoal: rest.streakGoal,
      });
    }
    await clearExamGoalSatisfied(examIds, owner);
  });
  lastRequests.delete(owner);
}

/** Today's goal is worked out as if no device had done so before. */
export async function clearAndComputeAndSaveTodaysTargetNumberOfItems(
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<void> {
  await clearTodaysDailyGoalRecords(knowledgeBaseId);
  await computeAndSaveTodaysTargetNumberOfItems(knowledgeBaseId);
}

async function clearTodaysDailyGoalRecords(owner = currentKnowledgeBaseId()): Promise<void> {
  await writeGuarantee("clearTodaysDailyGoalRecords", { pauseUndoRedo: true }, async () => {
    for (const [key, { totalGoal: previousTotalGoal }] of recordsOfToday(owner)) {
      await goalSettings.dailyGoalNested.setNested(key, null, { owner, ...NOT_FOR_UNDO });
      logGoal("goal_record_cleared", { knowledgeBaseId: owner, key, reason: "explicit_full_reset", previousTotalGoal });
    }
  });
  lastRequests.delete(owner);
}

function dayAndSettings(owner: string): string {
  return [
    getDateBucket(undefined, owner),
    getActiveDailyTargetMode(owner),
    getIncludeAllCardsInDailyGoal(owner),
    limitOf(owner),
  ].join();
}

/** Of the cards of a day, where the user wants one. */
const limitOf = (owner: string): number | undefined =>
  getActiveDailyTargetMode(owner) === "include_in_global_cap"
    ? (goalSettings.maxDailyTarget.get({ owner }) ?? 30)
    : undefined;

function reasonToCompute(owner: string, record: DailyGoalRecord | null): string | undefined {
  const lastRetry = zeroGoalRetries.get(owner) ?? 0;
  if (record?.totalGoal === 0 && currentTimeMs() - lastRetry > ZERO_GOAL_RETRY_MS) return "retry_zero_goal";
  if (lastRequests.get(owner) === dayAndSettings(owner)) return undefined;
  if (!record) return "missing_daily_goal";
  const details = record.calculationDetails;
  const isForOtherSettings =
    details?.activeDailyTargetMode !== getActiveDailyTargetMode(owner) ||
    details.includeAllCardsInDailyGoal !== getIncludeAllCardsInDailyGoal(owner) ||
    (details.nonActiveCards.dailyTarget ?? details.activeCards.cap) !== limitOf(owner) ||
    (details.includeAllCardsInDailyGoal && !!record.activeGoal);
  return isForOtherSettings ? "goal_settings_or_calculation_details_changed" : undefined;
}

/** Those of all devices, by their keys. */
function recordsOfToday(owner: string): Map<string, DailyGoalRecord> {
  const prefix = makeNestedCounterKey(getDateBucket(undefined, owner), "");
  const entries = Tracker.nonreactive(() => goalSettings.dailyGoalNested.getNestedDictFrom(prefix, { owner })) ?? {};
  return new Map(Object.entries(entries).flatMap(([key, { v }]) => (v ? [[key, v]] : [])));
}

/** The streak goal goes too, so that it is set anew. */
function recordWithout(record: DailyGoalRecord, examIds: readonly string[], nonExam: boolean): DailyGoalRecord {
  const keep = <V>(byExam: Record<string, V> = {}): Record<string, V> =>
    Object.fromEntries(Object.entries(byExam).filter(([examId]) => !examIds.includes(examId)));
  const { calculationDetails: details, totalGoalWithDueCount } = record;
  const examGoalsByExamId = keep(record.examGoalsByExamId);
  const activeGoal = nonExam ? 0 : (record.activeGoal ?? 0);
  const nonActiveGoal = nonExam ? 0 : (record.nonActiveGoal ?? 0);
  const totalGoal = Object.values(examGoalsByExamId).reduce((sum, part) => sum + part, activeGoal + nonActiveGoal);
  return {
    ...record,
    totalGoal,
    ...(totalGoalWithDueCount && { totalGoalWithDueCount: { ...totalGoalWithDueCount, totalGoal } }),
    streakGoal: 0,
    activeGoal,
    nonActiveGoal,
    examGoalsByExamId,
    examCardCountsByExamId: keep(record.examCardCountsByExamId),
    ...(details && { calculationDetails: { ...details, examGoalsByExamId: keep(details.examGoalsByExamId) } }),
  };
}

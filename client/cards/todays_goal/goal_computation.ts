/*
 * Gathers the figures for today's goal, has them planned and stores the outcome where it differs
 * from what is there. A run takes its turn under a named lock, waits for settings and cards to
 * load, and reads this device's record of the day. Gathering only reads, the calculation itself is
 * planTodaysGoal, and writing is left to storePlan. The stored record goes into the next plan,
 * which is how parts of the goal hold through the day.
 */
import { dequal } from "dequal";
import { estimateExamDailyGoal } from "#client/cards/exams/todays_exam_goal.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { getActiveDailyTargetMode, getIncludeAllCardsInDailyGoal } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Cards } from "../card/card_collection.ts";
import { getUpcomingExamDecks } from "../decks/exam_decks.ts";
import {
  getGoalCountingActionsToday,
  getPracticedByScopeForToday,
  markExamGoalSatisfied,
} from "../goals/daily_goal.ts";
import { type DailyGoalRecord, sumScopeCountsByDateBucket } from "../goals/daily_goal_record.ts";
import { makeNestedCounterKey, parseNestedCounterKey } from "../goals/day_keys.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { getDateBucket, getEndOfDay } from "../learning_days.ts";
import { DAILY_GOAL_CHANGE, type ExamFigures, isExamPartKept } from "./exam_part.ts";
import { logComputedGoal } from "./goal_log.ts";
import { type GoalFigures, type GoalPlan, planTodaysGoal } from "./goal_plan.ts";

const WEEK_MS = 7 * ONE_DAY_MS;
const DETAILS_KEPT_MS = 14 * ONE_DAY_MS;

/**
 * Reasons that no run has picked up yet, by knowledge base. A reason given twice is kept once.
 */
const waitingReasons = new Map<string, Set<string>>();

/**
 * Works out today's goal and stores it, if it differs. Runs in the heavy worker, one at a time. Requests that come meanwhile
 * are served by the next run. Answers the goal.
 */
export async function computeTodaysDailyGoalRecord(knowledgeBaseId: string, reason: string): Promise<number> {
  const reasons = waitingReasons.get(knowledgeBaseId) ?? new Set();
  waitingReasons.set(knowledgeBaseId, reasons.add(reason));
  return withLock("computeTodaysGoal", async () => {
    await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: knowledgeBaseId });
    for (const collection of [getZibCollection(knowledgeBaseId), Cards(knowledgeBaseId)]) {
      await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    }
    // Read only after the waiting above, so that reasons which came in meanwhile are included.
    // There is no await before the delete, so none gets lost in between. If an earlier run has
    // already taken this request's reason along, the set may be gone, and the request then runs
    // under its own reason.
    const served = waitingReasons.get(knowledgeBaseId) ?? [reason];
    waitingReasons.delete(knowledgeBaseId);
    const key = makeNestedCounterKey(getDateBucket(undefined, knowledgeBaseId), await getDeviceId());
    const stored = goalSettings.dailyGoalNested.getNested(key, { owner: knowledgeBaseId }) as
      | DailyGoalRecord
      | undefined;
    const figures = await takeFigures(knowledgeBaseId, stored ?? undefined);
    const plan = planTodaysGoal(figures);
    await storePlan(knowledgeBaseId, key, figures, plan, [...served].join(", "));
    return plan.record.totalGoal;
  });
}

async function takeFigures(owner: string, stored: DailyGoalRecord | undefined): Promise<GoalFigures> {
  const graph = await getTinyGraphAsync(owner);
  const now = currentTimeMs();
  const inWeek = now + WEEK_MS;
  const endOfDay = getEndOfDay(undefined, owner).getTime();
  // When all cards count, the number due today takes in new cards without a limit, and
  // hasActiveDecks is true whatever the decks are.
  const includeAllCards = getIncludeAllCardsInDailyGoal(owner);
  const newCardsPerWeek = 7 * goalSettings.newCardsPerDay.get({ owner });
  // Capped so that newCardsLeft does not fall below 0. At 5 new cards a day the week allows 35: 20
  // created leave 15, while 50 created count as 35 and leave 0.
  const createdLastWeek = Math.min(newCardsPerWeek, graph.nonExamCardsCreatedSinceCount(now - WEEK_MS));
  const newCardsLeft = newCardsPerWeek - createdLastWeek;
  const scopes = graph.getDailyGoalScopeData();
  const practicedByScope = getPracticedByScopeForToday(owner);
  return {
    dateBucket: getDateBucket(undefined, owner),
    now,
    stored,
    maxDailyTarget: goalSettings.maxDailyTarget.get({ owner }) ?? 30,
    activeDailyTargetMode: getActiveDailyTargetMode(owner),
    includeAllCards,
    streakGoalMode: goalSettings.streakGoalMode.get({ owner }),
    hasActiveDecks: includeAllCards || scopes.hasCurrentlyStudyingDecks,
    cardCount: scopes.currentlyStudyingCardCount + scopes.maintainingCardCount + scopes.noPriorityCardCount,
    createdLastWeek,
    dueInWeek: graph.nonExamCardsInQueueCount(inWeek, newCardsLeft),
    activeDueInWeek: graph.activeNonExamCardsInQueueCount(inWeek),
    activeDueToday: graph.activeNonExamCardsInQueueCount(endOfDay),
    activeDueInWeekAtStart: graph.activeNonExamCardsInQueueSinceStartOfDayCount(inWeek),
    activeDueTodayAtStart: graph.activeNonExamCardsInQueueSinceStartOfDayCount(endOfDay),
    dueToday: graph.todaysCardsCount(endOfDay, includeAllCards ? Number.POSITIVE_INFINITY : newCardsLeft),
    actionsToday: getGoalCountingActionsToday(owner),
    practicedByScope,
    exams: await takeExamFigures(owner, graph, stored, practicedByScope),
    dismissals: Object.fromEntries(
      Object.entries(goalSettings.examDailyGoalChangeDismissals.getNestedDict({ owner }) ?? {}).map(
        ([examId, entry]) => [examId, entry.v],
      ),
    ),
  };
}

async function takeExamFigures(
  owner: string,
  graph: TinyGraph,
  stored: DailyGoalRecord | undefined,
  practicedByScope: Readonly<Record<string, number>>,
): Promise<ExamFigures[]> {
  const learnedEntries = goalSettings.needToLearnLearnedByExamNested.getNestedDict({ owner });
  const learnedToday = sumScopeCountsByDateBucket(learnedEntries).get(getDateBucket(undefined, owner)) ?? {};
  const decks = await getUpcomingExamDecks(owner);
  // The order of the decks matters: those before a deck are passed as its earlier exams, so that a
  // card in two exams is due only in the first. The third deck gets the number ids of the first
  // two.
  return decks.map((deck, place) => {
    const examId = deck._id;
    const numberId = deck[X_NUMBER_ID]!;
    const cards = graph.getCardsInDeckCount(numberId, false, false);
    const earlierExams = decks.slice(0, place).map((earlier) => earlier[X_NUMBER_ID]!);
    const today = graph.todaysCountsOfExam(numberId, earlierExams);
    // The estimate is left out under the same check by which the planner keeps a stored part. With
    // 100 cards recorded and 100 now there is none; with 101, or a stored part of 0, it is worked
    // out.
    return {
      examId,
      examName: deck.getExamName(),
      cards,
      due: today.due,
      practiced: practicedByScope[examId] ?? 0,
      practicedToday: today.practiced,
      learned: learnedToday[examId] ?? 0,
      estimate: isExamPartKept(stored, examId, cards) ? undefined : estimateExamDailyGoal(deck, graph),
    };
  });
}

async function storePlan(
  owner: string,
  key: string,
  figures: GoalFigures,
  { record, satisfiedExams, warnings }: GoalPlan,
  reason: string,
): Promise<void> {
  const options = { owner, ...NOT_FOR_UNDO };
  // The time differs at each run. If it were compared too, every run would write and log a record.
  // Without a stored record this gives undefined, which differs from any plan, so the first one is
  // stored.
  const ignoringTime = (value: DailyGoalRecord | undefined) => value && { ...value, computedAt: undefined };
  const isNew = !dequal(ignoringTime(figures.stored), ignoringTime(record));
  // No stored list has to equal an empty one, or a plan without warnings would look like a change.
  const shownWarnings = goalSettings.examWarningsNested.getNested(DAILY_GOAL_CHANGE, { owner }) ?? [];
  const haveWarningsChanged = !dequal(shownWarnings, warnings);
  // Satisfied exams are reported by the planner as long as the condition holds, so they are passed
  // on for marking even when record and warnings stay the same.
  if (!isNew && !haveWarningsChanged && satisfiedExams.length === 0) return;
  await writeGuarantee("setDailyTarget", { pauseUndoRedo: true }, async () => {
    for (const { examId, reason: why } of satisfiedExams) await markExamGoalSatisfied(examId, why, owner);
    if (haveWarningsChanged) await goalSettings.examWarningsNested.setNested(DAILY_GOAL_CHANGE, warnings, options);
    if (!isNew) return;
    await goalSettings.dailyGoalNested.setNested(key, record, options);
    await pruneOldGoalCalculationDetails(owner);
  });
  // The figures still hold the record from before the write, from which the log takes the previous
  // goal.
  if (isNew) logComputedGoal({ knowledgeBaseId: owner, goalKey: key, reason }, figures, record);
}

/** They are kept for two weeks, to find out why a goal was what it was. */
async function pruneOldGoalCalculationDetails(owner: string): Promise<void> {
  const deviceId = await getDeviceId();
  const records = Tracker.nonreactive(() => goalSettings.dailyGoalNested.getNestedDict({ owner })) ?? {};
  for (const [key, { v: record }] of Object.entries(records)) {
    const day = parseNestedCounterKey(key);
    // Each device prunes its own records alone. Those already without details are skipped, so they
    // are not written again.
    if (!record?.calculationDetails || day?.subKey !== deviceId) continue;
    if (Date.parse(day.dateBucket) > currentTimeMs() - DETAILS_KEPT_MS) continue;
    const { calculationDetails: _, ...rest } = record;
    await goalSettings.dailyGoalNested.setNested(key, rest, { owner, ...NOT_FOR_UNDO });
  }
}

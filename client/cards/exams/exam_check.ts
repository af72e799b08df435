/*
 * Keeps the derived data of upcoming exams current: plans, card dates, warnings and progress
 * snapshots. `refreshExams` lets one run per owner go at a time and passes the work to `refresh`
 * as a job. That first repairs what no longer fits, namely stray cards and missing list entries,
 * then goes through the decks one by one. Snapshots and warnings are gathered on the way and
 * stored together at the end. A snapshot is worked out again only when the stored one no longer
 * holds.
 */
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { hasNewContentLearnt } from "../card/need_to_learn.ts";
import { examOfCards, getUpcomingExamDecks } from "../decks/exam_decks.ts";
import { atNextDayStartHour, getDateBucket, getDaysFromToday, getStartOfDay } from "../learning_days.ts";
import { upgradeExamLearningPlanIfNeeded } from "../learning_plan/plan_building.ts";
import { adjustNextDateForExams } from "../scheduling/exam_adjustment.ts";
import { orderHistoryByDate } from "../scheduling/graded_history.ts";
import { resetAndComputeTodaysDailyGoalParts } from "../todays_goal/todays_goal.ts";
import { computeExamBehindWarning } from "./behind_warning.ts";
import { hasHeardOfOthers, type UpcomingExam } from "./exam_dates.ts";
import { computeExamSchedulerScheduleReturnInfo } from "./exam_plans.ts";
import { type BehindWarning, type NewContentWarning, setExamWarningsOfType } from "./exam_warnings.ts";
import { listUpcomingExam, releaseCardsToLearn, saveScheduleOfExam } from "./exam_writes.ts";
import { computeExamNewContentWarning } from "./new_content_warning.ts";

/** How far an exam has come. Counts of answers unless they say otherwise. */
export interface ExamProgressSnapshot {
  /**
   * Any other version makes the stored snapshot stale, so it is computed anew.
   */
  version: 1;
  computedAt: number;
  /** The configuration that it was worked out for. */
  configKey: string;
  /**
   * Only graded answers since each card's last reset.
   */
  interactionsDoneAtComputation: number;
  interactionsDoneTodayAtComputation: number;
  /** Cards. */
  dueCardsAtComputation: number;
  /**
   * The sum of the two estimates that follow.
   */
  estimatedRemainingInteractions: number;
  estimatedRemainingNewCardInteractions: number;
  estimatedRemainingExistingCardInteractions: number;
  /**
   * Answers already given plus those still expected: 40 and 100 make 140.
   */
  estimatedTotalInteractions: number;
  /** Cards, like all that follow. */
  estimatedNewCardsLeftToIntroduce: number;
  /**
   * This and the next count add up to the total after them.
   */
  learnedNeedToLearnCardsAtComputation: number;
  remainingNeedToLearnCardsAtComputation: number;
  totalNeedToLearnCardsAtComputation: number;
  totalCardsInExam: number;
  totalCardsWithExistingHistory: number;
  totalInvalidCards: number;
}

/**
 * How many cards are read from the collection in one go.
 */
const AT_ONCE = 500;
const SNAPSHOT_LIFE_MS = 12 * ONE_HOUR_MS;

/**
 * By owner. An entry lives from the first call until its last round has ended or failed.
 */
const running = new Map<string, { again: boolean; done: Promise<void> }>();

/**
 * Brings plans, warnings and progress of all coming exams up to date, in the heavy worker. Whoever asks meanwhile gets one
 * more look afterwards, not one each.
 */
export function refreshExams(owner: string): Promise<void> {
  const present = running.get(owner);
  if (present) {
    present.again = true;
    // The shared promise settles only after the extra round, so this caller's changes are covered
    // by it.
    return present.done;
  }
  const look = async () => {
    try {
      do {
        // Cleared before the job starts, so a call during the job sets it again. Ten such calls
        // still lead to a single further round.
        run.again = false;
        const options = { dontSetDatabaseErrors: true };
        await runJob("Exam Scheduler", "refreshExamSchedulerDerivedDataAndWarnings", options, () => refresh(owner));
      } while (run.again);
    } finally {
      // Nothing is awaited between the last check of `again` and this line, so no request can slip
      // in between and be lost. It also runs when the job fails, otherwise later callers would get
      // the failed promise for good.
      running.delete(owner);
    }
  };
  // `look` reads `run` as soon as it is called, so the object has to exist before. Its resolved
  // promise only holds the place until the next lines.
  const run = { again: false, done: Promise.resolve() };
  running.set(owner, run);
  run.done = look();
  return run.done;
}

async function refresh(owner: string): Promise<void> {
  // Goals and the list of exams are read from the user's settings further on, so these have to be
  // loaded first.
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  const behind: BehindWarning[] = [];
  const newContent: NewContentWarning[] = [];
  const snapshots: [ZibObject, ExamProgressSnapshot][] = [];
  const decks = await getUpcomingExamDecks(owner);
  // While this is false, stray cards, the list of exams and the last review are left alone.
  // Warnings and snapshots are still worked out.
  const isUpToDate = hasHeardOfOthers(owner);
  if (isUpToDate) {
    await releaseStrayCards(decks, owner);
    await listMissingExams(decks);
  }
  for (const deck of decks) {
    await upgradeExamLearningPlanIfNeeded(deck);
    if (isUpToDate) await placeCardsInLastReview(deck);
    // Read after the two steps above, so that whatever they store in the configuration is part of
    // the snapshot's key.
    const config = deck.getExamConfigOrThrow();
    const ofContent = await computeExamNewContentWarning(deck);
    if (ofContent) newContent.push(ofContent);
    const snapshot = await computeExamProgressSnapshotIfStale(deck, config);
    if (snapshot) snapshots.push([deck, snapshot]);
    const ofPace = await computeExamBehindWarning(deck);
    if (ofPace) behind.push(ofPace);
  }
  // All results are stored under one guarantee, after the slow computations. Both kinds of
  // warnings are set even when their list is empty, as an exam may have recovered since the last
  // time.
  await writeGuarantee("storeExamWarnings", { pauseUndoRedo: true }, async () => {
    for (const [deck, snapshot] of snapshots) await deck.setExamProgressSnapshot({ ...snapshot });
    await setExamWarningsOfType("behind_on_schedule", behind, owner);
    await setExamWarningsOfType("learn_new_content", newContent, owner);
  });
}

/** By knowledge base: the cards that were to be learnt without an exam's plan, when they were read the last time. */
const lookedAt = new Map<string, string>();

/**
 * Cards that were to be learnt first for an exam, and have left it since: they wait for a plan that knows nothing of them. So do all
 * of an exam whose removal was cut short.
 */
async function releaseStrayCards(decks: readonly ZibObject[], owner: string): Promise<void> {
  const graph = await getTinyGraphAsync(owner);
  // Decks that don't have new content learnt first are not asked, so their waiting cards remain
  // candidates.
  const found = await Promise.all(decks.filter(hasNewContentLearnt).map((deck) => deck.notYetLearnedCardIdsInDeck()));
  const planned = new Set(found.flat());
  const ids = (await graph.getNotYetLearnedCardIdsInDeck()).filter((id) => !planned.has(id));
  // An import may have brought thousands that are in no exam.
  const key = ids.join();
  // The same ids in the same order as last time: the cards needn't be read again.
  if (lookedAt.get(owner) === key) return;
  lookedAt.set(owner, key);
  const idsByExam = new Map<string, string[]>();
  // `splice` empties `ids`, which ends the loop: 1200 ids are read as 500, 500 and 200. That is
  // why the key is joined before. The pauses let other work run in between.
  for (const slices = new TimeSlices(); ids.length > 0; await slices.pause()) {
    for (const { _id, learntFirstForExam } of await Cards(owner).findManyAsync(ids.splice(0, AT_ONCE))) {
      // Cards that wait without having been meant for an exam are left as they are.
      if (!learntFirstForExam) continue;
      const learntForIt = idsByExam.get(learntFirstForExam) ?? [];
      learntForIt.push(_id);
      idsByExam.set(learntFirstForExam, learntForIt);
    }
  }
  for (const [examId, learntForIt] of idsByExam) {
    const deck = await getZibCollection(owner).findOneAsync(examId);
    // An exam that is gone or has lost its date covers nothing, so all its cards are released. One
    // that still has a date keeps those that are in its deck.
    const covered = new Set(deck?.getExamDate() ? await deck.notYetLearnedCardIdsInDeck() : []);
    const stray = learntForIt.filter((id) => !covered.has(id));
    if (stray.length > 0) await releaseCardsToLearn(examId, owner, stray);
  }
}

/** Cards that have joined an exam since its plan was made, or rested then, are to come up before it like all others. */
async function placeCardsInLastReview(deck: ZibObject): Promise<void> {
  const exam = examOfCards(deck);
  // On the exam day itself, or later, there is nothing left to move.
  if (!exam?.examConfig.enableRetrievabilityPeriod || getDaysFromToday(exam.examDate, undefined, deck.owner) <= 0)
    return;
  const graph = await deck.getTinyGraphAsync();
  const { examDate, retrievabilityPeriodStartDate } = exam;
  // A plan takes long. Cards that were asked in the last review rightly come after the exam.
  const ids = await graph.getCardIdsOfDeckAfter(deck[X_NUMBER_ID] ?? 0, examDate, retrievabilityPeriodStartDate);
  const cards = await Cards(deck.owner).findManyAsync(ids);
  const args = { examsThisCardIsIn: [exam], dontTriggerDayBeforeExamMode: true };
  // A trial without saving: would scheduling give the card another date than it has now? Cards
  // that would keep theirs are no reason for a new plan.
  const isMoved = ({ history, nextTime }: Card) => {
    const answers = orderHistoryByDate(historySinceLastReset(history));
    return adjustNextDateForExams({ nextDate: nextTime }, answers, args).nextDate !== nextTime;
  };
  // One card that would move is enough to have the whole exam's schedule saved again.
  if (!cards.some(isMoved)) return;
  await saveScheduleOfExam(deck);
  const parts = { examIds: [deck._id], nonExam: true, reason: "cards_joined_exam" };
  // After the save, so that today's goal is worked out from the new dates.
  await resetAndComputeTodaysDailyGoalParts(parts, deck.owner);
}

/** Those that came with a backup are on no list yet. */
async function listMissingExams(decks: readonly ZibObject[]): Promise<void> {
  // This only adds what is missing. Entries for exams that are not among `decks` stay untouched.
  const listed = new Set((coreUserSettings.upcomingExams.getNonReactive() as UpcomingExam[]).map(({ zibId }) => zibId));
  const missing = decks.filter(({ _id }) => !listed.has(_id));
  if (missing.length === 0) return;
  for (const deck of missing) {
    const exam = deck.getDeckExamData();
    if (exam) await listUpcomingExam(deck, exam.examDate, deck.getExamConfigOrThrow(), exam);
  }
}

/**
 * Undefined means that the stored snapshot still holds, and `refresh` then writes nothing for the
 * deck.
 */
async function computeExamProgressSnapshotIfStale(
  deck: ZibObject,
  config: ExamConfig,
): Promise<ExamProgressSnapshot | undefined> {
  // Any changed value in the configuration changes this text and so makes the snapshot stale.
  const configKey = JSON.stringify(config);
  const stored = deck.getExamProgressSnapshot() as ExamProgressSnapshot | undefined;
  // All conditions must hold. A snapshot made one hour before the learning day changes is stale
  // two hours later, long before its twelve hours are over.
  const isFresh =
    stored?.configKey === configKey &&
    stored.version === 1 &&
    stored.totalNeedToLearnCardsAtComputation !== undefined &&
    stored.computedAt > currentTimeMs() - SNAPSHOT_LIFE_MS &&
    // What was answered later on that day is in no count of another one.
    getDateBucket(stored.computedAt, deck.owner) === getDateBucket(undefined, deck.owner);
  return isFresh ? undefined : computeExamProgressSnapshot(deck, configKey);
}

async function computeExamProgressSnapshot(deck: ZibObject, configKey: string): Promise<ExamProgressSnapshot> {
  const plan = await computeExamSchedulerScheduleReturnInfo(deck._id, deck.owner);
  const cards = await deck.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true });
  const answers = cards.flatMap((card) =>
    historySinceLastReset(card.history).filter(({ score }) => isGradeScore(score)),
  );
  // Today's answers count from the hour at which the owner's day starts, not from midnight.
  const startOfToday = atNextDayStartHour(getStartOfDay(undefined, deck.owner), deck.owner).getTime();
  const { documents } = await (await getTinyGraphAsync(deck.owner)).getLearningProjectDocuments(deck._id);
  const toLearn = documents.flatMap((document) => document.cards);
  const learned = toLearn.filter((card) => card.isLearned).length;
  const remaining = plan.totalInteractions;
  // The cap keeps the remainder for existing cards from going below 0: with 120 for new cards and
  // 100 in all, it gives 100 and 0.
  const ofNewCards = Math.min(plan.totalInteractionsForNewCards, remaining);
  return {
    version: 1,
    computedAt: currentTimeMs(),
    configKey,
    interactionsDoneAtComputation: answers.length,
    interactionsDoneTodayAtComputation: answers.filter(({ date }) => date >= startOfToday).length,
    dueCardsAtComputation: await deck.allCramItemsCount(),
    estimatedRemainingInteractions: remaining,
    estimatedRemainingNewCardInteractions: ofNewCards,
    estimatedRemainingExistingCardInteractions: remaining - ofNewCards,
    estimatedTotalInteractions: answers.length + remaining,
    estimatedNewCardsLeftToIntroduce: plan.newScheduledCards,
    learnedNeedToLearnCardsAtComputation: learned,
    remainingNeedToLearnCardsAtComputation: toLearn.length - learned,
    totalNeedToLearnCardsAtComputation: toLearn.length,
    totalCardsInExam: plan.totalCards,
    totalCardsWithExistingHistory: plan.numCardsWithExistingHistory,
    totalInvalidCards: plan.totalNumInvalidCards,
  };
}

import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { getUpcomingExamDecks } from "../decks/exam_decks.ts";
import { atNextDayStartHour, getStartOfDay } from "../learning_days.ts";
import { upgradeExamLearningPlanIfNeeded } from "../learning_plan/plan_building.ts";
import { computeExamBehindWarning } from "./behind_warning.ts";
import type { UpcomingExam } from "./exam_dates.ts";
import { computeExamSchedulerScheduleReturnInfo } from "./exam_plans.ts";
import { type BehindWarning, type NewContentWarning, setExamWarningsOfType } from "./exam_warnings.ts";
import { listUpcomingExam } from "./exam_writes.ts";
import { computeExamNewContentWarning } from "./new_content_warning.ts";

/** How far an exam has come. Counts of answers unless they say otherwise. */
export interface ExamProgressSnapshot {
  version: 1;
  computedAt: number;
  /** The configuration that it was worked out for. */
  configKey: string;
  interactionsDoneAtComputation: number;
  interactionsDoneTodayAtComputation: number;
  /** Cards. */
  dueCardsAtComputation: number;
  estimatedRemainingInteractions: number;
  estimatedRemainingNewCardInteractions: number;
  estimatedRemainingExistingCardInteractions: number;
  estimatedTotalInteractions: number;
  /** Cards, like all that follow. */
  estimatedNewCardsLeftToIntroduce: number;
  learnedNeedToLearnCardsAtComputation: number;
  remainingNeedToLearnCardsAtComputation: number;
  totalNeedToLearnCardsAtComputation: number;
  totalCardsInExam: number;
  totalCardsWithExistingHistory: number;
  totalInvalidCards: number;
}

const SNAPSHOT_LIFE_MS = 12 * ONE_HOUR_MS;

const running = new Map<string, { again: boolean; done: Promise<void> }>();

/**
 * Brings plans, warnings and progress of all coming exams up to date, in the heavy worker. Whoever asks meanwhile gets one
 * more look afterwards, not one each.
 */
export function refreshExams(owner: string): Promise<void> {
  const present = running.get(owner);
  if (present) {
    present.again = true;
    return present.done;
  }
  const look = async () => {
    try {
      do {
        run.again = false;
        await runJob("Exam Scheduler", "refreshExamSchedulerDerivedDataAndWarnings", () => refresh(owner));
      } while (run.again);
    } finally {
      running.delete(owner);
    }
  };
  const run = { again: false, done: Promise.resolve() };
  running.set(owner, run);
  run.done = look();
  return run.done;
}

async function refresh(owner: string): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  const behind: BehindWarning[] = [];
  const newContent: NewContentWarning[] = [];
  const snapshots: [ZibObject, ExamProgressSnapshot][] = [];
  const decks = await getUpcomingExamDecks(owner);
  await listMissingExams(decks);
  for (const deck of decks) {
    await upgradeExamLearningPlanIfNeeded(deck);
    const config = deck.getExamConfigOrThrow();
    const ofContent = await computeExamNewContentWarning(deck);
    if (ofContent) newContent.push(ofContent);
    const snapshot = await computeExamProgressSnapshotIfStale(deck, config);
    if (snapshot) snapshots.push([deck, snapshot]);
    const ofPace = await computeExamBehindWarning(deck);
    if (ofPace) behind.push(ofPace);
  }
  await writeGuarantee("storeExamWarnings", { pauseUndoRedo: true }, async () => {
    for (const [deck, snapshot] of snapshots) await deck.setExamProgressSnapshot({ ...snapshot });
    await setExamWarningsOfType("behind_on_schedule", behind, owner);
    await setExamWarningsOfType("learn_new_content", newContent, owner);
  });
}

/** Those that came with a backup are on no list yet. */
async function listMissingExams(decks: readonly ZibObject[]): Promise<void> {
  const listed = new Set((coreUserSettings.upcomingExams.getNonReactive() as UpcomingExam[]).map(({ zibId }) => zibId));
  const missing = decks.filter(({ _id }) => !listed.has(_id));
  if (missing.length === 0 || !Tracker.nonreactive(isListOfAccountHere)) return;
  for (const deck of missing) {
    const exam = deck.getDeckExamData();
    if (exam) await listUpcomingExam(deck, exam.examDate, deck.getExamConfigOrThrow(), exam);
  }
}

/** The list is written as a whole: an old one would take away what other devices have added since. */
function isListOfAccountHere(): boolean {
  const [account] = accountKnowledgeBases();
  const status = account && syncStatusOf(account._id);
  return !status || (!status.trouble && status.lastSyncedTime !== undefined);
}

async function computeExamProgressSnapshotIfStale(
  deck: ZibObject,
  config: ExamConfig,
): Promise<ExamProgressSnapshot | undefined> {
  const configKey = JSON.stringify(config);
  const stored = deck.getExamProgressSnapshot() as ExamProgressSnapshot | undefined;
  const isFresh =
    stored?.configKey === configKey &&
    stored.version === 1 &&
    stored.totalNeedToLearnCardsAtComputation !== undefined &&
    stored.computedAt > currentTimeMs() - SNAPSHOT_LIFE_MS;
  return isFresh ? undefined : computeExamProgressSnapshot(deck, configKey);
}

async function computeExamProgressSnapshot(deck: ZibObject, configKey: string): Promise<ExamProgressSnapshot> {
  const plan = await computeExamSchedulerScheduleReturnInfo(deck._id, deck.owner);
  const cards = await deck.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true });
  const answers = cards.flatMap((card) =>
    historySinceLastReset(card.history).filter(({ score }) => isGradeScore(score)),
  );
  const startOfToday = atNextDayStartHour(getStartOfDay()).getTime();
  const { documents } = await (await getTinyGraphAsync(deck.owner)).getLearningProjectDocuments(deck._id);
  const toLearn = documents.flatMap((document) => document.cards);
  const learned = toLearn.filter((card) => card.isLearned).length;
  const remaining = plan.totalInteractions;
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

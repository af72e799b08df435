import { addDays } from "#client/model/todos/calendar_days.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import {
  registerOnNextWriteGuaranteeEndsCallback,
  waitUntilFinishedAllWriteGuarantees,
  writeGuarantee,
} from "#client/storage/locks/write_guarantee.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import {
  getDecksWithPassedExamDate,
  getUpcomingExamDecks,
  isExamDatePassed,
  isUpcomingExamDeck,
} from "../decks/exam_decks.ts";
import { getExamIdsLeftForToday } from "../goals/daily_goal.ts";
import { atNextDayStartHour, getDaysFromToday } from "../learning_days.ts";
import { resetAndComputeTodaysDailyGoalParts } from "../todays_goal/todays_goal.ts";

const { Deck, Exam } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Deck;
const { ExplicitMaterialSelection, LectureRange } = PowerupSlotCodes.Exam;

/** An exam as the account lists it, for all devices and knowledge bases. Times in milliseconds. */
export interface UpcomingExam {
  zibId: string;
  title: string;
  examDate: number;
  revisionPeriodStart: number | null;
  lastPracticed: null;
  /** The knowledge base. Older entries don't say. */
  owner?: string;
}

/** By deck, when its exam date was removed because it had passed. */
export const recentlyPassedExamDateDecks = createNestedSetting<{ examDate: number; timeRemovedAt: number }>({
  key: "recentlyPassedExamDateDecks",
  syncType: SettingSyncType.Sync,
  defaultValue: null,
});

const saveExam = registerHeavyFunction<[deckId: string, owner: string, examDate: Date, config: ExamConfig], void>(
  "saveExam",
  { waitForWorkerWrites: true },
);
const restoreDatesOfExam = registerHeavyFunction<[deckId: string, owner: string, cardIds?: readonly string[]], void>(
  "restoreDatesOfExam",
  { waitForWorkerWrites: true, mayRepeat: true },
);
const releaseCardsToLearn = registerHeavyFunction<
  [deckId: string, owner: string, cardIds?: readonly string[], mayComeBack?: boolean],
  void
>("releaseCardsToLearn", { waitForWorkerWrites: true, mayRepeat: true });
const learnCardsFirstAgain = registerHeavyFunction<[deckId: string, owner: string], void>("learnCardsFirstAgain", {
  waitForWorkerWrites: true,
  mayRepeat: true,
});

/** What exams have moved lately, by their ids: once an exam is gone, nothing else tells. */
const cardsByExam = new Map<string, readonly string[]>();

/**
 * Makes the deck an exam deck with this date and configuration, or gives its exam new ones. The plan is worked out from them
 * once more: what a preview has shown may hold days marked as missed.
 */
export function setExamDateForDeck(
  deck: ZibObject,
  examDate: Date,
  config: ExamConfig,
  reason = "exam_schedule_saved",
): Promise<void> {
  return inTurn(deck, () => planExam(deck, examDate, config, reason));
}

async function planExam(deck: ZibObject, examDate: Date, config: ExamConfig, reason: string): Promise<void> {
  const { _id, owner } = deck;
  cardsByExam.set(_id, await allCardsOfExam(deck));
  await saveExam(_id, owner, examDate, config);
  // Only now does the heavy worker know the exam, and today's goal a part for it. Its cards count for the others no more.
  await countGoalAnew(deck, reason);
  await deck.countOfActiveAndDueCardsRecomputeAndCache();
}

/** An undo may come while cards are still being moved. */
const inTurn = ({ _id, owner }: ZibObject, work: () => Promise<void>): Promise<void> =>
  withLock(`cardsOfExam:${owner}:${_id}`, work);

/**
 * The deck is studied like any other again, and its cards come back when they would have without the exam. `pauseUndoRedo`: nobody
 * has asked for it.
 */
export async function removeExamDate(deck: ZibObject, { pauseUndoRedo = false } = {}): Promise<void> {
  await writeGuarantee("removeExamDate", { pauseUndoRedo }, async () => {
    await clearExam(deck);
    await deck.setDeckStatus(DeckStatus.Active, true);
    if (!pauseUndoRedo) followExam(deck);
  });
  await waitUntilFinishedAllWriteGuarantees("removeExamDate");
  await inTurn(deck, async () => {
    await restoreDatesOfExam(deck._id, deck.owner);
    await releaseCardsToLearn(deck._id, deck.owner);
    await waitUntilFinishedAllConsumerJobs();
    await countGoalWithout(deck);
    await deck.countOfActiveAndDueCardsRecomputeAndCache();
  });
}

async function clearExam(deck: ZibObject): Promise<void> {
  for (const slot of [
    slots.ExamSchedulerDate,
    slots.ExamConfig,
    slots.ExamSchedulerCollection,
    slots.RetrievabilityPeriodStartDate,
  ])
    await deck.setPowerupProperty(Deck, slot, undefined);
  await takeOffList(deck);
}

const takeOffList = (deck: ZibObject) =>
  coreUserSettings.upcomingExams.set(
    (exams: UpcomingExam[]) => exams.filter(({ zibId }) => zibId !== deck._id),
    NOT_FOR_UNDO,
  );

const countGoalWithout = (deck: ZibObject) => countGoalAnew(deck, "exam_removed");

/** A card in several exams counts for the earliest: when one comes, goes or moves, the others lose cards or get them. */
async function countGoalAnew({ _id, owner }: ZibObject, reason: string): Promise<void> {
  const left = Tracker.nonreactive(() => getExamIdsLeftForToday(owner));
  const others = (await getUpcomingExamDecks(owner)).map((exam) => exam._id).filter((id) => !left.has(id));
  await resetAndComputeTodaysDailyGoalParts({ examIds: [...new Set([_id, ...others])], nonExam: true, reason }, owner);
}

/**
 * Called in the write that makes, changes or removes an exam. What its plan writes on cards is no part of that step: whenever it is
 * taken back or done again, they follow the exam as it is then.
 */
export function followExam(deck: ZibObject): void {
  const settle = () => inBackground(settleExam(deck));
  const follow = () => undoHistory.followStep({ undone: settle, redone: settle });
  // The step begins with the first thing that is written.
  if (!follow()) registerOnNextWriteGuaranteeEndsCallback(follow);
}

/** A coming exam gets its plan. Cards that are in none, or no longer in it, come back when they would have without it. */
async function settleExam(deck: ZibObject): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees("settleExam");
  await inTurn(deck, async () => {
    const { _id, owner } = deck;
    const present = await getZibCollection(owner).findOneAsync(_id);
    const cardIds = await allCardsOfExam(present);
    const isComing = !!present && isUpcomingExamDeck(present);
    const covered = new Set(isComing ? cardIds : []);
    const free = [...new Set([...(cardsByExam.get(_id) ?? []), ...cardIds])].filter((id) => !covered.has(id));
    if (free.length > 0) {
      await restoreDatesOfExam(_id, owner, free);
      await releaseCardsToLearn(_id, owner, free, true);
    }
    // Where the deck was paused, its cards rest or come back only behind that.
    await waitUntilFinishedAllConsumerJobs();
    if (isComing) {
      await learnCardsFirstAgain(_id, owner);
      await planExam(present, present.getExamDate()!, present.getExamConfigOrThrow(), "exam_brought_back");
    } else {
      await takeOffList(deck);
      await countGoalWithout(deck);
      await present?.countOfActiveAndDueCardsRecomputeAndCache();
    }
  });
}

/**
 * An exam on some documents is on others from now on. Its plan has to be saved anew. `pauseUndoRedo`: it follows from something else,
 * which is what the user would take back.
 */
export async function changeExamDocuments(
  exam: ZibObject,
  sources: readonly ZibObject[],
  { pauseUndoRedo = false } = {},
): Promise<void> {
  const { _id, owner } = exam;
  const before = await allCardsOfExam(exam);
  // First, while the exam still knows what it has moved.
  await restoreDatesOfExam(_id, owner);
  await writeGuarantee("changeExamDocuments", { pauseUndoRedo }, async () => {
    await exam.setSources([...sources]);
    if (pauseUndoRedo) return;
    followExam(exam);
    // The lectures of its course decide no longer.
    const chosenIds = JSON.stringify(sources.map((source) => source._id));
    if (exam.getPowerupProperty(Exam, LectureRange))
      await exam.setPowerupPropertyAsEnum(Exam, ExplicitMaterialSelection, chosenIds);
  });
  await waitUntilFinishedAllWriteGuarantees("changeExamDocuments");
  const covered = new Set(await allCardsOfExam(exam));
  const released = before.filter((id) => !covered.has(id));
  if (released.length > 0) await releaseCardsToLearn(_id, owner, released);
}

/** The deck goes, but not the cards of the documents that it covers. In the same write, and before anything else. */
export async function releaseRemovedExam(deck: ZibObject): Promise<void> {
  cardsByExam.set(deck._id, await allCardsOfExam(deck));
  followAndSettleExam(deck);
}

/** For an exam that a write takes away or brings back. What follows from that waits for its end. */
export function followAndSettleExam(deck: ZibObject): void {
  followExam(deck);
  inBackground(settleExam(deck));
}

export async function allCardsOfExam(deck: ZibObject | undefined): Promise<string[]> {
  const all = { onlyDueCards: false, includeDisabled: true, includeNeedToLearnCards: true };
  return deck ? deck.allCardIdsInDeck(all) : [];
}

/**
 * Whether this device has heard of what others have written until then, or until now: what it writes by itself would take that
 * back, being newer. The list of coming exams lies with the account's own notes.
 */
export function hasHeardOfOthers(owner: string, until?: number): boolean {
  const isUpToDate = (knowledgeBaseId: string) => {
    const status = syncStatusOf(knowledgeBaseId);
    if (!status) return true;
    const { lastSyncedTime, trouble } = status;
    return lastSyncedTime !== undefined && (until === undefined ? !trouble : lastSyncedTime >= until);
  };
  const [account] = accountKnowledgeBases();
  return Tracker.nonreactive(() => isUpToDate(owner) && (!account || isUpToDate(account._id)));
}

/** The exam may have been put off on another device. */
const hasHeardOfOthersSinceExam = (owner: string, examDate: number | Date): boolean =>
  hasHeardOfOthers(owner, atNextDayStartHour(addDays(new Date(examDate), 1), owner).getTime());

/** Answers whether the exam was over, and its plan gone with it. */
export async function removePassedExamDate(deck: ZibObject): Promise<boolean> {
  const examDate = deck.getExamDate();
  if (!examDate || !isExamDatePassed(deck) || !hasHeardOfOthersSinceExam(deck.owner, examDate)) return false;
  await removeExamDate(deck, { pauseUndoRedo: true });
  await recentlyPassedExamDateDecks.setNested(
    deck._id,
    { examDate: examDate.getTime(), timeRemovedAt: currentTimeMs() },
    NOT_FOR_UNDO,
  );
  return true;
}

export async function removeExamDateFromDecksIfItHasPassed(owner = currentKnowledgeBaseId()): Promise<void> {
  for (const deck of await getDecksWithPassedExamDate(owner)) await removePassedExamDate(deck);
  const coming = new Set((await getUpcomingExamDecks(owner)).map(({ _id }) => _id));
  // The list has moments. In another time zone, that of an exam can belong to the day before.
  const isOver = ({ examDate, zibId }: UpcomingExam) =>
    !coming.has(zibId) &&
    getDaysFromToday(examDate, undefined, owner) < 0 &&
    hasHeardOfOthersSinceExam(owner, examDate);
  if (!coreUserSettings.upcomingExams.getNonReactive().some(isOver)) return;
  await coreUserSettings.upcomingExams.set(
    (exams: UpcomingExam[]) => exams.filter((exam) => !isOver(exam)),
    NOT_FOR_UNDO,
  );
}

/** Drops exams of this knowledge base whose deck is gone. The list belongs to the account: others have theirs in it. */
export async function cleanupUpcomingExams(owner = currentKnowledgeBaseId()): Promise<void> {
  const zibs = getZibCollection(owner);
  await zibs.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  if (!hasHeardOfOthers(owner)) return;
  const exams: UpcomingExam[] = coreUserSettings.upcomingExams.getNonReactive();
  const own = exams.filter((exam) => exam.owner === owner).map(({ zibId }) => zibId);
  const present = new Set((await zibs.findManyAsync(own)).map(({ _id }) => _id));
  const isGone = ({ zibId }: UpcomingExam) => own.includes(zibId) && !present.has(zibId);
  if (!exams.some(isGone)) return;
  await coreUserSettings.upcomingExams.set(
    (latest: UpcomingExam[]) => latest.filter((exam) => !isGone(exam)),
    NOT_FOR_UNDO,
  );
}

/** Within a write, such as the one that changes a deck's status. */
export async function removeExamWithinWrite(deck: ZibObject): Promise<void> {
  await clearExam(deck);
  followAndSettleExam(deck);
}

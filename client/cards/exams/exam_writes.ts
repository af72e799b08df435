import { examDateText } from "#client/model/decks/exams.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type CardFields, NextTimeExplanationType } from "#client/records/card_fields.ts";
import { computeStaleTime, historySinceLastReset, masteryLevelOfCard } from "#client/records/card_rules.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Cards } from "../card/card_collection.ts";
import { withHistoryOf } from "../card/card_history.ts";
import type { Card } from "../card/card_object.ts";
import { contextOfCard, statusAfter } from "../card/card_status.ts";
import { getNotYetLearnedCardChanges, hasNewContentLearnt } from "../card/need_to_learn.ts";
import { allCardsOf } from "../card_set/ensure_cards.ts";
import { getUpcomingExamDecks } from "../decks/exam_decks.ts";
import { getDateBucket, getDaysFromToday } from "../learning_days.ts";
import { examConfigLock } from "../learning_plan/plan_building.ts";
import { adjustNextDateForExams } from "../scheduling/exam_adjustment.ts";
import type { NextSpacingDateArgs } from "../scheduling/schedule_request.ts";
import { dayNumberToQueueDueTime } from "./day_numbers.ts";
import { allCardsOfExam, type UpcomingExam } from "./exam_dates.ts";
import { computeExamSchedulerScheduleReturnInfo } from "./exam_plans.ts";
import type { ExamScheduleInfo, StoredNextDate } from "./schedule_info.ts";

/** What an exam writes, in the heavy worker. None of it can be undone: the exam is removed instead. */

const { Deck } = BuiltInPowerupCode;
const { ExamSchedulerDate, RetrievabilityPeriodStartDate } = PowerupSlotCodes.Deck;
const { IS_OR_WAS_NEED_TO_LEARN_CARD } = ZibFieldKeys;
const silently = { pauseUndoRedo: true };

export async function saveExam(deckId: string, owner: string, examDate: Date, given: ExamConfig): Promise<void> {
  // In another time zone, a midnight belongs to the day before.
  const noon = new Date(new Date(examDate).setHours(12, 0, 0, 0));
  const { suppressedPracticeDateStringsForPreview: _, ...planned } = { ...given, examDate: noon } as ExamConfig;
  const { treatNewStateCardsAsNeedToLearnForPreview: relearnsNewCards, ...config } = planned;
  const deck = (await getZibCollection(owner).findOneAsync(deckId))!;
  if (wantsCardsLater(deck, noon, config as ExamConfig)) await restoreDatesOfExam(deckId, owner);
  const schedule = await todaysSchedule(deckId, owner, planned as ExamConfig);
  // The deck comes after its cards: were this cut short, an exam would stand there whose cards come too late.
  await setActiveNextTimeForExamDates(owner, schedule.nextDateToStorePerCard);
  await withLock(examConfigLock(deck), () =>
    writeGuarantee("setExamDateForDeck", silently, async () => {
      await deck.setPowerupPropertyAsEnum(Deck, ExamSchedulerDate, examDateText(noon));
      const hue = config.eventColorHue ?? (await hueForExam(deck, noon));
      await deck.setExamConfig({ ...config, eventColorHue: hue } as ExamConfig);
      await storeReviewPeriod(deck, schedule);
      await deck.setDeckStatus(DeckStatus.UpcomingExam, true);
      await listUpcomingExam(deck, noon, config as ExamConfig, schedule);
    }),
  );
  // Without the exam nobody would ask these.
  if (relearnsNewCards) await learnNewCardsFirst(deck);
}

/** What the preview has only pretended: cards without an answer are learnt by the plan, and stay part of it afterwards. */
export async function learnNewCardsFirst(
  deck: ZibObject,
  isMeant: (card: Card) => boolean = () => true,
): Promise<void> {
  const ids = await deck.allCardIdsInDeck({ onlyDueCards: false });
  await changeCards(deck.owner, ids, async (card) => {
    if (!card.isNew() || card.isNotYetLearned() || !isMeant(card)) return;
    const zib = await card.getZibAsync();
    await zib?.update({ [IS_OR_WAS_NEED_TO_LEARN_CARD]: true }, { dontAddToUndoRedo: true });
    await card.update({ learntFirstForExam: deck._id, ...getNotYetLearnedCardChanges(card, true) });
  });
}

/** After an exam has come back. */
export async function learnCardsFirstAgain(deckId: string, owner: string): Promise<void> {
  const deck = await getZibCollection(owner).findOneAsync(deckId);
  if (deck && hasNewContentLearnt(deck)) await learnNewCardsFirst(deck, (card) => card.learntFirstForExam === deckId);
}

/**
 * Cards that were to be learnt first because of the exam wait for the daily practice again, like all that are new: nobody
 * would ask them otherwise. Another exam that still has its content learnt takes them over. `mayComeBack`: the exam may, and then
 * has to know them.
 */
export async function releaseCardsToLearn(
  deckId: string,
  owner: string,
  cardIds?: readonly string[],
  mayComeBack = false,
): Promise<void> {
  const deck = await getZibCollection(owner).findOneAsync(deckId);
  const ids = cardIds ?? (await deck?.notYetLearnedCardIdsInDeck()) ?? [];
  await changeCards(owner, ids, async (card) => {
    if (card.learntFirstForExam !== deckId || !card.notYetLearned) return;
    const { decks, zib } = await contextOfCard(card);
    const next = decks.find((other) => other._id !== deckId && hasNewContentLearnt(other));
    if (next) return card.update({ learntFirstForExam: next._id });
    const learntFirstForExam = mayComeBack ? deckId : null;
    await card.update({ learntFirstForExam, ...getNotYetLearnedCardChanges(card, false) });
    const others = zib ? await allCardsOf(zib) : [];
    // With the mark it would count as learnt for the next exam.
    if (others.every((other) => other.isNew() && !other.notYetLearned))
      await zib?.update({ [IS_OR_WAS_NEED_TO_LEARN_CARD]: undefined }, { dontAddToUndoRedo: true });
  });
}

/** It counts days from today. One that was begun late in the night would bring every card a day late. */
async function todaysSchedule(deckId: string, owner: string, config?: ExamConfig): Promise<ExamScheduleInfo> {
  const schedule = await computeExamSchedulerScheduleReturnInfo(deckId, owner, config);
  return schedule.dateBucket === getDateBucket(undefined, owner) ? schedule : todaysSchedule(deckId, owner, config);
}

/** Than the exam as it is stored, which has moved them forward. A plan alone never moves cards back. */
function wantsCardsLater(deck: ZibObject, examDate: Date, { enableRetrievabilityPeriod }: ExamConfig): boolean {
  const before = deck.getDeckExamData();
  if (!before) return false;
  const daysTo = (date: Date) => getDaysFromToday(date, undefined, deck.owner);
  const losesReview = !enableRetrievabilityPeriod && !!before.examConfig?.enableRetrievabilityPeriod;
  return losesReview || daysTo(before.examDate) < daysTo(examDate);
}

/** The present plan of an exam, after its cards have been scheduled anew. */
export async function saveScheduleOfExam(deck: ZibObject): Promise<void> {
  const schedule = await todaysSchedule(deck._id, deck.owner);
  await setActiveNextTimeForExamDates(deck.owner, schedule.nextDateToStorePerCard);
  await writeGuarantee("saveExamSchedulerUpdates", silently, async () => {
    await storeReviewPeriod(deck, schedule);
    await listUpcomingExam(deck, deck.getExamDate()!, deck.getExamConfigOrThrow(), schedule);
  });
}

async function storeReviewPeriod(deck: ZibObject, schedule: ExamScheduleInfo): Promise<void> {
  // Also without a last review: the deck counts as an exam only with a start of it.
  const start = schedule.retrievabilityPeriodStartDate.toISOString();
  await deck.setPowerupPropertyAsEnum(Deck, RetrievabilityPeriodStartDate, start);
  const placed = schedule.alreadyScheduledCardsForRetrievabilityPeriod;
  await deck.update({ cards_scheduled_for_retrievability_period: placed }, { dontAddToUndoRedo: true });
}

export async function listUpcomingExam(
  deck: ZibObject,
  examDate: Date,
  config: ExamConfig,
  { retrievabilityPeriodStartDate }: Pick<ExamScheduleInfo, "retrievabilityPeriodStartDate">,
): Promise<void> {
  const entry: UpcomingExam = {
    zibId: deck._id,
    owner: deck.owner,
    // The list goes wherever the account does. What lies on this computer alone is not named there.
    title: isLocalKnowledgeBase(deck.owner) ? "" : config.examName || deck.getKeyAsString(),
    examDate: examDate.getTime(),
    revisionPeriodStart: config.enableRetrievabilityPeriod ? retrievabilityPeriodStartDate.getTime() : null,
    lastPracticed: null,
  };
  await coreUserSettings.upcomingExams.set(
    (exams: UpcomingExam[]) => [...exams.filter(({ zibId }) => zibId !== deck._id), entry],
    NOT_FOR_UNDO,
  );
}

/** Brings cards forward. One that is switched off, or has come due sooner meanwhile, stays as it is. */
export async function setActiveNextTimeForExamDates(
  owner: string,
  dates: Readonly<Record<string, StoredNextDate>>,
): Promise<void> {
  const now = currentTimeMs();
  await changeCards(owner, Object.keys(dates), (card) =>
    withHistoryOf(card, async (present) => {
      const { dayNumber, explanation } = dates[present._id]!;
      const due = dayNumberToQueueDueTime(dayNumber, now, getNextDayStartsAtHour(owner));
      if ((present.activeNextTime ?? 0) <= due) return;
      // Its way back: not to the day that an exam gave it before, nor to one from before its last answer.
      const dateBeforeExamScheduler = present.nextTimeExplanation?.dateBeforeExamScheduler ?? present.nextTime;
      await present.update(withNextTime(present, due, explanation && { ...explanation, dateBeforeExamScheduler }));
    }),
  );
}

/**
 * Cards that the exam had moved come back when they would have without it, unless another exam wants them sooner. `cardIds`:
 * what belonged to a deck that is gone.
 */
export async function restoreDatesOfExam(deckId: string, owner: string, cardIds?: readonly string[]): Promise<void> {
  const ids = cardIds ?? (await allCardsOfExam(await getZibCollection(owner).findOneAsync(deckId)));
  await changeCards(owner, ids, (card) => {
    if (card.nextTimeExplanation?.examId !== deckId) return undefined;
    return withHistoryOf(card, async (present) => {
      const { dateBeforeExamScheduler: nextDate, examId } = present.nextTimeExplanation ?? {};
      if (examId !== deckId) return;
      const context = await contextOfCard(present);
      const args = context.scheduling && withoutExam(context.scheduling.nextSpacingDateArgs, deckId);
      const unmoved = nextDate && { nextDate, explanation: { type: NextTimeExplanationType.NormalRepetition } };
      const next = unmoved ? adjustNextDateForExams(unmoved, historySinceLastReset(present.history), args) : undefined;
      const { changes } = await statusAfter(present, present.history, context, { next });
      // A window may have handed over an answer meanwhile.
      const { h: _, ...times } = changes;
      if (present.history.length === changes.h?.length) await present.update(times, { dontAddToUndoRedo: true });
    });
  });
}

const withoutExam = (args: NextSpacingDateArgs, examId: string): NextSpacingDateArgs => ({
  ...args,
  examsThisCardIsIn: args.examsThisCardIsIn.filter((exam) => exam?._id !== examId),
});

const AT_ONCE = 200;

/** In several writes: nothing that the user writes reaches the disk before an open one has ended. */
async function changeCards(
  owner: string,
  ids: readonly string[],
  change: (card: Card) => Promise<unknown> | undefined,
): Promise<void> {
  for (let start = 0; start < ids.length; start += AT_ONCE) {
    const cards = await Cards(owner).findManyAsync(ids.slice(start, start + AT_ONCE));
    await writeGuarantee("setActiveNextTimeForExamDates", silently, async () => {
      for (const card of cards) await change(card);
    });
  }
}

function withNextTime(card: Card, nextTime: number, explanation: StoredNextDate["explanation"]): Partial<CardFields> {
  return {
    nextTime,
    activeNextTime: nextTime,
    ...(card.offlineActiveNextTime && { offlineActiveNextTime: nextTime }),
    nextTimeExplanation: explanation ?? null,
    staleTime: computeStaleTime(nextTime, card.lastRepetitionTime),
    mastery: masteryLevelOfCard(card.history, nextTime, card.lastRepetitionTime, card.notYetLearned),
  };
}

const NEARBY_MS = 50 * ONE_DAY_MS;

async function hueForExam(deck: ZibObject, examDate: Date): Promise<number> {
  const others = (await getUpcomingExamDecks(deck.owner)).filter(
    (other) => other._id !== deck._id && other.getExamDate()!.getTime() < examDate.getTime() + NEARBY_MS,
  );
  return hueApartFrom(others.flatMap((other) => other.getExamConfig()?.eventColorHue ?? []));
}

const FIRST_HUE = 220;

/** The middle of the widest gap between the hues that there are. */
function hueApartFrom(hues: readonly number[]): number {
  const sorted = hues.toSorted((one, other) => one - other);
  const gaps = sorted.map((from, index) => ({ from, width: (sorted[index + 1] ?? sorted[0]! + 360) - from }));
  const widest = gaps.reduce((most, gap) => (gap.width > most.width ? gap : most), { from: FIRST_HUE, width: 0 });
  return Math.round(widest.from + widest.width / 2) % 360;
}

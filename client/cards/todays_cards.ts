import { getTinyGraph, getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { DayLimits } from "#client/storage/tinygraph/queries/queue.ts";
import { Env } from "#libs/shared/env.ts";
import { Cards } from "./card/card_collection.ts";
import { cardTypesInZibForActiveNextTime } from "./card_set/card_types.ts";
import { ensureCardsExistForZib } from "./card_set/ensure_cards.ts";
import { loadQueueCards, type QueueCardData } from "./card_set/queue_card_data.ts";
import { getUpcomingExamDecks } from "./decks/exam_decks.ts";
import { getFirstAnswerDaysLeft } from "./exams/review_period.ts";
import { cardsForToday } from "./exams/urgency.ts";
import {
  getExamGoalsByExamIdForToday,
  getPracticedByScopeForToday,
  isExamGoalSatisfiedToday,
} from "./goals/daily_goal.ts";
import { getDayLimits, getExamIdsLeftForToday, hasDeclinedExtraCards } from "./goals/practice_limits.ts";
import { getDaysFromToday } from "./learning_days.ts";

export interface TodaysCardsOptions {
  /** Cards that the queue has already. */
  idsToIgnore?: readonly string[];
  /** Any of the due cards, not those that have waited longest. */
  shuffleOrder?: boolean;
  /** More than the day's limits, for the whole day: the user has asked for them. */
  wantedToday?: Partial<DayLimits>;
  skippedPriorities?: readonly DeckActiveStatus[];
  skippedExamIds?: readonly string[];
}

export interface TodaysCards {
  cards: QueueCardData[];
  /** Due cards that are not among these. */
  extraExternalCardsToFetch: number;
  /** Another load may bring cards that are not counted. */
  mayHaveMore: boolean;
  /** The status of the decks whose turn it is. Nothing without cards. */
  cardPhase?: DeckActiveStatus;
  /** What is due and beyond the day's limits. */
  extraCards: DayLimits;
}

const { InAnyActive, InAnyExam } = DeckActiveStatus;
const BATCH_SIZE = Env.mobile.isPhoneOrTablet ? 100 : 250;

/** The cards to practise next: those of one exam, else those of the decks that are being studied, else any. */
export async function todaysCards(
  owner = currentKnowledgeBaseId(),
  options: TodaysCardsOptions = {},
): Promise<TodaysCards> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  await Cards(owner).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  options = { ...options, skippedExamIds: skippedExamsOf(owner, options) };
  const ofExam = options.skippedPriorities?.includes(InAnyExam) ? [] : await getExamCards(owner, options);
  const { cards, isAll } = ofExam.length > 0 ? { cards: ofExam, isAll: false } : await getOtherCards(owner, options);
  const graph = await getTinyGraphAsync(owner);
  const { count, withheld } = graph.cardsOfDayCount(currentTimeMs(), limitsFor(owner, options));
  const numDue = count - (await countCardsOfExams(owner, options.skippedExamIds!));
  // An exam also asks for what comes due later in the day, which is not among these.
  const numCounted = cards.filter(({ card }) => card.nextTime <= currentTimeMs()).length;
  return {
    cards,
    extraExternalCardsToFetch: isAll ? 0 : Math.max(0, numDue - numCounted),
    // The count knows nothing of what is ignored or skipped.
    mayHaveMore: !isAll && ofExam.length === 0,
    cardPhase: ofExam.length > 0 ? InAnyExam : cards[0] && statusOf(cards[0]),
    extraCards: askedAbout(owner, withheld),
  };
}

/** How many cards could be practised now, as far as the day has room for them. */
export async function countTodaysCards(owner = currentKnowledgeBaseId()): Promise<number> {
  const graph = await getTinyGraphAsync(owner);
  const { count } = graph.cardsOfDayCount(currentTimeMs(), limitsFor(owner, {}));
  return Math.max(0, count - (await countCardsOfExams(owner, skippedExamsOf(owner, {}))));
}

/** The same with those about which the user will be asked. From what is in memory. Reactive, but for the cards. */
export function countTodaysCardsWithExtra(knowledgeBaseId: string): number {
  const limits = getDayLimits(knowledgeBaseId);
  const upTo = (sort: keyof DayLimits) => (hasDeclinedExtraCards(sort) ? limits[sort] : Number.POSITIVE_INFINITY);
  const wanted = { fresh: upTo("fresh"), stale: upTo("stale") };
  const graph = getTinyGraph(knowledgeBaseId);
  const ofExamsLeft = getExamIdsLeftForToday(knowledgeBaseId).map((examId) => {
    const numberId = getZibCollection(knowledgeBaseId).findOneAsyncReactive(examId)?.[X_NUMBER_ID];
    return numberId ? graph.getCardsInDeckCount(numberId, true, false, currentTimeMs()) : 0;
  });
  const { count } = graph.cardsOfDayCount(currentTimeMs(), wanted);
  return Math.max(0, count - ofExamsLeft.reduce((sum, each) => sum + each, 0));
}

const skippedExamsOf = (owner: string, { skippedExamIds = [] }: TodaysCardsOptions): readonly string[] => [
  ...new Set([...skippedExamIds, ...Tracker.nonreactive(() => getExamIdsLeftForToday(owner))]),
];

async function countCardsOfExams(owner: string, examIds: readonly string[]): Promise<number> {
  if (examIds.length === 0) return 0;
  const exams = await getZibCollection(owner).findManyAsync([...examIds]);
  const until = { queueCutoffDate: currentTimeMs() };
  const counts = await Promise.all(exams.map((exam) => exam.allCramItemsCount(until)));
  return counts.reduce((sum, count) => sum + count, 0);
}

const FEWEST_EXTRA_CARDS = 10;

/** As many as a day has room for at a time, of those sorts of which the user may want more. */
function askedAbout(owner: string, { fresh, stale }: DayLimits): DayLimits {
  const { newCardsPerDay, staleCardsPerDay } = coreUserSettings;
  const portion = (sort: keyof DayLimits, count: number, perDay: number) =>
    hasDeclinedExtraCards(sort) ? 0 : Math.min(count, Math.max(perDay, FEWEST_EXTRA_CARDS));
  return Tracker.nonreactive(() => ({
    fresh: portion("fresh", fresh, newCardsPerDay.get({ owner })),
    stale: portion("stale", stale, staleCardsPerDay.get()),
  }));
}

const limitsFor = (owner: string, { wantedToday }: TodaysCardsOptions): DayLimits =>
  Tracker.nonreactive(() => getDayLimits(owner, wantedToday));

/** The notes of today's cards that cannot be shown without the network. */
export async function getZibsForTodaysCardsThatNeedInternet(
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const { newCards, staleCards } = modes();
  const limit = Env.mobile.isPhoneOrTablet ? 50 : 250;
  const zibIds = await graph.todaysCardsThatNeedInternetZibIds(limit, newCards, staleCards);
  return getZibCollection(knowledgeBaseId).findManyAsync(zibIds);
}

/** The cards of a deck that were made to be learnt first and are not yet. */
export async function getNotYetLearnedQueueCards(deck: ZibObject): Promise<QueueCardData[]> {
  return loadQueueCards(await deck.notYetLearnedCardIdsInDeck(), deck.owner);
}

/** Those of the earliest exam that has cards for today and has not had enough of them. */
async function getExamCards(owner: string, options: TodaysCardsOptions): Promise<QueueCardData[]> {
  const ignored = new Set(options.idsToIgnore);
  for (const examDeck of await getUpcomingExamDecks(owner)) {
    if (options.skippedExamIds?.includes(examDeck._id) || isExamDoneForToday(examDeck)) continue;
    const cards = (await examDeck.allCramItems()).filter(({ cardId }) => !ignored.has(cardId));
    if (cards.length > 0) return cardsForExamToday(examDeck, cards).map((card) => ({ ...card, examDeck }));
  }
  return [];
}

/** As many as the exam's part of today's goal has left. The queue mixes them, so the others must not be among them. */
function cardsForExamToday(examDeck: ZibObject, cards: readonly QueueCardData[]): readonly QueueCardData[] {
  const { _id, owner } = examDeck;
  const goal = Tracker.nonreactive(() => getExamGoalForToday(examDeck));
  if (goal === undefined) return cards;
  const practised = Tracker.nonreactive(() => getPracticedByScopeForToday(owner)[_id] ?? 0);
  const daysToBegin = getFirstAnswerDaysLeft(examDeck);
  const count = Math.ceil(goal) - practised;
  return cardsForToday(cards, ({ card }) => card, { count, daysToBegin });
}

/**
 * The exam's part of today's goal. Nothing while there is none, and on the day of the exam: the plan asks for no more cards then, but
 * whoever looks at some wants those that are due for it. Reactive.
 */
export function getExamGoalForToday(exam: ZibObject): number | undefined {
  const goal = getExamGoalsByExamIdForToday(exam.owner)[exam._id];
  const examDate = exam.getExamDate();
  return goal === 0 && examDate && getDaysFromToday(examDate) <= 0 ? undefined : goal;
}

/** Its part of today's goal is reached, or counts as reached. */
export function isExamDoneForToday(exam: ZibObject): boolean {
  const { _id, owner } = exam;
  return Tracker.nonreactive(() => {
    const goal = getExamGoalForToday(exam);
    const practised = getPracticedByScopeForToday(owner)[_id] ?? 0;
    return isExamGoalSatisfiedToday(_id, owner) || (goal !== undefined && practised >= Math.ceil(goal));
  });
}

/** Exams that have had their part of the day come again only when nothing else is left: their plans count on it. */
async function getOtherCards(owner: string, options: TodaysCardsOptions): ReturnType<typeof getCardsOfDay> {
  const done = (await getUpcomingExamDecks(owner)).filter(isExamDoneForToday).map(({ _id }) => _id);
  if (done.length > 0) {
    const skippedExamIds = [...new Set([...(options.skippedExamIds ?? []), ...done])];
    const { cards, isAll } = await getCardsOfDay(owner, { ...options, skippedExamIds });
    const areExamsSkipped = !!options.skippedPriorities?.includes(InAnyExam);
    if (cards.length > 0) return { cards, isAll: isAll && areExamsSkipped };
  }
  return getCardsOfDay(owner, options);
}

async function getCardsOfDay(
  owner: string,
  options: TodaysCardsOptions,
): Promise<{ cards: QueueCardData[]; isAll: boolean }> {
  const { idsToIgnore = [], shuffleOrder = false, skippedExamIds = [], skippedPriorities } = options;
  const graph = await getTinyGraphAsync(owner);
  const skippedExams = await getZibCollection(owner).findManyAsync([...skippedExamIds]);
  const ignored = [idsToIgnore, ...(await Promise.all(skippedExams.map((deck) => deck.allCardIdsInDeck())))].flat();
  const { newCards, staleCards } = modes();
  const limits = limitsFor(owner, options);
  const cardIds = await graph.todaysCards(
    ...([BATCH_SIZE, newCards, staleCards, shuffleOrder, ignored, skippedPriorities, limits] as const),
  );
  const valid = await withoutOutdatedCards(await loadQueueCards(cardIds, owner));
  const phase = valid[0] && statusOf(valid[0]);
  // A queue mixes what it is given, and what goes first must stay first.
  const cards = phase === InAnyExam || phase === InAnyActive ? valid.filter((card) => statusOf(card) === phase) : valid;
  return { cards, isAll: cardIds.length < BATCH_SIZE && cards.length === valid.length };
}

/** A note that was changed a moment ago may have cards that it no longer makes. They are put right on the way. */
async function withoutOutdatedCards(cards: readonly QueueCardData[]): Promise<QueueCardData[]> {
  const outdated = new Set(cards.filter(({ q, cardType }) => !cardTypesInZibForActiveNextTime(q).includes(cardType)));
  await Promise.all([...outdated].map(({ q }) => ensureCardsExistForZib(q)));
  return cards.filter((card) => !outdated.has(card));
}

const statusOf = ({ q }: QueueCardData): DeckActiveStatus => q.getDeckActiveStatusRecursiveSlow();

/** Where new cards, and cards that waited too long, come among the others. */
const modes = () => ({
  newCards: coreUserSettings.newCardsMode.getNonReactive(),
  staleCards: coreUserSettings.staleCardsMode.getNonReactive(),
});

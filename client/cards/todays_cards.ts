import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { DayLimits, RulesOfToday } from "#client/storage/tinygraph/queries/queue.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Env } from "#libs/shared/env.ts";
import { Cards } from "./card/card_collection.ts";
import { cardTypesInZibForActiveNextTime } from "./card_set/card_types.ts";
import { ensureCardsExistForZib } from "./card_set/ensure_cards.ts";
import { cardsWithoutNote, loadQueueCards, type QueueCardData } from "./card_set/queue_card_data.ts";
import { getUpcomingExamDecks } from "./decks/exam_decks.ts";
import { getFirstAnswerDaysLeft } from "./exams/review_period.ts";
import { cardsForToday } from "./exams/urgency.ts";
import {
  getExamGoalsByExamIdForToday,
  getExamIdsLeftForToday,
  getPracticedByScopeForToday,
  getTodaysDailyGoalInfo,
  isExamGoalSatisfiedToday,
} from "./goals/daily_goal.ts";
import type { PracticeScopeKey } from "./goals/daily_goal_record.ts";
import { getDayLimits, isAskedAbout } from "./goals/practice_limits.ts";
import { getDaysFromToday } from "./learning_days.ts";
import { computeAndSaveTodaysTargetNumberOfItems } from "./todays_goal/todays_goal.ts";

export interface TodaysCardsOptions {
  /** Cards that the queue has already. */
  idsToIgnore?: readonly string[];
  /** Any of the due cards, not those that have waited longest. */
  shuffleOrder?: boolean;
  skippedPriorities?: readonly DeckActiveStatus[];
  skippedExamIds?: readonly string[];
}

export interface TodaysCards {
  cards: QueueCardData[];
  /** Cards of today that are not among these. */
  extraExternalCardsToFetch: number;
  /** Another load may bring cards that are not counted. */
  mayHaveMore: boolean;
  /** The status of the decks whose turn it is. Nothing without cards. */
  cardPhase?: DeckActiveStatus;
  /** What is due and beyond the day's limits, as far as the user is asked about it. */
  extraCards: DayLimits;
  /** All of that. */
  heldBack: DayLimits;
}

export interface TodaysCounts {
  total: number;
  /** By "active", "other" and exam deck. */
  byScope: Record<PracticeScopeKey, number>;
  /** Beyond the day's limits. */
  heldBack: DayLimits;
}

const { InAnyActive, InAnyExam } = DeckActiveStatus;
const BATCH_SIZE = Env.mobile.isPhoneOrTablet ? 100 : 250;

/** The cards to practise next: those of one exam, else those of the decks that are being studied, else any. */
export async function todaysCards(
  owner = currentKnowledgeBaseId(),
  options: TodaysCardsOptions = {},
): Promise<TodaysCards> {
  const { idsToIgnore = [], skippedExamIds, skippedPriorities } = options;
  await Cards(owner).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  await waitForExamParts(owner);
  const day = await openDay(owner, skippedExamIds);
  const ofExam = skippedPriorities?.includes(InAnyExam) ? [] : await getExamCards(day, idsToIgnore);
  const { cards, isAll } = ofExam.length > 0 ? { cards: ofExam, isAll: false } : await getOtherCards(day, options);
  const without = [...idsToIgnore, ...cards.map(({ cardId }) => cardId)];
  const { heldBack, total } = await countOfDay(day, { without });
  return {
    cards,
    extraExternalCardsToFetch: isAll ? 0 : total,
    // Those that are skipped now may have their turn later.
    mayHaveMore: !isAll && ofExam.length === 0,
    cardPhase: ofExam.length > 0 ? InAnyExam : cards[0] && statusOf(cards[0]),
    extraCards: askedAbout(owner, heldBack),
    heldBack,
  };
}

const LONGEST_WAIT_FOR_GOAL_MS = 30_000;

/** Without today's goal an exam has no part of the day, and all of its cards would be asked. */
async function waitForExamParts(owner: string): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  if (Tracker.nonreactive(() => getTodaysDailyGoalInfo(owner)) || !(await getUpcomingExamDecks(owner)).length) return;
  await orAfter(
    LONGEST_WAIT_FOR_GOAL_MS,
    computeAndSaveTodaysTargetNumberOfItems(owner, { reason: "missing_daily_goal" }),
  );
}

interface CountOptions {
  /** Also what the user wants no more of today. */
  withExamsLeft?: boolean;
  /** Now, when not given. */
  until?: number | Date;
  /** Cards that are left out, and take their room among the new and stale ones all the same. */
  without?: readonly string[];
}

/** How many cards are today's: whoever shows a number of them asks here. */
export const countCardsOfToday = async (owner: string, options?: CountOptions): Promise<TodaysCounts> =>
  countOfDay(await openDay(owner, [], options?.withExamsLeft), options);

export const countTodaysCards = async (owner = currentKnowledgeBaseId()): Promise<number> =>
  (await countCardsOfToday(owner)).total;

/** What the day asks for, and what of it is done. */
interface Day {
  owner: string;
  graph: TinyGraph;
  /** The earliest first, as its rules have them. */
  exams: readonly ZibObject[];
  rules: RulesOfToday;
}

async function openDay(owner: string, skippedExamIds: readonly string[] = [], withExamsLeft = false): Promise<Day> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  const graph = await getTinyGraphAsync(owner);
  const exams = await getUpcomingExamDecks(owner);
  const rules = Tracker.nonreactive((): RulesOfToday => {
    const left = new Set([...(withExamsLeft ? [] : getExamIdsLeftForToday(owner)), ...skippedExamIds]);
    const partOf = (exam: ZibObject) => (left.has(exam._id) ? "left" : isExamDoneForToday(exam) ? "done" : "open");
    return {
      exams: exams.map((exam) => ({ zib: exam[X_NUMBER_ID]!, part: partOf(exam) })),
      limits: getDayLimits(owner),
      hidesPrivate: !FastSession.shouldDisplayPrivateZib.get(),
    };
  });
  return { owner, graph, exams, rules };
}

async function countOfDay(
  { exams, graph, owner, rules }: Day,
  { until, without = [] }: CountOptions = {},
): Promise<TodaysCounts> {
  const counts = await graph.cardsOfToday(rules, until, [...without, ...(await cardsWithoutNote(owner))]);
  const ofExams = exams.map((exam, place) => [exam._id, counts.exams[place]!] as const);
  const byScope = { ...Object.fromEntries(ofExams), active: counts.studied, other: counts.others };
  const total = Object.values(byScope).reduce((sum, count) => sum + count, 0);
  return { total, byScope, heldBack: counts.heldBack };
}

const FEWEST_EXTRA_CARDS = 10;

/** As many as a day has room for at a time, of those sorts of which the user may want more. */
function askedAbout(owner: string, heldBack: DayLimits): DayLimits {
  const { newCardsPerDay, staleCardsPerDay } = coreUserSettings;
  const portion = (sort: keyof DayLimits, perDay: number) =>
    isAskedAbout(sort, owner) ? Math.min(heldBack[sort], Math.max(perDay, FEWEST_EXTRA_CARDS)) : 0;
  return Tracker.nonreactive(() => ({
    fresh: portion("fresh", newCardsPerDay.get({ owner })),
    stale: portion("stale", staleCardsPerDay.get()),
  }));
}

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
async function getExamCards({ exams, graph, owner, rules }: Day, idsToIgnore: readonly string[]) {
  const ignored = new Set(idsToIgnore);
  for (const [place, examDeck] of exams.entries()) {
    if (rules.exams[place]!.part !== "open") continue;
    const ids = (await graph.todaysCardsOfExam(rules, place)).filter((id) => !ignored.has(id));
    const cards = await withoutOutdatedCards(await loadQueueCards(ids, owner));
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
  return goal === 0 && examDate && getDaysFromToday(examDate, undefined, exam.owner) <= 0 ? undefined : goal;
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
async function getOtherCards(day: Day, options: TodaysCardsOptions): ReturnType<typeof getCardsOfDay> {
  const { exams } = day.rules;
  if (exams.some(({ part }) => part === "done")) {
    const withoutDone = exams.map((exam) => (exam.part === "done" ? { ...exam, part: "left" as const } : exam));
    const { cards, isAll } = await getCardsOfDay({ ...day, rules: { ...day.rules, exams: withoutDone } }, options);
    const areExamsSkipped = !!options.skippedPriorities?.includes(InAnyExam);
    if (cards.length > 0) return { cards, isAll: isAll && areExamsSkipped };
  }
  return getCardsOfDay(day, options);
}

async function getCardsOfDay(
  { graph, owner, rules }: Day,
  { idsToIgnore, shuffleOrder = false, skippedPriorities }: TodaysCardsOptions,
): Promise<{ cards: QueueCardData[]; isAll: boolean }> {
  // The limits keep out those that are switched off. One that was forgotten today comes back all the same.
  const mixed = (mode: string) => (mode === "excluded" ? "mix" : mode);
  const { newCards, staleCards } = modes();
  const cardIds = await graph.todaysCards(
    ...([BATCH_SIZE, mixed(newCards), mixed(staleCards), shuffleOrder, idsToIgnore, skippedPriorities, rules] as const),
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

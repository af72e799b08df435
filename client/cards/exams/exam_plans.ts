/*
 * Works out an exam's schedule, or only whether its plan fits, by preparing the cards of a deck
 * and running a simulation over them. Requests queue at one named lock; each then finds its deck
 * and looks for a kept result, and prepares and simulates only when there is none. Results and
 * prepared cards are shared between requests through module state, under keys that change with the
 * data. A caller can be given up by name, and its plan then throws at the next check.
 */
import { dequal } from "dequal";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { Cards } from "../card/card_collection.ts";
import { atNextDayStartHour, getDateBucket, getStartOfDay } from "../learning_days.ts";
import { getLearningPlan } from "../learning_plan/plan_record.ts";
import { getLearningProjectCards } from "../learning_plan/project_cards.ts";
import { schedulerOf } from "../schedulers/scheduling_context.ts";
import { type ExamRunOptions, type ExamToSimulate, simulateExam } from "./exam_simulation.ts";
import { introductionPlan, type LearningCounts } from "./introduction_plan.ts";
import { type PreparedCard, prepareCard } from "./prepared_card.ts";
import { getReviewStartDay } from "./review_period.ts";
import type { CountsPerDay, ExamPlanOptions, ExamScheduleInfo } from "./schedule_info.ts";
import { scheduleOfRun } from "./schedule_of_run.ts";

/** Plans for exams, one at a time, in the heavy worker. The same thread writes to disk, so they go in slices. */

/** Thrown to whoever still waits for a plan that was given up. */
class ExamPlanGivenUpError extends Error {
  override name = "ExamPlanGivenUpError";
}

export async function computeExamSchedulerScheduleReturnInfo(
  deckId: string,
  owner: string,
  config?: ExamConfig,
  options: ExamPlanOptions = {},
): Promise<ExamScheduleInfo> {
  return withPlanningLock(options, async () => {
    const deck = await findDeck(deckId, owner);
    // Without a given config the deck's saved one is used, and a deck that has none makes the
    // request fail.
    const chosen = config ?? deck.getExamConfigOrThrow();
    return keepResult("schedule", deck, chosen, options, async () => {
      const exam = await prepareExam(deck, chosen, options);
      const run = await simulateExam(exam, runOptions(options));
      return scheduleOfRun(exam, run, pastPractice(exam.cards, chosen, owner));
    });
  });
}

export async function doesExamPlanFit(
  deckId: string,
  owner: string,
  config: ExamConfig,
  options: ExamPlanOptions = {},
): Promise<boolean> {
  return withPlanningLock(options, async () => {
    const deck = await findDeck(deckId, owner);
    return keepResult("fits", deck, config, options, async () => {
      const exam = await prepareExam(deck, config, options);
      // Exempt cards are left out only after the exam is prepared, so `newCardsByDay` and
      // `practicedToday` are still worked out with them.
      const exempt = new Set(options.exemptCardIds);
      const cards = exam.cards.filter(({ card }) => !exempt.has(card._id));
      const run = await simulateExam({ ...exam, cards }, { ...runOptions(options), onlyValidate: true });
      // Then whatever comes due is done within the days that the rule for a day's goal looks ahead.
      return run.daysOutOfRange.length === 0;
    });
  });
}

/**
 * Names are never taken out again: whoever asks anew after giving up needs another name, or the
 * request fails at once.
 */
const givenUp = new Set<string>();

/**
 * Doesn't take the planning lock, since it has to get through while a plan is holding it.
 */
export function giveUpExamPlans(askedBy: string): void {
  givenUp.add(askedBy);
}

function checkIfWanted({ askedBy }: ExamPlanOptions): void {
  if (askedBy !== undefined && givenUp.has(askedBy)) throw new ExamPlanGivenUpError("Nobody waits for this plan");
}

const runOptions = (options: ExamPlanOptions): ExamRunOptions => ({ checkIfWanted: () => checkIfWanted(options) });

function withPlanningLock<T>(options: ExamPlanOptions, plan: () => Promise<T>): Promise<T> {
  return withLock("examPlans", () => {
    // Checked once the lock is held, because the caller may have given up while waiting in the
    // queue.
    checkIfWanted(options);
    return plan();
  });
}

async function findDeck(deckId: string, owner: string): Promise<ZibObject> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  const deck = await getZibCollection(owner).findOneAsync(deckId);
  if (!deck) throw new Error(`Could not get exam Zib for id ${deckId}`);
  return deck;
}

// What was worked out is worth keeping while somebody sets up an exam: each slide asks for much of the same again.

const keptResults = new Map<string, unknown>();
/**
 * Holds one set of cards at a time: preparing those of another deck or other sources replaces it.
 */
let keptInputs: { key: unknown; cards: PreparedCard[] } | undefined;
let forgetAt = 0;

async function keepResult<T>(
  kind: string,
  deck: ZibObject,
  config: ExamConfig,
  { askedBy: _, ...options }: ExamPlanOptions,
  compute: () => Promise<T>,
): Promise<T> {
  // The hour runs from the last clearing, not from the last use, so even results in steady use are
  // worked out again after it.
  if (currentTimeMs() > forgetAt) {
    keptResults.clear();
    keptInputs = undefined;
    forgetAt = currentTimeMs() + ONE_HOUR_MS;
  }
  // `askedBy` is no part of the key, so one caller can use what another has asked for. `kind`
  // keeps the boolean of "fits" apart from a schedule for the same deck and config.
  const key = JSON.stringify([kind, await stampOf(deck, options), config, options]);
  // Asks with `has`, because a kept `false` from "fits" is an answer too. A plan that throws is
  // not kept.
  if (keptResults.has(key)) return keptResults.get(key) as T;
  const result = await compute();
  keptResults.set(key, result);
  return result;
}

/** Differs once a card, the scheduler or the day does. */
async function stampOf(deck: ZibObject, { sourceIds = [] }: ExamPlanOptions): Promise<unknown[]> {
  const decks = await decksOf(deck, sourceIds);
  const graph = await deck.getTinyGraphAsync();
  const stamps = decks.map((each) => [each._id, graph.deckCardsStamp(each[X_NUMBER_ID] ?? 0)]);
  const { retrievabilityPeriodStartDate } = deck.getDeckExamData() ?? {};
  // The day is in here because a plan starts from today; the scheduler is that of the first deck,
  // the same one `prepareExam` takes for all cards.
  return [
    getDateBucket(undefined, deck.owner),
    deck.owner,
    deck._id,
    retrievabilityPeriodStartDate,
    stamps,
    await schedulerOf(decks[0]!),
  ];
}

/**
 * Sources that are not found drop out, and with none left the deck stands for itself. The answer
 * is therefore never empty, which `decks[0]!` relies on.
 */
async function decksOf(deck: ZibObject, sourceIds: readonly string[] = []): Promise<ZibObject[]> {
  const sources = await getZibCollection(deck.owner).findManyAsync([...sourceIds]);
  return sources.length > 0 ? sources : [deck];
}

async function prepareExam(deck: ZibObject, config: ExamConfig, options: ExamPlanOptions): Promise<ExamToSimulate> {
  const scheduler = await schedulerOf((await decksOf(deck, options.sourceIds))[0]!);
  const all = await prepareCards(deck, scheduler, options);
  const now = currentTimeMs();
  const plan = getLearningPlan(config);
  const counts = plan ? await countLearningCards(deck, options) : {};
  // They are marked as such only when the exam is saved.
  const relearned = config.treatNewStateCardsAsNeedToLearnForPreview
    ? all.filter(({ card, isNew }) => isNew && !card.notYetLearned).length
    : 0;
  // Only new cards not yet marked are added, so none counts twice: with 10 learning cards and 3
  // such new ones, the plan is made for 13.
  if (counts.learningCardCount !== undefined) counts.learningCardCount += relearned;
  const newCardsByDay = plan && introductionPlan(config, getStartOfDay(now, deck.owner), counts);
  const isToLearn = ({ card, isNew }: PreparedCard) =>
    !!card.notYetLearned || (isNew && !!config.treatNewStateCardsAsNeedToLearnForPreview);
  // Without a plan, cards that are still to be learnt are no part of the exam's practice.
  const cards = newCardsByDay ? all : all.filter((card) => !isToLearn(card));
  const planned = [...(newCardsByDay?.values() ?? [])].reduce((sum, count) => sum + count, 0);
  // The plan may introduce more cards than exist. With 30 planned and 22 there to learn, 8 blank
  // ones without history join the simulation, so that its days carry the full load.
  const missing = Math.max(0, planned - cards.filter(isToLearn).length);
  const expected = Array.from({ length: missing }, (_, index) => {
    return prepareCard({ _id: `expected ${index}`, history: [], nextTime: now, notYetLearned: true }, scheduler);
  });
  // Counts cards, not answers: it looks at the last entry of each run, so a card answered three
  // times today adds one.
  const startOfToday = atNextDayStartHour(getStartOfDay(now, deck.owner), deck.owner).getTime();
  return {
    examId: deck._id,
    config,
    scheduler,
    cards: [...cards, ...expected],
    now,
    dayStartsAt: getNextDayStartsAtHour(deck.owner),
    reviewStartDay: getReviewStartDay(deck, config.examDate, now),
    newCardsByDay,
    practicedToday: cards.filter(({ run }) => (run.at(-1)?.date ?? 0) >= startOfToday).length,
  };
}

async function prepareCards(
  deck: ZibObject,
  scheduler: SchedulerConfig,
  options: ExamPlanOptions,
): Promise<PreparedCard[]> {
  // The stamp is taken before the cards are read, so a change during the reading makes the next
  // stamp differ. It leaves out the config and the other options: trying another setting for the
  // same sources uses the same prepared cards.
  const key = await stampOf(deck, options);
  if (keptInputs && dequal(keptInputs.key, key)) return keptInputs.cards;
  const cardIds = new Set<string>();
  for (const source of await decksOf(deck, options.sourceIds)) {
    const ids = await source.allCardIdsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true });
    for (const id of ids) cardIds.add(id);
  }
  const slices = new TimeSlices();
  const cards: PreparedCard[] = [];
  const ids = [...cardIds];
  // 1200 cards are read as 500, 500 and 200. The pauses let other work on the thread go on, and a
  // given-up plan stops after the current batch. `keptInputs` is set only after the loop, so a
  // half-read set is never kept.
  while (ids.length > 0) {
    for (const card of await Cards(deck.owner).findManyAsync(ids.splice(0, 500))) {
      cards.push(prepareCard(card, scheduler));
      await slices.pause();
    }
    checkIfWanted(options);
  }
  keptInputs = { key, cards };
  return cards;
}

async function countLearningCards(deck: ZibObject, options: ExamPlanOptions): Promise<LearningCounts> {
  const { learningScheduleCardCount } = options;
  // A given count replaces the counting, and then nothing is said about cards that are already
  // learned.
  if (learningScheduleCardCount !== undefined) return { learningCardCount: learningScheduleCardCount };
  const projects = await decksOf(deck, options.sourceIds);
  const cards = await Promise.all(projects.map((each) => getLearningProjectCards(each, { includeLearnedCards: true })));
  // By card id, so a card that lies in two of the sources counts once.
  const isLearnedById = new Map(cards.flat().map((card) => [card.cardId, card.isLearned]));
  return {
    learningCardCount: isLearnedById.size,
    alreadyLearnedCardCount: [...isLearnedById.values()].filter(Boolean).length,
  };
}

/** Answers on the days before today, since the exam was set up. */
function pastPractice(cards: readonly PreparedCard[], { firstConfiguredAt }: ExamConfig, owner: string): CountsPerDay {
  const counts: CountsPerDay = {};
  if (!firstConfiguredAt) return counts;
  // Goes back to the start of the learning day: for an exam set up at 15:00, answers from that
  // morning count too.
  const start = atNextDayStartHour(getStartOfDay(firstConfiguredAt, owner), owner).getTime();
  const today = atNextDayStartHour(getStartOfDay(undefined, owner), owner).getTime();
  for (const { run } of cards) {
    for (const { date, score } of run) {
      // Today is left out. Entries whose score is no grade are skipped as well, so they don't pass
      // for practice.
      if (date < start || date >= today || !isGradeScore(score)) continue;
      const day = getDateBucket(date, owner);
      // Each answer counts, also several to one card; a day without answers gets no entry rather
      // than a zero.
      counts[day] = (counts[day] ?? 0) + 1;
    }
  }
  return counts;
}

/*
 * Drives exams from end to end and checks what follows for card dates, today's goals, learning
 * plans, warnings and the account's list of upcoming exams. One server and one opened model serve
 * the whole run, and the tests share the knowledge base "userA", so exams and cards of an earlier
 * test can still be there in a later one. The usual path is to build a deck with makeDeck, note
 * its dates with datesOf, save an exam, and compare the dates again after it has been removed,
 * moved or undone. Part of the work goes on after a call has returned, so a test waits with
 * followUp or expect.poll before it looks at the outcome.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { getWeekdayKey } from "#client/records/weekdays.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { timeOfField } from "#client/storage/documents/merging/edit_times.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { GOOD } = RepetitionScore;
let server: TestServer;
/**
 * Filled once in beforeAll and then used by the tests as their one way to the model, the exam
 * functions and the settings.
 */
let exams: Awaited<ReturnType<typeof openExams>>;

/**
 * The modules are imported here, after openModel has run, and not at the top of the file, so none
 * of them is loaded by this file before there is a model. The result spreads the model and the
 * exported functions of exam_dates.ts into one object, where a later spread wins if two share a
 * name.
 */
async function openExams() {
  const model = await openModel(server);
  const { provideCards } = await import("../provide_cards.ts");
  provideCards();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  // Functions whose owner defaults to currentKnowledgeBaseId() now work on the knowledge base in
  // which makeDeck creates its decks.
  setCurrentKnowledgeBaseId("userA");
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  // Registers the card functions under the key by which heavy functions are looked up, before a
  // test can ask for one.
  provide(heavyFunctionModules, (await import("../heavy_functions.ts")).cardHeavyFunctions);
  const { waitUntilFinishedAllConsumerJobs: followUp } = await import("#client/storage/locks/consumer_jobs.ts");
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const { getExamGoalsByExamIdForToday } = await import("../goals/daily_goal.ts");
  const dates = await import("./exam_dates.ts");
  const { Cards } = await import("../card/card_collection.ts");
  const findCards = (ids: string[]) => Cards("userA").findManyAsync(ids);
  return { ...model, ...dates, findCards, followUp, coreUserSettings, getExamGoalsByExamIdForToday };
}

beforeAll(async () => {
  server = await TestServer.start();
  exams = await openExams();
});
afterAll(async () => {
  // The models close while their server is still running; the other way round, whatever they do
  // while closing would have no server to talk to.
  await closeModels();
  await server.stop();
});

/** A deck with cards that come back after these days. */
async function makeDeck(dueInDays: readonly number[]): Promise<ZibObject> {
  const deck = await exams.createZib("userA", { key: ["Biology"] });
  await deck.setDeckStatus(DeckStatus.Active);
  // One reading of the clock for the whole deck, so cards given the same number of days get
  // exactly the same time.
  const now = Date.now();
  for (const [index, days] of dueInDays.entries()) {
    const zib = await exams.createZib("userA", { key: [`${index}`], value: ["answer"], parent: deck._id });
    await zib.ensureCardsExistForZib();
    const [card] = await zib.getCards();
    const nextTime = now + days * ONE_DAY_MS;
    // Two good answers, 60 and 30 days ago, make the card one that has been practised. With an
    // empty history it would count as new, and an exam treats new cards differently.
    const h = [60, 30].map((ago) => ({ date: now - ago * ONE_DAY_MS, score: GOOD }));
    const lastRepetitionTime = now - 30 * ONE_DAY_MS;
    // The times are written directly instead of by answering, so the test decides when a card is
    // due: -1 makes it overdue since yesterday, 40 puts it far behind an exam in 20 days. The
    // stale time lies 9e9 ms, about 104 days, after the due time.
    await card!.update({ h, nextTime, activeNextTime: nextTime, lastRepetitionTime, staleTime: nextTime + 9e9 });
  }
  // What follows from the new cards has to be finished before the deck is handed out, or it could
  // still change the dates that a test is about to note.
  await exams.followUp();
  return deck;
}

/**
 * Reads the clock at each call, so two calls with the same number differ by the time between them.
 * While Date.now is mocked, it counts from the mocked time.
 */
const inDays = (days: number) => new Date(Date.now() + days * ONE_DAY_MS);
/**
 * Sorted by time, so a position says nothing about which card it is. Comparing two such lists
 * shows that the same set of dates is back, not that each card has its own.
 */
const datesOf = async (deck: ZibObject) =>
  (await deck.allCardsInDeck({ onlyDueCards: false })).map((card) => card.nextTime).sort((a, b) => a - b);

test("an exam brings late cards into its last review, has its part of today's goal, and leaves nothing behind", async () => {
  // 30 cards for an exam in 20 days: 10 overdue, 8 due well before it and 12 due only 20 days
  // after it. Just the last 12 need to be moved.
  const deck = await makeDeck([...Array(10).fill(-1), ...Array(8).fill(5), ...Array(12).fill(40)]);
  const before = await datesOf(deck);
  const config = normalizeExamConfig({}, inDays(20));
  await exams.setExamDateForDeck(deck, inDays(20), config);

  expect(deck.getDeckStatus()).toBe(DeckStatus.UpcomingExam);
  // The first 18 of the sorted dates belong to the overdue cards and those of day 5, so what
  // remains are the 12 that were due on day 40. They are expected in the last week before the
  // exam, between day 13 and day 20.
  const late = (await datesOf(deck)).slice(18);
  const inReview = late.filter((time) => time > inDays(13).getTime() && time < inDays(20).getTime());
  expect(inReview).toHaveLength(12);
  expect(deck.cards_scheduled_for_retrievability_period).toBe(12);
  // The whole list can be compared because no test before this one has saved an exam. Later tests
  // look for their own deck's id instead.
  expect(exams.coreUserSettings.upcomingExams.get().map(({ zibId }) => zibId)).toEqual([deck._id]);
  // Of the 30 cards, the 10 overdue ones are today's part. The planner, asked separately below,
  // has to arrive at the same number for today.
  expect(exams.getExamGoalsByExamIdForToday("userA")).toEqual({ [deck._id]: 10 });
  const plan = await import("./exam_planner.ts").then(({ examPlanner }) => examPlanner.schedule(deck._id, deck.owner));
  expect(plan.totalCardsPerDay[plan.dateBucket]).toBe(10);

  await exams.removeExamDate(deck);
  expect(await datesOf(deck)).toEqual(before);
  expect([deck.getDeckStatus(), deck.getExamDate()]).toEqual([DeckStatus.Active, undefined]);
  expect(exams.coreUserSettings.upcomingExams.get()).toEqual([]);
  expect(exams.getExamGoalsByExamIdForToday("userA")).toEqual({});
});

test("a card in two exams counts for the earlier one, and for the other once that is none", async () => {
  const { getExamGoalsByExamIdForToday, removeExamDate, setExamDateForDeck } = exams;
  // All 23 cards are overdue. Once the second deck lies inside the first, its 20 cards belong to
  // both exams and the other 3 to the first one alone.
  const [medicine, anatomy] = [await makeDeck(Array(3).fill(-1)), await makeDeck(Array(20).fill(-1))];
  await anatomy.setParent(medicine);
  await exams.followUp();
  await setExamDateForDeck(medicine, inDays(40), normalizeExamConfig({}, inDays(40)));
  await setExamDateForDeck(anatomy, inDays(9), normalizeExamConfig({}, inDays(9)));
  const parts = () => [medicine, anatomy].map(({ _id }) => getExamGoalsByExamIdForToday("userA")[_id]);
  // The exam in 9 days takes the 20 shared cards, and the one in 40 days is left with its own 3,
  // so no card is counted twice.
  expect(parts()).toEqual([3, 20]);
  await removeExamDate(anatomy);
  // 23 overdue cards now lie under the remaining exam, yet its part is 20, so this number is not a
  // plain count of them.
  expect(parts()).toEqual([20, undefined]);
  await removeExamDate(medicine);
});

test("a plan leaves cards alone that were switched off or came due sooner since it was made", async () => {
  const deck = await makeDeck([30, 30, 30]);
  const [moved, off, sooner] = await deck.allCardsInDeck({ onlyDueCards: false });
  const early = inDays(1).getTime();
  // setActiveNextTimeForExamDates reads a missing active time as 0, which is never later than the
  // planned time, so the card is passed over. Without that, an exam would switch it on again.
  await off!.update({ activeNextTime: null });
  await sooner!.update({ nextTime: early, activeNextTime: early });
  const cards = [moved!, off!, sooner!];
  const before = cards.map(({ nextTime }) => nextTime);
  const { setActiveNextTimeForExamDates } = await import("./exam_writes.ts");
  // Day 9 lies before day 30 and after day 1, so of the two cards that are switched on, only the
  // one still due on day 30 is brought forward. No explanation is given, so nothing is noted about
  // where that card came from.
  const date = { dayNumber: 9, reason: "currently_after_exam_date" } as const;
  await setActiveNextTimeForExamDates("userA", Object.fromEntries(cards.map(({ _id }) => [_id, date])));
  expect(cards.map(({ nextTime }, index) => nextTime === before[index])).toEqual([false, true, true]);
  expect(cards.map(({ activeNextTime }) => !!activeNextTime)).toEqual([true, false, true]);
});

test("cards that two dates of an exam have moved come back when they would have without it", async () => {
  const deck = await makeDeck([40, 40, 40]);
  const before = await datesOf(deck);
  // The second date is earlier, so saveExam does not put the cards back first, and the move to day
  // 8 starts from cards that were already moved for day 20. The way back must still be day 40,
  // which holds because a stored dateBeforeExamScheduler is kept in preference to the present
  // date.
  for (const days of [20, 8]) {
    await exams.setExamDateForDeck(deck, inDays(days), normalizeExamConfig({}, inDays(days)));
    expect((await datesOf(deck)).every((time) => time < inDays(days).getTime())).toBe(true);
  }
  const planned = await datesOf(deck);
  await exams.removeExamDate(deck);
  expect(await datesOf(deck)).toEqual(before);
  const { undoHistory } = await import("#client/model/undo/undo_history.ts");
  // One undo has to bring back both the exam and the dates it had given, and one redo has to take
  // both away again. The dates are polled since they may arrive after the call has returned.
  await undoHistory.undo();
  await expect.poll(() => datesOf(deck)).toEqual(planned);
  expect(deck.getDeckStatus()).toBe(DeckStatus.UpcomingExam);
  await undoHistory.redo();
  await expect.poll(() => datesOf(deck)).toEqual(before);
});

test("cards of an exam on some documents get free when its deck is deleted", async () => {
  const topic = await makeDeck([40, 40]);
  const before = await datesOf(topic);
  const exam = await exams.createZib("userA", { key: ["Midterm"] });
  // The exam deck has no cards of its own; it reaches those of the other deck as its source. They
  // outlive the exam when it is deleted, so they must be given their old dates back.
  await exam.setSources([topic]);
  await exams.followUp();
  await exams.setExamDateForDeck(exam, inDays(20), normalizeExamConfig({}, inDays(20)));
  expect((await datesOf(topic)).every((time) => time < inDays(20).getTime())).toBe(true);
  const planned = await datesOf(topic);
  const { undoHistory } = await import("#client/model/undo/undo_history.ts");
  const isListed = () => exams.coreUserSettings.upcomingExams.get().some(({ zibId }) => zibId === exam._id);
  await exam.remove("test");
  await expect.poll(() => datesOf(topic)).toEqual(before);
  // The words only make the loop run twice: the first undo comes straight after the deletion, the
  // second after a redo. Each round ends with the exam deleted, which is what the check after the
  // loop relies on.
  for (const _ of ["at once", "later"]) {
    await undoHistory.undo();
    await expect.poll(() => datesOf(topic)).toEqual(planned);
    await expect.poll(isListed).toBe(true);
    await undoHistory.redo();
    await expect.poll(isListed).toBe(false);
  }
  await expect.poll(() => datesOf(topic)).toEqual(before);

  const { fetchTrashPage } = await import("#client/model/trash/deleted_zibs.ts");
  const { restoreDeletedZibs } = await import("#client/model/trash/restoring.ts");
  await exams.flush();
  const { deletedZib } = await fetchTrashPage("userA");
  // Restores this exam alone, whatever else the trash of the shared knowledge base holds.
  await restoreDeletedZibs(
    deletedZib.filter(({ _id }) => _id === exam._id),
    "userA",
  );
  await expect.poll(() => datesOf(topic)).toEqual(planned);
  await expect.poll(isListed).toBe(true);
});

test("cards without an answer can be part of the plan for new content, and stay so once they are learnt", async () => {
  const { planForSetup } = await import("../learning_plan/plan_building.ts");
  const { getLearningProjectCards } = await import("../learning_plan/project_cards.ts");
  // One practised card, to which two without an answer are added. Only those two may enter the
  // plan for new content.
  const deck = await makeDeck([5]);
  for (const key of ["new", "newer"]) {
    const zib = await exams.createZib("userA", { key: [key], value: ["answer"], parent: deck._id });
    await zib.ensureCardsExistForZib();
  }
  await exams.followUp();
  const learningScheduleType = "self_studying_exam";
  const weekly = {
    learningScheduleType,
    newAmountAddedDaily: { week: 7 },
    treatNewStateCardsAsNeedToLearnForPreview: true,
  };
  const config = normalizeExamConfig(weekly, inDays(20));
  const plan = await planForSetup(config, [deck], 2);
  const planned = Object.values(plan.learningPlan!.cardsPerWeek).reduce((sum, count) => sum + count, 0);
  // The weeks together must cover the 2 cards there are plus those still expected, so that none is
  // lost or doubled when they are spread over the weeks.
  expect([planned, plan.learningPlan!.baselineCards]).toEqual([2 + plan.learningPlan!.expectedNewCards, 2]);
  await exams.setExamDateForDeck(deck, inDays(20), { ...config, ...plan });
  // saveExam takes this field out before it stores the config and marks the cards themselves
  // instead. Left in, it would go on pretending something that has become real.
  expect(deck.getExamConfig()!.treatNewStateCardsAsNeedToLearnForPreview).toBeUndefined();
  const toLearn = await getLearningProjectCards(deck);
  expect(toLearn).toHaveLength(2);
  const last = (await deck.childrenZibAsync()).at(-1)!;
  const countToLearn = async (forget: boolean) => {
    await last.update({ forget });
    await exams.followUp();
    return (await getLearningProjectCards(deck)).length;
  };
  // Nobody can learn one that is switched off.
  expect([await countToLearn(true), await countToLearn(false)]).toEqual([1, 2]);
  // Clears the flag directly instead of giving an answer. The other card stays to be learnt, so
  // the removal of the exam below meets one card of each kind.
  const [first] = await exams.findCards([toLearn[0]!.cardId]);
  await first!.update({ notYetLearned: false });
  await exams.followUp();
  const all = await getLearningProjectCards(deck, { includeLearnedCards: true });
  // The order of the cards does not matter here: sorting without a comparer goes by text, which
  // puts false before true.
  expect(all.map(({ isLearned }) => isLearned).sort()).toEqual([false, true]);

  // Without the exam nobody would ask the other one: it waits among today's cards, and is new for the next exam.
  const isAskedToday = async () => (await deck.allCramItems()).some(({ cardId }) => cardId === toLearn[1]!.cardId);
  expect(await isAskedToday()).toBe(false);
  await exams.removeExamDate(deck);
  await exams.followUp();
  expect(await isAskedToday()).toBe(true);
  const known = await getLearningProjectCards(deck, { includeLearnedCards: true });
  // The card that was learnt stays known as such. The other one is new again, and
  // releaseCardsToLearn takes the mark off its document, since with it the card would count as
  // learnt for the next exam.
  expect(known.map(({ cardId }) => cardId)).toEqual([toLearn[0]!.cardId]);
});

test("cards that were to be learnt first are practised like others when their exam is not saved after all", async () => {
  const { SpacedRepetitionSchedulerCollection } = await import("../schedulers/scheduler_collection.ts");
  const deck = await makeDeck([]);
  const zib = await exams.createZib("userA", { key: ["new"], value: ["answer"], parent: deck._id });
  await zib.ensureCardsExistForZib();
  // A retention is a share, so 2 is out of range and working out the schedule throws.
  await exams.followUp();
  // No plan can be made with it.
  const unusable = await SpacedRepetitionSchedulerCollection("userA").insert({
    schedulerType: "fsrs",
    targetRetention: 2,
  });
  await deck.update({ spaced_repetition_scheduler: unusable._id });
  const config = normalizeExamConfig({ treatNewStateCardsAsNeedToLearnForPreview: true }, inDays(20));
  await expect(exams.setExamDateForDeck(deck, inDays(20), config)).rejects.toThrow("retention");
  // saveExam works out the schedule before it writes the deck and calls learnNewCardsFirst last. A
  // failure in between must therefore leave the new card among today's, where it can still be
  // practised.
  expect(await deck.allCramItems()).toHaveLength(1);
});

test("an answer that is written again only after the exam is practised like any other", async () => {
  const { leaveCardsToExamPlan } = await import("../card/need_to_learn.ts");
  const deck = await makeDeck([]);
  const config = normalizeExamConfig({}, inDays(20));
  await exams.setExamDateForDeck(deck, inDays(20), { ...config, learningScheduleType: "self_studying_exam" });
  const zib = await exams.createZib("userA", { key: ["new"], value: ["answer"], parent: deck._id });
  // Called before the line has any cards: they are made by the follow-up work, and must come out
  // as still to be learnt by the plan.
  await leaveCardsToExamPlan([zib], deck);
  await exams.followUp();
  expect((await zib.getCards()).map((card) => card.isNotYetLearned())).toEqual([true]);
  await zib.update({ value: undefined });
  await exams.followUp();
  // With its answer gone the line has no card at all, not even a disabled one. So when the exam is
  // removed next, there is no card through which the line could be released, and the one made
  // later must still not wait for a plan that is gone.
  expect(await zib.getCards({ includeDisabled: true })).toEqual([]);
  await exams.removeExamDate(deck);
  await zib.update({ value: ["better answer"] });
  await exams.followUp();
  expect((await zib.getCards()).map((card) => card.isNotYetLearned())).toEqual([false]);
});

test("learning a document for an exam asks today's part of its plan in the order of the lines, and then the rest", async () => {
  const { getNeedToLearnQueueCards } = await import("../learning_plan/need_to_learn_queue.ts");
  const { markCardAsNotYetLearned } = await import("../card/need_to_learn.ts");
  const { getToday, getWeekId } = await import("../learning_plan/weeks.ts");
  const exam = await makeDeck(Array(5).fill(1));
  await exam.setIsDocument(true);
  const lines = await exam.childrenZibAsync();
  // The last one was written first.
  await lines.at(-1)!.setParent(exam, 0);
  const cards = await exam.allCardsInDeck({ onlyDueCards: false });
  for (const card of cards) {
    // Without a history the cards are new again, and only then are they marked as not yet learned.
    await card.update({ h: [] });
    await markCardAsNotYetLearned(card);
  }
  const today = getToday();
  // Five cards over two weeks: 2 in this one and 3 in the next. With today's weekday as the only
  // study day, the 2 of this week are today's part.
  const cardsPerWeek = { [getWeekId(today)]: 2, [getWeekId(addDays(today, 7))]: 3 };
  const learningPlan = { unitsVersion: 1, cardsPerWeek, expectedNewCards: 0, baselineCards: 5 };
  const learningEndDate = toDayText(addDays(today, 7));
  const config = { learningPlan, learningEndDate, prioritizedStudyDays: [getWeekdayKey(today)] };
  await exams.setExamDateForDeck(exam, inDays(20), normalizeExamConfig(config, inDays(20)));
  await exams.followUp();
  const inOrder = (await exam.allCramItemsInOrder({ includeNeedToLearnCards: true })).map(({ cardId }) => cardId);
  const queue = { documentId: exam._id, examId: exam._id };
  const asked = async (cardIds?: string[]) => (await getNeedToLearnQueueCards("userA", { ...queue, cardIds })).cardIds;
  expect(await asked()).toEqual(inOrder.slice(0, 2));
  // Cards that are named outright are asked as given: three of them, although today's part is 2.
  expect(await asked(inOrder.slice(1, 4))).toEqual(inOrder.slice(1, 4));
  // Does what answering today's two cards would do: each gets an answer and is no longer waiting
  // to be learnt.
  for (const card of await exams.findCards(inOrder.slice(0, 2)))
    await card.update({ h: [{ date: Date.now(), score: GOOD }], notYetLearned: false });
  for (const line of lines) await line.update({ [ZibFieldKeys.IS_OR_WAS_NEED_TO_LEARN_CARD]: true });
  await exams.followUp();
  // With today's part done, the queue does not end but goes on with the other 3, still in the
  // order of the lines.
  expect(await asked()).toEqual(inOrder.slice(2));
});

test("an exam that is put off, or wants no last review any more, lets its cards go", async () => {
  const deck = await makeDeck([25, 25, 25]);
  const before = await datesOf(deck);
  // Puts the same number of days into the date and the config, then gives back the dates that the
  // cards have afterwards.
  const save = async (days: number, enableRetrievabilityPeriod = true) => {
    await exams.setExamDateForDeck(
      deck,
      inDays(days),
      normalizeExamConfig({ enableRetrievabilityPeriod }, inDays(days)),
    );
    return datesOf(deck);
  };
  expect(Math.max(...(await save(20)))).toBeLessThan(inDays(20).getTime());
  // The date is the same as before, but the last review is gone, which is one of the two cases in
  // which saveExam first puts the cards back: from before day 20 to day 25.
  expect(await save(20, false)).toEqual(before);
  expect(Math.max(...(await save(15)))).toBeLessThan(inDays(15).getTime());
  // The other case: from day 15 to day 80 the exam moves later. The cards return to day 25, which
  // is early enough for the new date, so they stay there.
  expect(await save(80)).toEqual(before);
});

test("schedules that are worked out anew leave an exam's cards where its plan wants them", async () => {
  const deck = await makeDeck([40, 40]);
  await exams.setExamDateForDeck(deck, inDays(20), normalizeExamConfig({}, inDays(20)));
  const planned = await datesOf(deck);
  const { fixActiveNextTimeOnAllDecks, recomputeScheduleForAllCards } = await import("./schedule_repairs.ts");
  await recomputeScheduleForAllCards("userA");
  await fixActiveNextTimeOnAllDecks("userA");
  // Recomputing may give a card another day, so the exact dates are not compared. What counts is
  // that none comes later than the latest planned one, and so none goes back to day 40.
  expect((await datesOf(deck)).every((time) => time <= Math.max(...planned))).toBe(true);
});

// The exam is in 3 days with at most 4 cards a day, room for roughly 12, so 20 new cards cannot
// fit. If they were there when the exam was saved, the cause is "behind"; if they came afterwards,
// it is "new_cards".
test.each([
  ["behind", { atFirst: 20, later: 0 }],
  ["new_cards", { atFirst: 1, later: 20 }],
])("too many cards without an answer, because of: %s", async (cause, { atFirst, later }) => {
  const deck = await exams.createZib("userA", { key: ["Physics"] });
  const add = async (count: number) => {
    for (let i = 0; i < count; i++) {
      const line = await exams.createZib("userA", { parent: deck._id, key: [`${i}`], value: ["answer"] });
      await line.ensureCardsExistForZib();
    }
    await exams.followUp();
  };
  await add(atFirst);
  const config = normalizeExamConfig({ dailyGoalRangeMin: 2, dailyGoalRangeMax: 4 }, inDays(3));
  await exams.setExamDateForDeck(deck, inDays(3), config);
  await add(later);
  const { computeExamBehindWarning } = await import("./behind_warning.ts");
  expect((await computeExamBehindWarning(deck))?.rootCause).toBe(cause);
});

test("a deck that is paused gives up its exam with all that follows", async () => {
  const { provide } = await import("#libs/shared/service.ts");
  const { questions } = await import("#client/model/card_settings/needs.ts");
  const deck = await makeDeck([40]);
  const before = await datesOf(deck);
  await exams.setExamDateForDeck(deck, inDays(20), normalizeExamConfig({}, inDays(20)));
  // Answers yes to whatever is asked on the way, so that pausing can go through without a user.
  provide(questions, { confirm: async () => true });
  await deck.setDeckStatus(DeckStatus.Paused);
  await expect.poll(() => exams.getExamGoalsByExamIdForToday("userA")[deck._id]).toBeUndefined();
  // Disabled cards are included so that the card is found whatever pausing has done to it.
  const [card] = await deck.allCardsInDeck({ onlyDueCards: false, includeDisabled: true });
  await expect.poll(() => card!.nextTime).toBe(before[0]);
  expect([deck.getDeckStatus(), deck.getExamDate()]).toEqual([DeckStatus.Paused, undefined]);
  expect(exams.coreUserSettings.upcomingExams.get().some(({ zibId }) => zibId === deck._id)).toBe(false);
  const { undoHistory } = await import("#client/model/undo/undo_history.ts");
  await undoHistory.undo();
  await expect.poll(() => card!.nextTime).toBeLessThan(inDays(20).getTime());
  await expect.poll(() => exams.getExamGoalsByExamIdForToday("userA")[deck._id]).toBeDefined();
});

test("the day after the exam its plan goes, and of the account's list only what is over or gone", async () => {
  const [over, coming] = [await makeDeck([3]), await makeDeck([3])];
  for (const [deck, days] of [
    [over, 1],
    [coming, 9],
  ] as const)
    await exams.setExamDateForDeck(deck, inDays(days), normalizeExamConfig({}, inDays(days)));
  const entry = { title: "", examDate: +inDays(9) };
  // Both have a date still to come, so neither may go for being over. The first belongs to this
  // knowledge base but has no deck and must go; the second belongs to another one, about which a
  // cleanup of "userA" may decide nothing, and must stay.
  const others = ["gone", "elsewhere"].map((zibId) => ({
    ...entry,
    zibId,
    owner: zibId === "gone" ? "userA" : "userB",
  }));
  await exams.coreUserSettings.upcomingExams.set((list) => [...list, ...others]);
  // Writes only the stored date. Saving the exam properly would also plan its cards and renew its
  // entry in the list.
  const moveTo = (days: number) =>
    over.setPowerupPropertyAsEnum(
      BuiltInPowerupCode.Deck,
      PowerupSlotCodes.Deck.ExamSchedulerDate,
      inDays(days).toISOString(),
    );
  await moveTo(0);
  await exams.removeExamDateFromDecksIfItHasPassed("userA");
  expect(over.getExamDate()).toBeDefined();
  // Before four at night, yesterday is still the day that counts.
  await moveTo(-2);
  // It may have been put off on another device, of which this one has heard nothing yet.
  const { serverSync } = await import("#client/storage/needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  const withoutServer = serverSync();
  // Only isConfigured is changed, and the former object is put back before the next attempt. With
  // a server configured, a date that has passed must not be enough to remove the exam.
  provide(serverSync, { ...withoutServer, isConfigured: true });
  await exams.removeExamDateFromDecksIfItHasPassed("userA");
  expect(over.getExamDate()).toBeDefined();
  provide(serverSync, withoutServer);
  await exams.removeExamDateFromDecksIfItHasPassed("userA");
  await exams.cleanupUpcomingExams("userA");
  expect([over.getExamDate(), over.getDeckStatus()]).toEqual([undefined, DeckStatus.Active]);
  expect(exams.recentlyPassedExamDateDecks.getNested(over._id)).toBeDefined();
  const listed = exams.coreUserSettings.upcomingExams.get().map(({ zibId }) => zibId);
  expect(listed).toEqual(expect.arrayContaining([coming._id, "elsewhere"]));
  expect(listed).not.toEqual(expect.arrayContaining([over._id]));
  expect(listed).not.toContain("gone");

  const entryOf = () => exams.coreUserSettings.upcomingExams.get().find(({ zibId }) => zibId === coming._id);
  const before = entryOf();
  await exams.coreUserSettings.upcomingExams.set([]);
  // As after the import of a backup.
  await (await import("./exam_check.ts")).refreshExams("userA");
  // The new entry equals the old one in every field, so it can be rebuilt from what the deck
  // itself stores.
  expect(entryOf()).toEqual(before);
  // To look at an exam is no edit, which would bring it back where another device removes it.
  expect(coming.getExamProgressSnapshot()).toBeDefined();
  expect(timeOfField(coming, "exam_progress_snapshot")).toBe(0);
});

test("the account's list does not name exams of notes that only this computer has", async () => {
  const { listUpcomingExam } = await import("./exam_writes.ts");
  // A plain object with just what listUpcomingExam reads of a deck. Its key and the exam's name
  // both contain the word searched for below, so either of them would be noticed, in whichever
  // field it ended up.
  const exam = { _id: "secret", owner: "local-notes", getKeyAsString: () => "Heart clinic" } as ZibObject;
  const config = normalizeExamConfig({ examName: "Heart clinic, part 2" }, inDays(9));
  await listUpcomingExam(exam, inDays(9), config, { retrievabilityPeriodStartDate: inDays(5) });
  const list = exams.coreUserSettings.upcomingExams.get();
  expect(list.some(({ zibId }) => zibId === "secret")).toBe(true);
  expect(JSON.stringify(list)).not.toContain("Heart");
});

test("each look at the exams asks cards before one that have joined it, and frees those that have left it, or were left by it, to be learnt", async () => {
  const { refreshExams } = await import("./exam_check.ts");
  const exam = await makeDeck([3, 3]);
  const elsewhere = await makeDeck([]);
  const newLine = await exams.createZib("userA", { key: ["new"], value: ["answer"], parent: exam._id });
  await newLine.ensureCardsExistForZib();
  await exams.followUp();
  const config = normalizeExamConfig({ treatNewStateCardsAsNeedToLearnForPreview: true }, inDays(20));
  await exams.setExamDateForDeck(exam, inDays(20), { ...config, learningScheduleType: "self_studying_exam" });
  const known = await makeDeck([200]);
  await known.setParent(exam, 0);
  // The two moves are the two directions to be noticed: a practised deck due in 200 days joins the
  // exam, and a line that waits to be learnt for it leaves.
  await newLine.setParent(elsewhere, 0);
  // Somebody wants it asked backwards too, before anybody has looked.
  await newLine.setEnableCardType("b", true);
  await exams.followUp();
  const [fresh, backwards] = await newLine.getCards({ includeDisabled: true });
  expect([fresh!.isNotYetLearned(), backwards!.isNotYetLearned()]).toEqual([true, true]);

  await refreshExams("userA");
  expect((await datesOf(known))[0]).toBeLessThan(inDays(20).getTime());
  const isToBeLearned = async () => (await exams.findCards([fresh!._id]))[0]!.isNotYetLearned();
  expect([await isToBeLearned(), backwards!.refind()!.isNotYetLearned()]).toEqual([false, false]);

  // The window was closed while the exam was being removed.
  await newLine.setParent(exam, 0);
  // The config passed here still asks for new cards to be learnt first, since saving strips that
  // field from its own copy. So the line, back in the exam, is marked once more.
  await exams.setExamDateForDeck(exam, inDays(20), { ...config, learningScheduleType: "self_studying_exam" });
  await refreshExams("userA");
  expect(await isToBeLearned()).toBe(true);
  // Clears the stored date and nothing else, which leaves the card waiting for an exam that no
  // longer exists. The next look at the exams has to release it.
  await exam.setPowerupProperty(BuiltInPowerupCode.Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, undefined);
  await exams.followUp();
  await refreshExams("userA");
  expect(await isToBeLearned()).toBe(false);
});

test("an exam is on the same day on another continent, also on its own morning", async () => {
  // Registered before anything is changed and run even if the test fails, so that the foreign time
  // zone and the mocked clock do not reach later tests.
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  });
  const deck = await makeDeck([3]);
  const day = toDayText(inDays(9));
  vi.stubEnv("TZ", "Asia/Tokyo");
  // Midnight in Tokyo is the morning of the day before in New York. An exam kept as that moment
  // would be a day early there, and on its own morning would already seem to be over.
  await exams.setExamDateForDeck(deck, new Date(`${day}T00:00`), normalizeExamConfig({}, new Date(`${day}T00:00`)));
  vi.stubEnv("TZ", "America/New_York");
  // The text has no zone and is read as local time, so this has to come after the switch to New
  // York. Only Date.now is replaced; new Date() without arguments still gives the real time.
  vi.spyOn(Date, "now").mockReturnValue(new Date(`${day}T08:00`).getTime());
  await exams.removeExamDateFromDecksIfItHasPassed("userA");
  expect(toDayText(deck.getExamDate()!)).toBe(day);
  expect(exams.coreUserSettings.upcomingExams.get().some(({ zibId }) => zibId === deck._id)).toBe(true);
});

test("whichever way out of a warning is taken, the exam is no longer behind", async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const { computeExamSchedulerWarningFixOptions } = await import("./warning_fixes.ts");
  const { estimateExamDailyGoal } = await import("./todays_exam_goal.ts");
  const deck = await exams.createZib("userA", { key: ["Anatomy"] });
  for (let i = 0; i < 30; i++) await exams.createZib("userA", { key: [`${i}`], value: ["answer"], parent: deck._id });
  await exams.followUp();
  const config = normalizeExamConfig({ dailyGoalRangeMin: 5, dailyGoalRangeMax: 8 }, inDays(12));
  // Of the 12 days 4 are left, and all 30 cards are still unanswered.
  await exams.setExamDateForDeck(deck, inDays(12), config);
  // Nothing was done for a week.
  vi.spyOn(Date, "now").mockReturnValue(inDays(8).getTime());
  const graph = await deck.getTinyGraphAsync();
  // Tries out a config on the same deck and graph without saving it. Without an argument it judges
  // the exam as it is stored.
  const isBehindWith = (chosen = deck.getExamConfigOrThrow()) =>
    estimateExamDailyGoal(deck, graph, 0, chosen).isOutOfRange;
  const fixes = await computeExamSchedulerWarningFixOptions(deck, deck.getExamConfigOrThrow());
  const actions = [...fixes.raiseActions, ...fixes.catchUpActions];
  // Makes sure that the exam really is behind and that there are several ways out; with no actions
  // the last check would pass without having tested anything.
  expect([isBehindWith(), actions.length > 1]).toEqual([true, true]);
  // Compares the actions that fail instead of a yes or no, so a failure shows which of them leave
  // the exam behind.
  expect(actions.filter((action) => isBehindWith(action.config))).toEqual([]);
});

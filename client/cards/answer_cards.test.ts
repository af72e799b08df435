/*
 * Plays practice through against a real SQLite server: notes are written through the model, jobs
 * in the background make their cards, and the cards are then answered, previewed and taken back by
 * the calls that a practice queue uses. Every test opens the application with openCards on a
 * server of its own. The usual path is to create notes, wait for the jobs with followUp, take
 * items from dueCards and answer them. What is then compared is the card's history and next time,
 * the counts of the day, the goal and the streak. Many tests set the clock, since nearly every
 * result hangs on the learning day.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const { AGAIN, EASY, GOOD } = RepetitionScore;

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  // The real clock and time zone come back first, so that closing runs on them. The models are
  // closed while the server they are connected to is still up.
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await closeModels();
  await server.stop();
});

/** Cards over a real database. A second call is the application after a restart. */
async function openCards() {
  const model = await openModel(server);
  // Loaded here and not at the top, so that these modules first run after openModel has prepared
  // the model they build on.
  const { provideCards } = await import("./provide_cards.ts");
  provideCards();
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  // Gives the heavy functions straight from this process. Code that asks for them through the
  // service gets them without a worker.
  provide(heavyFunctionModules, (await import("./heavy_functions.ts")).cardHeavyFunctions);
  const practice = await import("./answer_cards.ts");
  const goals = await import("./goals/daily_goal.ts");
  const dueCards = async () => (await practice.todaysCards("userA")).cards;
  // Later spreads win: a name that both the model and a cards module export is taken from the
  // cards module.
  return { ...model, ...practice, ...goals, dueCards, followUp: waitUntilFinishedAllConsumerJobs };
}

/**
 * The date counts from the clock of the test, which may be set. With days at 0 the exam is at this
 * very moment. The status alone doesn't plan an exam: a later test leaves out date and config and
 * gets another result.
 */
async function makeExam(deck: ZibObject, days: number): Promise<void> {
  const date = new Date(Date.now() + days * DAY).toISOString();
  await deck.setDeckStatus(DeckStatus.UpcomingExam);
  await deck.setPowerupPropertyAsEnum(BuiltInPowerupCode.Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, date);
  await deck.setExamConfig({ version: 2 });
}

test("a question with an answer is practised, comes back in time, and is there again after a restart", async () => {
  const first = await openCards();
  await first.createZib("userA", { key: ["Capital of France"], value: ["Paris"] });
  await first.createZib("userA", { key: ["a line without an answer"] });
  // Cards come from jobs that run after the note is written. Without this wait dueCards could
  // still be empty.
  await first.followUp();
  const [card, ...others] = await first.dueCards();
  expect([card?.q.key, others.length]).toEqual([["Capital of France"], 0]);
  const previews = await first.previewAnswers(card!);
  // The order is that of previewedAnswers: "1 h" belongs to TOO_EARLY, the other four follow the
  // order of the grades.
  expect(Object.values(previews).map(({ interval }) => interval)).toEqual(["1 h", "1 min", "24 h", "48 h", "8 days"]);
  await first.answerCard(card!, { score: GOOD, responseTime: 5000 });
  expect(await first.dueCards()).toEqual([]);
  expect(first.getGoalCountingActionsToday("userA")).toBe(1);
  // The second openCards reads from the database, so the answer has to be there before the
  // restart.
  await first.flush();

  // Two days on, the 48 h that GOOD gave have passed. Only Date is set, so real timers go on
  // running and waits for the server still end.
  vi.useFakeTimers({ now: Date.now() + 2 * DAY, toFake: ["Date"] });
  const second = await openCards();
  const [again] = await second.dueCards();
  expect([again?.cardId, again?.card.history.length]).toEqual([card!.cardId, 1]);
});

test("an answer can be taken back, or given anew in its place", async () => {
  const cards = await openCards();
  const { getActionsInQueueCounter } = await import("./goals/daily_goal.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  // Makes the cards directly, so this test needs no followUp before it asks for them.
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  const { card } = item!;
  const due = card.nextTime;
  // The three things that have to move together: the scores in the history, the answers counted
  // today, and whether the card is due.
  const state = () => [
    card.history.map(({ score }) => score),
    getActionsInQueueCounter("userA").getForToday(),
    card.isDue(),
  ];

  const forgotten = await cards.answerCard(item!, { score: AGAIN });
  expect(state()).toEqual([[AGAIN], 1, true]);
  // The new answer takes the place of the old one: the history stays at one entry and the count at
  // 1, where a plain second answer would make both 2.
  const known = await cards.answerCard(item!, { score: EASY, replaces: forgotten });
  expect(state()).toEqual([[EASY], 1, false]);
  // The entry remembers when the card was due before the first try, not the short time that AGAIN
  // had given it. Taking the answer back can so return to the first state.
  expect(card.history[0]!.scheduled).toBe(due);
  // What is taken back is the record of the replacement, since the one in `forgotten` no longer
  // stands in the history.
  await cards.takeBackAnswer(known);
  expect(state()).toEqual([[], 0, true]);
  expect(card.nextTime).toBe(due);
  // Another device may still have it.
  expect(card.takenBack).toEqual([known.interaction.date]);
});

test("the cards of a note go when its writing is undone", async () => {
  const { createZib, dueCards, followUp, undoHistory } = await openCards();
  const { Cards } = await import("./card/card_collection.ts");
  await createZib("userA", { key: ["front"], value: ["back"] });
  await followUp();
  const { cardId } = (await dueCards())[0]!;
  await undoHistory.undo();
  // The card is looked up only after the jobs that follow the undo are done. Before that it may
  // still be found.
  await followUp();
  expect(await Cards("userA").findOneAsync(cardId)).toBeUndefined();
});

test("an older answer that is given anew stays where it was, also in the counts of its day", async () => {
  const cards = await openCards();
  const { goalSettings } = await import("./goals/goal_settings.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  // answerCard spreads the answer over its own default time, so an answerTime given here wins and
  // the answer falls on yesterday.
  const first = await cards.answerCard(item!, { score: AGAIN, answerTime: Date.now() - DAY });
  await cards.answerCard(item!, { score: GOOD });
  const due = item!.card.nextTime;
  // Replaces the first of two answers, so the later GOOD has to be worked through again on top of
  // the better start.
  await cards.answerCard(item!, { score: EASY, replaces: first });
  const { history, nextTime } = item!.card;
  expect(history.map(({ score }) => score)).toEqual([EASY, GOOD]);
  // The replacement keeps the moment of the answer it replaces. With the present time it would
  // come after GOOD and count for today.
  expect(history[0]!.date).toBe(first.interaction.date);
  // EASY in place of AGAIN can't make the card come back sooner than before.
  expect(nextTime).toBeGreaterThanOrEqual(due!);
  const counts = Object.values(goalSettings.scoreCountsPerDay.getNestedDict({ owner: "userA" }) ?? {});
  // One entry for each day, yesterday first. There AGAIN went from 1 down to 0 while EASY rose to
  // 1; a score that was never counted on a day is undefined, not 0. Today's single GOOD is
  // untouched.
  expect(counts.map(({ v: scores }) => [scores?.[AGAIN], scores?.[EASY], scores?.[GOOD]])).toEqual([
    [0, 1, undefined],
    [undefined, undefined, 1],
  ]);
});

test("a failure that warned of its card may turn out to be none", async () => {
  const cards = await openCards();
  const { addLeechInteraction } = await import("./card/answers.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  const { card } = item!;
  await cards.answerCard(item!, { score: GOOD, answerTime: Date.now() - 9 * DAY });
  const forgotten = await cards.answerCard(item!, { score: AGAIN });
  // Puts an entry behind the failure that is no answer. The last entry of the history is now the
  // warning, not the AGAIN that is to be replaced.
  await addLeechInteraction(card);
  // Asks what GOOD would give in place of the last answer. The preview has to look past the
  // warning to find the failure.
  const { GOOD: preview } = await cards.previewAnswers(item!, { replaceLast: true });
  // Without fuzz the date isn't spread at random, so it can be compared with the preview.
  await cards.answerCard(item!, { score: GOOD, replaces: forgotten, fuzz: false });
  // The warning leaves together with the failure that caused it. Otherwise a third entry would
  // stand here.
  expect(card.history.map(({ score }) => score)).toEqual([GOOD, GOOD]);
  // The two dates are worked out at slightly different moments, so they may differ a little, but
  // by less than an hour.
  expect(Math.abs(card.nextTime - preview.nextDate)).toBeLessThan(60 * MINUTE);
});

test("without a usable scheduler nothing is written or counted", async () => {
  const cards = await openCards();
  const { createGlobalSchedulerIfDoesntExist } = await import("./schedulers/scheduler_collection.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  // A retention is a share of at most 1. With 1.5 the scheduler can't compute a date, and the
  // answer fails before it is written.
  await (await createGlobalSchedulerIfDoesntExist("userA")).update({ targetRetention: 1.5 });
  await expect(cards.answerCard(item!, { score: GOOD })).rejects.toThrow("Target retention");
  // The second value includes answers that are still being written, so it also shows that the
  // failed one was taken out of the count again.
  expect([item!.card.history, cards.getQueueActionsTodayIncludingPending("userA")]).toEqual([[], 0]);
});

test("answers and recomputations that overlap keep every answer", async () => {
  const cards = await openCards();
  const { recomputeCardStatus } = await import("./card/card_history.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  // All four start before any has ended. Each recomputation writes the card's state from the
  // history it has read, so without an order among them one could write over an answer that came
  // in between. The answers also have to keep the order of the calls.
  await Promise.all([
    recomputeCardStatus(item!.card),
    cards.answerCard(item!, { score: AGAIN }),
    recomputeCardStatus(item!.card),
    cards.answerCard(item!, { score: GOOD }),
  ]);
  expect(item!.card.history.map(({ score }) => score)).toEqual([AGAIN, GOOD]);
});

test("an answer of another window stays that comes while the next time is computed anew", async () => {
  const cards = await openCards();
  const { recomputeCardStatus } = await import("./card/card_history.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const { card } = (await cards.dueCards())[0]!;
  const reading = vi.spyOn(Object.getPrototypeOf(card), "history", "get").mockImplementationOnce(() => {
    queueMicrotask(() => card.update({ h: [{ date: Date.now(), score: GOOD }] }));
    return [];
  });
  await recomputeCardStatus(card);
  reading.mockRestore();
  // An entry that is missing from the early read must be neither dropped nor noted as taken back:
  // takenBack stays undefined.
  expect([card.history.length, card.takenBack]).toEqual([1, undefined]);
});

test("a window that closes right after an answer waits until it is written", async () => {
  const cards = await openCards();
  const { unwrittenWork } = await import("#client/runtime/window/unwritten_work.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.dueCards();
  // Not awaited on purpose. The work has to be registered before answerCard returns, since a
  // window may close at the very next step.
  void cards.answerCard(item!, { score: GOOD });
  expect(unwrittenWork.has()).toBe(true);
  // Resolves once the pending answer is in the history, so closing can wait for this one call.
  await unwrittenWork.write();
  expect(item!.card.history).toHaveLength(1);
  expect(unwrittenWork.has()).toBe(false);
});

test("today's goal grows with the first cards, moves with each answer and keeps the streak", async () => {
  const cards = await openCards();
  const { getCardsTodayTarget, renewSmallGoal } = await import("./todays_goal/todays_goal.ts");
  const { getCurrentStreakDays } = await import("./streaks/streak_credit.ts");
  // Each round adds one card and asks for the goal anew with the number now due, so the goal has
  // to go from 1 to 2 within the day.
  for (const [numDue, key] of [
    [1, "a"],
    [2, "b"],
  ] as const) {
    await cards.createZib("userA", { key: [key], value: ["back"] });
    await cards.followUp();
    renewSmallGoal("userA", numDue);
    // renewSmallGoal isn't awaited here, so the new target is polled for.
    await expect.poll(() => getCardsTodayTarget("userA")).toBe(numDue);
  }
  const state = () => [
    getCardsTodayTarget("userA"),
    cards.getTodaysDailyGoalProgressIncludingPending("userA")?.progress,
    getCurrentStreakDays("userA"),
  ];
  expect(state()).toEqual([2, 0, 0]);
  const items = await cards.dueCards();
  const answered = cards.answerCard(items[0]!, { score: GOOD });
  // Read before the answer is written: progress already counts the pending answer, while the
  // streak waits for the written one.
  expect(state()).toEqual([2, 1, 0]);
  await answered;
  // What the streak asks for stays as it was first found.
  expect(state()).toEqual([2, 1, 1]);
  await cards.answerCard(items[1]!, { score: EASY });
  // The second answer fills the goal, 2 of 2. The day was credited with the first answer already,
  // so the streak stays at 1.
  expect(state()).toEqual([2, 2, 1]);
});

test("whoever has done all that is due has done enough for the streak", async () => {
  const cards = await openCards();
  const { checkFreeStreakDay } = await import("./streaks/free_day.ts");
  const { getCurrentStreakDays } = await import("./streaks/streak_credit.ts");
  for (const key of ["a", "b", "c"]) await cards.createZib("userA", { key: [key], value: ["back"] });
  await cards.followUp();
  // Answers so many of the due cards, then says how many cards are left for later. After one of
  // three answers two are left, and with one for later there is still one to ask. After the second
  // answer the one card left is the one for later, and the day counts. The calls build on each
  // other, so their order matters.
  const streakAfter = async (answered: number, numLeftForLater: number) => {
    for (const item of (await cards.dueCards()).slice(0, answered)) {
      await cards.answerCard(item, { score: GOOD });
    }
    await checkFreeStreakDay("userA", numLeftForLater);
    return getCurrentStreakDays("userA");
  };
  // Nobody has practised; one card is still to be asked; the last one has just been given away.
  expect([await streakAfter(0, 3), await streakAfter(1, 1), await streakAfter(1, 1)]).toEqual([0, 0, 1]);
});

test("after the clock was set back by a day, a forgotten card still comes back soon", async () => {
  const now = Date.now();
  vi.useFakeTimers({ now: now + DAY, toFake: ["Date"] });
  const cards = await openCards();
  await deckOf(cards, 1);
  const [item] = await cards.dueCards();
  await cards.answerCard(item!, { score: GOOD });
  // The answer just given now lies a day in the future, so the time since the last answer is
  // negative.
  vi.setSystemTime(now);
  expect((await cards.previewAnswers(item!)).AGAIN.interval).toBe("10 min");
  await cards.answerCard(item!, { score: AGAIN });
  // Counted from the clock as it is now. The set clock stands still, so the 10 minutes come out
  // exactly; counted from the earlier answer it would be a day more.
  expect((item!.card.nextTime - now) / MINUTE).toBe(10);
});

test("a flight over the date line leaves out a day, and the streak goes on", async () => {
  // Set before the date below is read: a date text without an offset is taken in the local zone.
  vi.stubEnv("TZ", "Pacific/Honolulu");
  vi.useFakeTimers({ now: new Date("2026-03-15T18:00:00"), toFake: ["Date"] });
  const cards = await openCards();
  const { checkFreeStreakDay } = await import("./streaks/free_day.ts");
  const { getCurrentStreakDays, recordStreakCreditForToday } = await import("./streaks/streak_credit.ts");
  await deckOf(cards, 1);
  await recordStreakCreditForToday("userA");
  vi.stubEnv("TZ", "Pacific/Auckland");
  // In Honolulu it was 18:00 on the 15th, which is 04:00 UTC on the 16th. 09:00 on the 17th in
  // Auckland is 20:00 UTC on the 16th. Only 16 hours have passed, yet the local calendar has no
  // 16th between them.
  vi.setSystemTime(new Date("2026-03-17T09:00:00"));
  // Until checkFreeStreakDay has run, the day left out looks like a day without practice and
  // breaks the streak.
  expect(getCurrentStreakDays("userA")).toBe(0);
  await checkFreeStreakDay("userA");
  expect(getCurrentStreakDays("userA")).toBe(2);
});

test("today's cards come by turns: an exam that wants more, the decks that are studied, then the others", async () => {
  // In the evening, a card that comes back later that day has only just been answered.
  vi.useFakeTimers({ now: new Date().setHours(10), toFake: ["Date"] });
  const { createZib, dueCards, followUp, markExamGoalSatisfied, todaysCards } = await openCards();
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { scheduleByHand } = await import("./card/card_history.ts");
  const { getEndOfDay } = await import("./learning_days.ts");
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  // The deck's own line has no answer, so each deck brings exactly one card. Both carry the same
  // name, which lets a turn be read by its deck.
  const deckWithCard = async (name: string, status?: DeckStatus) => {
    const deck = await createZib("userA", { key: [name] });
    await createChildZib(deck, { key: [name], value: ["back"] }, 0);
    if (status) await deck.setDeckStatus(status);
    return deck;
  };
  const examIn = async (name: string, days: number) => {
    const deck = await deckWithCard(name);
    await makeExam(deck, days);
    return deck;
  };
  // The decks are made in the reverse of the order in which they should come, so the order in
  // which they were written can't give the right result by chance.
  await deckWithCard("other");
  const studied = await deckWithCard("studied", DeckStatus.Active);
  const late = await examIn("late exam", 9);
  const soon = await examIn("next exam", 3);
  await followUp();
  // Gives the names of the cards in this turn and the number that waits in later ones. With four
  // cards due and one shown, that number is 3.
  const turn = async (options = {}) => {
    const { cards, extraExternalCardsToFetch } = await todaysCards("userA", options);
    return [cards.map(({ q }) => q.getKeyAsString()), extraExternalCardsToFetch];
  };
  expect(await turn()).toEqual([["next exam"], 3]);
  // An exam is practised whole: what comes due later in the day takes no place among the others that are left.
  await scheduleByHand((await dueCards())[0]!.card, { nextDate: getEndOfDay().getTime() - 1000 });
  await followUp();
  expect(await turn()).toEqual([["next exam"], 3]);
  await markExamGoalSatisfied(soon._id, "goal_met", "userA");
  // The exam whose part is done steps back and its card isn't counted with the rest: the 2 are
  // "studied" and "other".
  expect(await turn()).toEqual([["late exam"], 2]);
  expect(await turn({ skippedExamIds: [soon._id, late._id] })).toEqual([["studied"], 1]);
  // What an exam has beyond its part of the day waits behind everything else.
  await markExamGoalSatisfied(late._id, "goal_met", "userA");
  expect((await turn())[0]).toEqual(["studied"]);
  const skippedPriorities = [DeckActiveStatus.InAnyExam, DeckActiveStatus.InAnyActive];
  // With exams and studied decks skipped, only the deck without a status is left, and nothing
  // waits behind it.
  expect(await turn({ skippedPriorities })).toEqual([["other"], 0]);
  // The card of "other" has never been answered, so it is a new one, and leaving out new cards
  // empties the turn.
  await coreUserSettings.newCardsMode.set("excluded");
  expect(await turn({ skippedPriorities })).toEqual([[], 0]);
  await coreUserSettings.newCardsMode.set("mix");
  // The card of the next exam was moved to the evening above. With these two moved as well,
  // "other" has the one card that is due now, and the three later ones aren't counted as waiting.
  for (const deck of [studied, late]) {
    const [item] = await deck.allCramItems();
    await scheduleByHand(item!.card, { nextDate: getEndOfDay().getTime() - 1000 });
  }
  await followUp();
  expect(await turn()).toEqual([["other"], 0]);
});

/** A deck with so many cards that are due. */
async function deckOf(cards: Awaited<ReturnType<typeof openCards>>, count: number): Promise<ZibObject> {
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const deck = await cards.createZib("userA", { key: ["deck"] });
  // One after the other, each at its own position, so the order of the fronts is fixed. A count of
  // 0 leaves a deck without cards.
  for (let i = 0; i < count; i++) await createChildZib(deck, { key: [`front ${i}`], value: ["back"] }, i);
  await cards.followUp();
  return deck;
}

test("answers, goals and exams go by the days of their own knowledge base, whichever one a window shows", async () => {
  // At one in the morning it is Tuesday here, and still Monday in the other one.
  vi.useFakeTimers({ now: new Date(2026, 2, 10, 1), toFake: ["Date"] });
  const cards = await openCards();
  const { nextDayStartsAt } = (await import("#client/settings/core_user_settings.ts")).coreUserSettings;
  const ids = await import("#client/storage/ids/current_knowledge_base.ts");
  const { failures } = await import("#client/runtime/needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  const { getDateBucket } = await import("./learning_days.ts");
  const { goalSettings } = await import("./goals/goal_settings.ts");
  const { examPlanner } = await import("./exams/exam_planner.ts");
  const { cardHeavyFunctions } = await import("./heavy_functions.ts");
  const { normalizeExamConfig } = await import("#client/records/exam_config.ts");
  // The same moment, one in the morning, falls on different days: userA's day began at midnight,
  // userB's begins at four, so there it is still Monday.
  await nextDayStartsAt.set(0, { owner: "userA" });
  await nextDayStartsAt.set(4, { owner: "userB" });
  // The window shows userB from here on, while all the work below is for userA. Code that falls
  // back on the current id would get Monday.
  ids.setCurrentKnowledgeBaseId("userB");
  expect([getDateBucket(), getDateBucket(undefined, "userA")]).toEqual(["Mon Mar 09 2026", "Tue Mar 10 2026"]);

  const deck = await cards.createZib("userA", { key: ["deck"] });
  for (const key of ["a", "b", "c"]) {
    const zib = await cards.createZib("userA", { key: [key], value: ["back"] });
    // "a" stays outside the deck, so there are cards both in the exam and beside it.
    if (key !== "a") await zib.setParent(deck, 0);
  }
  await cards.followUp();
  await cards.answerCard((await cards.dueCards())[0]!, { score: GOOD });

  const reported: unknown[] = [];
  provide(failures, { report: (error) => reported.push(error) });
  // From here on, asking for the current id without naming one is reported. The calls below have
  // to pass "userA" all the way down.
  ids.reportWhoAsksForCurrentKnowledgeBase();
  // Calls a heavy function by name, as a worker would, but in this process, so that its reports
  // end up in the list above.
  const inWorker = async (name: string, ...args: unknown[]) => (await cardHeavyFunctions[name]!())(...args);
  const examDate = new Date(2026, 2, 20, 12);
  await inWorker("saveExam", deck._id, "userA", examDate, normalizeExamConfig({}, examDate));
  await inWorker("refreshExams", "userA");
  await inWorker("computeTodaysDailyGoalRecord", "userA", "test");
  expect(await inWorker("numActionItemsInQueueSlowAsync", "userA")).toBeGreaterThan(0);
  expect((await examPlanner.schedule(deck._id, "userA")).dateBucket).toBe("Tue Mar 10 2026");
  await cards.followUp();
  expect(reported).toEqual([]);
  const { dailyGoalNested, practicedByScopeNested } = goalSettings;
  for (const setting of [dailyGoalNested, practicedByScopeNested]) {
    const keys = Object.keys(setting.getNestedDict({ owner: "userA" }) ?? {});
    // One key for Tuesday and no other: a Monday key would mean that some step went by userB's
    // day. Nothing may be written for userB either.
    expect(keys).toEqual([expect.stringContaining("Tue Mar 10 2026")]);
    expect(setting.getNestedDict({ owner: "userB" }) ?? {}).toEqual({});
  }

  // Whoever forgets the id is named, once, and answered.
  const forget = () => getDateBucket(Date.now());
  // Both calls come from the same place in the code, so a single report is expected for the two,
  // and each still gets an answer by userB's day.
  expect([forget, forget].map((ask) => ask())).toEqual(["Mon Mar 09 2026", "Mon Mar 09 2026"]);
  expect(reported).toEqual([expect.objectContaining({ stack: expect.stringContaining("getDateBucket") })]);
});

test("on the day of an exam what is due for it comes first, although today's goal has no part for it", async () => {
  // At night the learning day is still the one before.
  vi.useFakeTimers({ now: new Date().setHours(12), toFake: ["Date"] });
  const cards = await openCards();
  const { computeAndSaveTodaysTargetNumberOfItems } = await import("./todays_goal/todays_goal.ts");
  const studied = await deckOf(cards, 3);
  await studied.setDeckStatus(DeckStatus.Active);
  const exam = await deckOf(cards, 12);
  // Zero days: the exam is today, at the set time of noon.
  await makeExam(exam, 0);
  await cards.followUp();
  await computeAndSaveTodaysTargetNumberOfItems("userA");
  // The exam is in the record with a share of 0 although 12 of its cards are due, so the choice of
  // the next cards can't rest on the share alone.
  expect(cards.getTodaysDailyGoalInfo("userA")?.examGoalsByExamId).toEqual({ [exam._id]: 0 });
  const today = await cards.todaysCards("userA");
  expect([today.cardPhase, today.cards.length]).toEqual([DeckActiveStatus.InAnyExam, 12]);
});

test("the goal follows its settings within the day, and working it out again writes nothing", async () => {
  const cards = await openCards();
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const { computeAndSaveTodaysTargetNumberOfItems, getCardsTodayTarget } = await import("./todays_goal/todays_goal.ts");
  await deckOf(cards, 12);
  // 12 cards are due, but the goal starts at 10. That gap makes the change of mode below visible.
  await expect.poll(() => getCardsTodayTarget("userA")).toBe(10);
  const first = cards.getTodaysDailyGoalInfo("userA");
  await computeAndSaveTodaysTargetNumberOfItems("userA");
  // The whole record is compared, so a fresh value in any of its fields would show that it was
  // written again.
  expect(cards.getTodaysDailyGoalInfo("userA")).toEqual(first);
  // Nobody asks for a new computation here: the change of the setting alone has to lift the goal
  // to all 12.
  await coreUserSettings.activeDailyTargetMode.set("empty_all_due_each_day", { owner: "userA" });
  await expect.poll(() => getCardsTodayTarget("userA")).toBe(12);
});

test("an exam's part of the goal is done with its last due card", async () => {
  const cards = await openCards();
  const { getCardsTodayTarget } = await import("./todays_goal/todays_goal.ts");
  const deck = await deckOf(cards, 3);
  await makeExam(deck, 5);
  await expect.poll(() => getCardsTodayTarget("userA")).toBe(3);
  const [given, ...others] = await cards.dueCards();
  // Takes one of the three cards out of practice without an answer, so the exam can't reach the 3
  // it was planned with.
  await given!.q.update({ forget: true });
  await cards.followUp();
  for (const item of others) await cards.answerCard(item, { score: EASY });
  expect(cards.getPracticedByScopeForToday("userA")).toEqual({ [deck._id]: 2 });
  // Two are answered and none is left, so the exam's part sinks from 3 to the 2 that were done.
  // Otherwise it could never be completed today.
  await expect.poll(() => cards.getTodaysDailyGoalInfo("userA")?.examGoalsByExamId).toEqual({ [deck._id]: 2 });
});

test("an exam that was never planned counts for the studied deck around it, and its status wakes readers", async () => {
  const cards = await openCards();
  const { Tracker } = await import("#client/runtime/signals/tracker.ts");
  // The folder holds no card of its own. The card lies in the inner deck, so its status has to be
  // found by going up through the parents.
  const [folder, deck] = [await deckOf(cards, 0), await deckOf(cards, 1)];
  await deck.setParent(folder);
  const [item] = await cards.dueCards();
  let status: DeckActiveStatus | undefined;
  // The reader runs once now, and again when something it has read changes. The change below
  // happens on the folder, two levels above the note.
  const reader = Tracker.autorun(() => void (status = item!.q.getDeckActiveStatusRecursiveSlow()), "status");
  await folder.setDeckStatus(DeckStatus.Active);
  await expect.poll(() => status).toBe(DeckActiveStatus.InAnyActive);
  reader.stop();
  // The status alone, without the date and config that makeExam adds. The answer therefore counts
  // under "active", from the folder, and not under the deck's id.
  await deck.setDeckStatus(DeckStatus.UpcomingExam);
  expect((await cards.answerCard(item!, { score: GOOD })).practiceScopeKey).toBe("active");
});

test("a card that is learnt for the first time never shows as a step toward the goal, nor a leech as an answer", async () => {
  const cards = await openCards();
  const { markCardAsNotYetLearned } = await import("./card/need_to_learn.ts");
  const { addLeechInteraction } = await import("./card/answers.ts");
  await deckOf(cards, 1);
  const [item] = await cards.dueCards();
  const { card } = item!;
  await markCardAsNotYetLearned(card);
  const learnt = cards.answerCard(item!, { score: GOOD });
  // Read before the answer is written. An ordinary answer would show as 1 here and then drop back,
  // so the pending count has to know already that this one doesn't count.
  expect(cards.getQueueActionsTodayIncludingPending("userA")).toBe(0);
  await learnt;
  expect([card.notYetLearned, cards.getGoalCountingActionsToday("userA")]).toEqual([false, 0]);
  expect(cards.getPracticedByScopeForToday("userA")).toEqual({});
  // Once learnt, the card's answers count like others: four failures make it a leech and bring the
  // count to 4.
  for (let i = 0; i < 4; i++) await cards.answerCard(item!, { score: AGAIN });
  expect(card.isLeech()).toBe(true);
  await addLeechInteraction(card);
  // The warning is an entry in the history, but it leaves the count at 4.
  expect([card.isLeech(), cards.getGoalCountingActionsToday("userA")]).toEqual([true, 4]);
  const isLeechAfterRightAnswer = async () => {
    await cards.answerCard(item!, { score: GOOD });
    return card.isLeech();
  };
  // One right answer isn't enough to clear the leech, the second one is. The two calls run in
  // turn, so the second builds on the first.
  expect([await isLeechAfterRightAnswer(), await isLeechAfterRightAnswer()]).toEqual([true, false]);
});

test("a card whose note can't be found is no part of the day until the note is there", async () => {
  const { createZib, dueCards, followUp, getZibCollection } = await openCards();
  const { countTodaysCards } = await import("./todays_cards.ts");
  await createZib("userA", { key: ["front"], value: ["back"] });
  await followUp();
  expect(await countTodaysCards("userA")).toBe(1);
  // The card stays in its collection; just the search for its note comes back empty, as while the
  // note isn't loaded.
  const find = vi.spyOn(getZibCollection("userA"), "findManyAsync").mockResolvedValue([]);
  // The list and the count have to agree, or a queue would announce a card that it can't show.
  expect([await dueCards(), await countTodaysCards("userA")]).toEqual([[], 0]);
  find.mockRestore();
  expect(await countTodaysCards("userA")).toBe(1);
});

test("the burden of a deck is played through without changing a card", async () => {
  const cards = await openCards();
  const deck = await deckOf(cards, 2);
  // Today, in two days and eleven days after that.
  const month = await deck.cardBurdenOverNextMonth(false);
  // Both cards are played through on three days, 3 times 2 making 6 answers.
  expect([Object.values(month.totalCardsPerDay), month.totalInteractions]).toEqual([[2, 2, 2], 6]);
  // Five days leave room for today and the round in two days, which is 4 answers. The extra round
  // before the exam makes 6.
  await makeExam(deck, 5);
  // Its plan asks each card once more in the last days.
  expect((await deck.cardBurdenUntilExamDate(false)).totalInteractions).toBe(6);
  // The rounds were only calculated: the real cards have no answer in their history.
  expect((await cards.dueCards()).map(({ card }) => card.history)).toEqual([[], []]);
});

test("a line of a card of several has a preview of its own", async () => {
  const cards = await openCards();
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const zib = await cards.createZib("userA", { key: ["Colours"] });
  await (await createChildZib(zib, { key: ["red"] }, 0)).addPowerupByCode(BuiltInPowerupCode.MultiLineCard);
  await cards.followUp();
  const [item] = await cards.dueCards();
  // The ids needn't belong to real notes; the preview just looks up the score under the id it is
  // asked for.
  const subCardScores = [
    { zibId: "known", score: EASY },
    { zibId: "forgotten", score: AGAIN },
  ];
  // Previews GOOD for the whole card, but for one line of it. That line's own score decides: EASY
  // gives "8 days" and AGAIN "1 min", while a line without a score gets the 48 h that GOOD gives a
  // new card.
  const intervalOf = async (subCardId: string) =>
    (await cards.previewAnswers(item!, { subCardId, subCardScores, isFullMultiLineRep: true })).GOOD.interval;
  expect(await Promise.all(["known", "forgotten", "never asked"].map(intervalOf))).toEqual(["8 days", "1 min", "48 h"]);
});

test("an answer counts for nothing once its card is gone, and for the card that undo has brought back", async () => {
  const cards = await openCards();
  await deckOf(cards, 1);
  const [item] = await cards.dueCards();
  await item!.q.remove(RemoveReason.TEST);
  await expect(cards.answerCard(item!, { score: GOOD })).rejects.toThrow("removed");
  // The answer was refused, so it mustn't stay behind as a pending step toward the goal either.
  expect(cards.getQueueActionsTodayIncludingPending("userA")).toBe(0);

  await cards.undoHistory.undo();
  // The item was fetched before the removal and is used again, as by a queue that still shows the
  // card.
  for (const score of [AGAIN, GOOD]) await cards.answerCard(item!, { score });
  // Looks the card up afresh, since the object held here would keep its history even when the card
  // is gone; undefined means gone.
  const scores = () => item!.card.refind()?.history.map(({ score }) => score);
  expect(scores()).toEqual([AGAIN, GOOD]);
  await cards.undoHistory.redo();
  expect(scores()).toBeUndefined();
  // The answers were given between the undo and the redo, and no step of the undo history holds
  // them as its own. They still have to come back with the card.
  await cards.undoHistory.undo();
  expect(scores()).toEqual([AGAIN, GOOD]);
});

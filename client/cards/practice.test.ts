/*
 * Runs practice from note to streak against a test server with a real database. A test opens the
 * application with openCards, makes notes with createZib, and lets their cards come into being
 * through followUp or ensureCardsExistForZib before it loads the queue. It then answers cards and
 * compares history, due time, goal count and streak. The server variable is shared by the hooks
 * and openCards, so a second openCards within one test meets the data of the first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const { AGAIN, EASY, GOOD } = RepetitionScore;

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
// The clock is set back first, since a test may have replaced Date. The models close before the
// server that they were opened on stops.
afterEach(async () => {
  vi.useRealTimers();
  await closeModels();
  await server.stop();
});

/** Cards over a real database. A second call is the application after a restart. */
async function openCards() {
  const model = await openModel(server);
  const { provideCards } = await import("./provide_cards.ts");
  // Comes before the knowledge base is chosen, because the services have to be registered before
  // the first one opens.
  provideCards();
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const practice = await import("./practice.ts");
  const goals = await import("./goals/daily_goal.ts");
  return { ...model, ...practice, ...goals, followUp: waitUntilFinishedAllConsumerJobs };
}

test("a question with an answer is practised, comes back in time, and is there again after a restart", async () => {
  const first = await openCards();
  await first.createZib("userA", { key: ["Capital of France"], value: ["Paris"] });
  // A note without a value gives no card to practise, which is why the queue below holds one card
  // and no others.
  await first.createZib("userA", { key: ["a line without an answer"] });
  await first.followUp();
  const [card, ...others] = await first.loadTodaysCards("userA");
  expect([card?.q.key, others.length]).toEqual([["Capital of France"], 0]);
  const previews = await first.previewAnswers(card!);
  // The intervals stand in the order in which previewAnswers lists its grades: 1 h is for
  // TOO_EARLY, 1 min for AGAIN, 24 h for HARD, 48 h for GOOD and 8 days for EASY.
  expect(Object.values(previews).map(({ interval }) => interval)).toEqual(["1 h", "1 min", "24 h", "48 h", "8 days"]);
  await first.answerCard(card!, { score: GOOD, responseTime: 5000 });
  expect(await first.loadTodaysCards("userA")).toEqual([]);
  expect(first.getGoalCountingActionsToday("userA")).toBe(1);
  await first.flush();

  // GOOD put the card 48 h ahead, and now is read after that answer, so two days more lie just
  // past its due time. Only Date is replaced: timers keep running, and code that waits for them
  // doesn't hang.
  vi.useFakeTimers({ now: Date.now() + 2 * DAY, toFake: ["Date"] });
  const second = await openCards();
  const [again] = await second.loadTodaysCards("userA");
  expect([again?.cardId, again?.card.history.length]).toEqual([card!.cardId, 1]);
});

test("an answer can be taken back, or given anew in its place", async () => {
  const cards = await openCards();
  const { actionsCounter } = await import("./goals/daily_goal.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.loadTodaysCards("userA");
  const { card } = item!;
  // Kept from before the first answer, to compare with after the replacement and after the taking
  // back.
  const due = card.nextTime;
  // A function, so that each call reads the scores, the count of the day and the due state anew.
  // The card object stays the same and shows each change.
  const state = () => [card.history.map(({ score }) => score), actionsCounter("userA").getForToday(), card.isDue()];

  const forgotten = await cards.answerCard(item!, { score: AGAIN });
  // The card still counts as due after AGAIN, although that grade puts it a little ahead.
  expect(state()).toEqual([[AGAIN], 1, true]);
  // The new answer takes the place of the old one: the history keeps one entry, and the count
  // stays at 1 instead of rising to 2.
  const known = await cards.answerCard(item!, { score: EASY, replaces: forgotten });
  expect(state()).toEqual([[EASY], 1, false]);
  // The replacing answer is recorded against the due time from before the first answer, not
  // against the one that AGAIN had set.
  expect(card.history[0]!.scheduled).toBe(due);
  await cards.takeBackAnswer(known);
  expect(state()).toEqual([[], 0, true]);
  expect(card.nextTime).toBe(due);
});

test("without a usable scheduler nothing is written or counted", async () => {
  const cards = await openCards();
  const { createGlobalSchedulerIfDoesntExist } = await import("./schedulers/scheduler_collection.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.loadTodaysCards("userA");
  // Until now the default scheduler applied, which has no document to change, so one is created
  // first. With a retention of 1.5 the answer is then rejected.
  await (await createGlobalSchedulerIfDoesntExist("userA")).update({ targetRetention: 1.5 });
  await expect(cards.answerCard(item!, { score: GOOD })).rejects.toThrow("Target retention");
  expect([item!.card.history, cards.getQueueActionsTodayIncludingPending("userA")]).toEqual([[], 0]);
});

test("answers and recomputations that overlap keep every answer", async () => {
  const cards = await openCards();
  const { recomputeCardStatus } = await import("./card/card_history.ts");
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.ensureCardsExistForZib();
  const [item] = await cards.loadTodaysCards("userA");
  // All four start without waiting for each other. A recomputation that wrote back a history read
  // before an answer would lose that answer; both must remain, in the order of the calls.
  await Promise.all([
    recomputeCardStatus(item!.card),
    cards.answerCard(item!, { score: AGAIN }),
    recomputeCardStatus(item!.card),
    cards.answerCard(item!, { score: GOOD }),
  ]);
  expect(item!.card.history.map(({ score }) => score)).toEqual([AGAIN, GOOD]);
});

test("today's goal grows with the first cards, moves with each answer and keeps the streak", async () => {
  const cards = await openCards();
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  // provideCards doesn't register the heavy functions, so the test does it before it asks for a
  // goal.
  provide(heavyFunctionModules, (await import("./heavy_functions.ts")).cardHeavyFunctions);
  const { getCardsTodayTarget, renewSmallGoal } = await import("./todays_goal/todays_goal.ts");
  const { getCurrentStreakDays } = await import("./streaks/streak_credit.ts");
  for (const [numDue, key] of [
    [1, "a"],
    [2, "b"],
  ] as const) {
    await cards.createZib("userA", { key: [key], value: ["back"] });
    await cards.followUp();
    renewSmallGoal("userA", numDue);
    // The new goal arrives some time after renewSmallGoal was called. Waiting for it here makes
    // the goal grow step by step, from 1 to 2.
    await expect.poll(() => getCardsTodayTarget("userA")).toBe(numDue);
  }
  const state = () => [
    getCardsTodayTarget("userA"),
    cards.getTodaysDailyGoalProgressIncludingPending("userA")?.progress,
    getCurrentStreakDays("userA"),
  ];
  expect(state()).toEqual([2, 0, 0]);
  const items = await cards.loadTodaysCards("userA");
  // Not awaited at first: progress includes pending answers and rises to 1 at once, while the
  // streak stays at 0 until the answer is finished.
  const answered = cards.answerCard(items[0]!, { score: GOOD });
  expect(state()).toEqual([2, 1, 0]);
  await answered;
  // What the streak asks for stays as it was first found.
  expect(state()).toEqual([2, 1, 1]);
  await cards.answerCard(items[1]!, { score: EASY });
  expect(state()).toEqual([2, 2, 1]);
});

test("whoever has done all that is due has done enough for the streak", async () => {
  const cards = await openCards();
  const { checkFreeStreakDay } = await import("./streaks/free_day.ts");
  const { getCurrentStreakDays } = await import("./streaks/streak_credit.ts");
  for (const key of ["a", "b"]) await cards.createZib("userA", { key: [key], value: ["back"] });
  await cards.followUp();
  // The calls add up, as each loads what is still due and answers that many from the front. With
  // two cards, 0, 1 and 1 mean none, one and both answered, and only the last earns the day.
  const streakAfter = async (answered: number) => {
    for (const item of (await cards.loadTodaysCards("userA")).slice(0, answered)) {
      await cards.answerCard(item, { score: GOOD });
    }
    await checkFreeStreakDay("userA");
    return getCurrentStreakDays("userA");
  };
  expect([await streakAfter(0), await streakAfter(1), await streakAfter(1)]).toEqual([0, 0, 1]);
});

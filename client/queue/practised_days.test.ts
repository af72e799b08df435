/*
 * Exercises the practice queue from the outside: how it hands out cards and slides, and what a day
 * of practice leaves behind in decks, exams, goals and streaks. A test writes notes through
 * openPractice, opens a queue on them, takes cards with next() and scores them with answer(). When
 * next() gives undefined, queue.currentCard tells whether a slide such as PrivateCards or
 * ExtraNewCards stands there instead, so it is read after next() has been awaited. Effects that
 * arrive later than the answer are awaited with expect.poll. Goals and limits are put into the
 * settings directly, under today's date bucket.
 */
import { expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { answer, answersTo, openPractice, questionOf, withDatabaseForEachTest } from "./test_practice.ts";

const { CardCluster, Deck } = BuiltInPowerupCode;
const { AGAIN, GOOD, TOO_EARLY } = RepetitionScore;

withDatabaseForEachTest();

test("the queue of a phone hands over what was answered there, and the card that it shows", async () => {
  const { open, write } = await openPractice();
  const [answered, shown] = [await write("answered", "there"), await write("shown", "there")];
  const cardOf = async (zib: ZibObject) => (await zib.getCards())[0]!;
  const { provide } = await import("#libs/shared/service.ts");
  const { nativeQueue } = await import("./practice/needs.ts");
  await answered.ensureCardsExistForZib();
  await shown.ensureCardsExistForZib();
  const [{ _id: cardId }, { _id: firstCardId }] = [await cardOf(answered), await cardOf(shown)];
  // Records the calls to the shell in order, because the order is what is checked: freeze, then
  // page switch and forgetting, then unfreeze.
  const steps: unknown[] = [];
  const times = { responseTime: 900, revealTime: 400 };
  // The shell has to be in place before open(), since the handoff runs while the queue starts.
  // provide returns the function that withdraws it again.
  const takeBack = provide(nativeQueue, {
    shell: {
      isInFront: () => true,
      setNativeQueueHandoffInteractionFrozen: async (isFrozen) => void steps.push(isFrozen),
      // The same card is reported twice, first GOOD and then AGAIN. Further down, one id is
      // forgotten and one history entry with GOOD is expected, so the repeated report adds no
      // second answer.
      getNativeQueueHandoffState: async () => ({
        currentCard: { firstCardId, answerRevealed: true },
        finishedCards: [GOOD, AGAIN].map((score) => ({ cardId, score, ...times })),
      }),
      switchToPage: async () => void steps.push("page"),
      forgetFinishedCards: async (ids) => void steps.push(ids),
    },
  });
  const { next, queue } = open();
  // The unfreezing comes last, so a final false means that the handoff is through. Withdrawing the
  // shell earlier could cut it off halfway.
  await expect.poll(() => steps.at(-1)).toBe(false);
  takeBack();
  expect([steps[0], steps[3]]).toEqual([true, false]);
  // Whichever is quicker.
  expect(steps.slice(1, 3)).toEqual(expect.arrayContaining(["page", [cardId]]));
  // The phone had already turned this card over, and it arrives here with its answer open instead
  // of being asked afresh.
  expect((await next())!.revealedAnswer).toBe(true);
  expect(queue.allCardsInQueue().map((item) => item.cardId)).toEqual([firstCardId]);
  // toMatchObject compares the length of arrays too, so a second entry for the AGAIN would fail
  // here.
  expect((await cardOf(answered)).history).toMatchObject([{ score: GOOD, metadata: { fromNativeMobile: true } }]);
});

test("the card on screen when the application ended comes first after the next start", async () => {
  const { flush, open, write } = await openPractice();
  // Twelve notes leave eleven unanswered at the second start, so the interrupted card has to be
  // picked out from among many others.
  for (let i = 0; i < 12; i++) await write(`question ${i}`, "answer");
  const { next } = open();
  answer(await next(), GOOD);
  const interrupted = questionOf(await next());
  const { createSetting } = await import("#client/settings/setting_definition.ts");
  const seenCards = createSetting<unknown[]>({ key: "recentlySeenCardsTuples", syncType: "Sync" });
  // Two cards were handed out, the answered one and the one still on screen. Both must have
  // reached the setting before flush() writes things away, or the next start could not know about
  // the second.
  await expect.poll(() => seenCards.getObject()?.value).toHaveLength(2);
  await flush();
  const afterStart = await openPractice();
  expect(questionOf(await afterStart.open().next())).toBe(interrupted);
});

test("private cards stay unseen until the user asks for them", async () => {
  const { open, writeDeck } = await openPractice();
  await (await writeDeck("secret")).setIsPrivate(true);
  const { next, queue } = open();
  // The elements are evaluated from left to right: next() is awaited first, and only then does
  // currentCard hold the slide that took the place of a card.
  expect([await next(), queue.currentCard]).toEqual([undefined, { QueueType: "PrivateCards", numCards: 1 }]);
});

test("a deck that is practised to its end keeps when that was, and that nothing is due", async () => {
  const { open, writeDeck } = await openPractice();
  const { recentlyPracticedFolders } = await import("./practice/controller/deck_practice.ts");
  const deck = await writeDeck("a", "b");
  const due = open({ subQueueId: deck._id });
  answer(await due.next(), GOOD);
  // The counter follows the answer with a delay. Waiting for 1 makes sure that the first of the
  // two cards has been counted before the second is answered.
  await expect.poll(() => deck.cards_in_queue_in_deck).toBe(1);
  answer(await due.next(), GOOD);
  await expect.poll(() => deck.deckNextPracticeTimeCached()).toBeGreaterThan(Date.now());
  // With both cards answered nothing is left in the queue of the deck, and the deck appears once
  // among those recently practised.
  expect([deck.cards_in_queue_in_deck, recentlyPracticedFolders.get()]).toEqual([0, [deck._id]]);

  // Taken out before the next run, because the deck object changes in place and would otherwise be
  // compared with itself.
  const { lastPracticed } = deck;
  // In all mode the deck gives out cards although none is due. One answer is enough to move
  // lastPracticed on, while the number of due cards stays 0.
  answer(await open({ subQueueId: deck._id, subQueueAllMode: true }).next(), GOOD);
  await expect.poll(() => deck.lastPracticed).toBeGreaterThan(lastPracticed!);
  expect(deck.cards_in_queue_in_deck).toBe(0);
});

test("a run through a whole deck asks what was skipped at its end, and goes on where it was left", async () => {
  const { open, writeDeck } = await openPractice();
  const props = { subQueueId: (await writeDeck("a", "b", "c"))._id, subQueueAllMode: true, showInOrder: true };
  const first = open(props);
  const skipped = await first.next();
  skipped.skip();
  answer(await first.next(), GOOD);
  // Skipping "a" puts it behind "c", while "b" is gone because it was answered.
  expect(first.queue.allCardsInQueue().map(({ q }) => q.key)).toEqual([["c"], ["a"]]);
  await first.queue.answers.settled();
  expect(answersTo(skipped)).toEqual([TOO_EARLY]);
  first.close();
  // A run without SRS starts at "a" again and is then at "b", which the real run has already
  // answered. What is answered here must not count as progress of the real run.
  const trial = open({ ...props, noSRS: true });
  answer(await trial.next(), GOOD);
  expect(questionOf(await trial.next())).toBe("b");
  trial.close();
  const run = async () => {
    const { next } = open(props);
    let seen = "";
    for (let card = await next(); card; card = await next()) {
      seen += questionOf(card);
      answer(card, GOOD);
    }
    return seen;
  };
  // The first run still owes "a", which was skipped, and "c"; "b" was done before. That completes
  // the round, so the second run starts over with all three.
  expect([await run(), await run()]).toEqual(["ac", "abc"]);
});

test("an exam has had its day when only cards are left that others have given away", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { getExamIdsSatisfiedToday, hasExamGoalSatisfiedForReasonToday } = await import(
    "#client/cards/goals/daily_goal.ts"
  );
  const { makeNestedCounterKey } = await import("#client/cards/goals/day_keys.ts");
  const { getDateBucket } = await import("#client/cards/learning_days.ts");
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const exam = await write("Anatomy");
  // Practised in both directions, this note makes two cards, and answering one gives the other
  // away for today.
  await createChildZib(exam, { key: ["Femur"], value: ["Thigh bone"], enableBackSR: true }, 0);
  await exam.setDeckStatus(DeckStatus.UpcomingExam);
  const date = new Date(Date.now() + 9 * 86_400_000).toISOString();
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, date);
  await exam.setExamConfig({ version: 2 });
  // The goal asks for two exam cards, but after one answer the second is held back. The goal can
  // therefore not be reached today, and the exam has to count as satisfied in another way.
  const goal = { totalGoal: 2, examGoalsByExamId: { [exam._id]: 2 } };
  await coreUserSettings.dailyGoalNested.setNested(makeNestedCounterKey(getDateBucket(), "device"), goal);
  const card = await open().next();
  expect([card.item.examDeck, getExamIdsSatisfiedToday("userA").size]).toEqual([exam, 0]);
  answer(card, GOOD);
  await expect.poll(() => [...getExamIdsSatisfiedToday("userA")]).toEqual([exam._id]);
  const reasons = (["buried", "goal_met"] as const).map((reason) =>
    hasExamGoalSatisfiedForReasonToday(reason, "userA"),
  );
  // One of two is answered, so the goal is not met. What satisfies the exam is that the rest is
  // buried.
  expect(reasons).toEqual([true, false]);
});

/** In a month, on so many new cards. Today's goal is not known yet. */
async function openPracticeWithExam(numCards: number) {
  const practice = await openPractice();
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  // Provides the heavy card functions straight from their module, before the exam is written and a
  // queue is opened.
  provide(heavyFunctionModules, (await import("#client/cards/heavy_functions.ts")).cardHeavyFunctions);
  const exam = await practice.write("Anatomy");
  for (let i = 0; i < numCards; i++)
    await practice.createChildZib(exam, { key: [`Bone ${i}`], value: ["Where it is"] }, i);
  await exam.setDeckStatus(DeckStatus.UpcomingExam);
  const date = new Date(Date.now() + 30 * 86_400_000).toISOString();
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, date);
  await exam.setExamConfig({ version: 2 });
  // A card outside the exam, so that tests can tell what remains once the exam is done or left.
  await practice.write("Capital of Spain", "Madrid");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  // The writes above leave jobs behind. Waiting for them keeps a queue from opening on a
  // half-processed state.
  await waitUntilFinishedAllConsumerJobs();
  return { ...practice, exam };
}

test("an exam asks its part of the day, also before today's goal was known, and no more of it while that waits", async () => {
  const { exam, open } = await openPracticeWithExam(24);
  const network = new EventTarget();
  // Listeners that open() adds to the global object land on this private target, so that the test
  // can send "online" itself. The method is bound because EventTarget needs its own object as
  // this.
  vi.stubGlobal("addEventListener", network.addEventListener.bind(network));
  const { next, queue } = open();
  vi.unstubAllGlobals();
  await next();
  const { getExamGoalsByExamIdForToday } = await import("#client/cards/goals/daily_goal.ts");
  const part = getExamGoalsByExamIdForToday("userA")[exam._id];
  // If the part were all 24 cards, the loop below could not tell a queue that keeps to the part
  // from one that runs through the whole exam.
  expect(part).toBeLessThan(24);
  // A good moment to look whether there are others.
  network.dispatchEvent(new Event("online"));
  let numAsked = 0;
  // The card from the first next() was never answered, so it is not counted apart: the number of
  // rounds has to equal the part exactly, even after the "online" event.
  for (let card = await next(); card; card = await next()) {
    numAsked++;
    answer(card, GOOD);
  }
  expect([numAsked, queue.currentCard]).toEqual([part, { QueueType: "EndExamPractice" }]);
});

test("what comes along with an exam's cards belongs to the exam too, and goes when it is left for today", async () => {
  const { exam, open } = await openPracticeWithExam(24);
  const { leaveExamForToday } = await import("#client/cards/goals/practice_limits.ts");
  // As a cluster the exam brings its whole branch along, so 24 cards are in the queue at once,
  // more than a day's part.
  await exam.addPowerupByCode(CardCluster);
  const { next, queue } = open();
  await next();
  expect(queue.allCardsInQueue().map(({ examDeck }) => examDeck?._id)).toEqual(Array(24).fill(exam._id));
  await leaveExamForToday(exam._id, "userA");
  // leaveExamForToday settles the matter for the day; this call takes the cards out of the queue
  // that is already open.
  queue.removeCardsOfExam(exam._id);
  expect(questionOf(await next())).toBe("Capital of Spain");
});

test("beside exams the day's goal names what it still counts on, as far as it is due", async () => {
  const { exam } = await openPracticeWithExam(1);
  const { countWaitingBesideExams } = await import("./goal/todays_count.ts");
  const { makeNestedCounterKey } = await import("#client/cards/goals/day_keys.ts");
  const { getDateBucket } = await import("#client/cards/learning_days.ts");
  const { goalSettings } = await import("#client/cards/goals/goal_settings.ts");
  const setGoal = (examGoalsByExamId: Record<string, number>) => {
    const goal = { totalGoal: 5, activeGoal: 1, nonActiveGoal: 3, examGoalsByExamId, computedAt: Date.now() };
    return goalSettings.dailyGoalNested.setNested(makeNestedCounterKey(getDateBucket(), "device"), goal);
  };
  await setGoal({ [exam._id]: 1 });
  // Besides the exam the goal counts on 1 + 3 cards, but just one such card is waiting, "Capital
  // of Spain", so the result is 1 and not 4.
  await expect.poll(() => countWaitingBesideExams("userA")).toBe(1);
  await setGoal({});
  // Without a part for an exam there is nothing to stand beside, and the count is 0 although the
  // same card is still due.
  expect(countWaitingBesideExams("userA")).toBe(0);
});

// With an active part of 0 the display falls back on the deck's own 2 due cards. With 8 it shows
// that shared part as the target, although this deck has no more than 2 cards.
test.each([
  [0, "due", 2],
  [8, "active", 8],
])(
  "where all studied decks have a part of %i cards today, one of them counts towards that, or its own cards",
  async (activeGoal, goalKind, goalTarget) => {
    const { writeDeck } = await openPractice();
    const { getQueueGoalDisplay } = await import("./goal/queue_goal.ts");
    const { makeNestedCounterKey } = await import("#client/cards/goals/day_keys.ts");
    const { getDateBucket } = await import("#client/cards/learning_days.ts");
    const { goalSettings } = await import("#client/cards/goals/goal_settings.ts");
    const deck = await writeDeck("a", "b");
    await deck.setDeckStatus(DeckStatus.Active);
    const goal = { totalGoal: 9, activeGoal, computedAt: Date.now() };
    await goalSettings.dailyGoalNested.setNested(makeNestedCounterKey(getDateBucket(), "device"), goal);
    const display = getQueueGoalDisplay({ knowledgeBaseId: "userA", subQueueId: deck._id, numberOfCards: 2 });
    expect(display).toMatchObject({ goalKind, goalTarget });
  },
);

test("after the day's new cards the user is asked about more, and whoever wants none gets none until tomorrow", async () => {
  const { open, write } = await openPractice();
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const { countTodaysCards } = await import("#client/cards/todays_cards.ts");
  await coreUserSettings.newCardsPerDay.set(2);
  for (const front of ["a", "b", "c", "d", "e"]) await write(front, "answer");
  const { next, queue } = open();
  const first = await next();
  // Forgotten and asked again it counts once.
  answer(first, AGAIN);
  answer(await next(), GOOD);
  answer(await next(), GOOD);
  await next();
  // Three answers were given, but to two different notes, which uses up the limit of 2. Of five
  // notes, three are left to offer.
  expect(queue.currentCard).toEqual({ QueueType: "ExtraNewCards", numCards: 3 });
  await expect.poll(() => countTodaysCards("userA")).toBe(0);
  queue.answerAboutExtraCards(false);
  expect([await next(), queue.currentCard]).toEqual([undefined, undefined]);
  // Loading the items anew must not bring the question back once it was declined.
  await queue.queueLoader.refreshItems();
  expect([await next(), queue.currentCard]).toEqual([undefined, undefined]);
  await coreUserSettings.declinedExtraNewCardsDate.set("");
  // Whoever wants none at all is not even asked.
  await coreUserSettings.newCardsMode.set("excluded");
  const none = open();
  expect([await none.next(), none.queue.currentCard, await countTodaysCards("userA")]).toEqual([
    undefined,
    undefined,
    0,
  ]);
  none.close();
  await coreUserSettings.newCardsMode.set("mix");
  const again = open();
  await again.next();
  again.queue.answerAboutExtraCards(true);
  expect((await again.next())?.item.q.key).toBeDefined();
  await write("f", "answer");
  await coreUserSettings.newCardsPerDay.set(9);
  // Six notes are written by now and two were studied. The four that remain fit into a limit of 9.
  await expect.poll(() => countTodaysCards("userA")).toBe(4);
});

test("cards that were left for later take no room of the new ones that the user wants besides", async () => {
  const { open, write } = await openPractice();
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  await coreUserSettings.newCardsPerDay.set(1);
  // Twelve gaps with ids of their own make twelve cards of one note, which give each other away.
  await write(Array.from({ length: 12 }, (_, index) => ({ i: "m" as const, text: `${index} `, cId: `gap${index}` })));
  const { next, queue } = open();
  answer(await next(), GOOD);
  // Of two new notes, either may come first.
  await write("other", "answer");
  await next();
  queue.answerAboutExtraCards(true);
  // Eleven gaps and "other" are still new, twelve cards together. Ten are held back on this slide,
  // and the slide that follows it offers the remaining two.
  expect([await next(), queue.currentCard]).toEqual([undefined, { QueueType: "PracticeBuried", numCards: 10 }]);
  queue.leaveSlide();
  expect([await next(), queue.currentCard]).toEqual([undefined, { QueueType: "ExtraNewCards", numCards: 2 }]);
  queue.answerAboutExtraCards(true);
  // The leftover gaps wait for later, so the second yes must lead to "other" and not be used up by
  // them.
  expect(questionOf((await next())!)).toBe("other");
});

test("an exam that is left for today is no part of the day, and earns nothing by itself", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { countTodaysCards } = await import("#client/cards/todays_cards.ts");
  const { checkFreeStreakDay } = await import("#client/cards/streaks/free_day.ts");
  const { isStreakCreditedOn } = await import("#client/cards/streaks/streak_credit.ts");
  const { getDateBucket } = await import("#client/cards/learning_days.ts");
  const { goalSettings } = await import("#client/cards/goals/goal_settings.ts");
  const { leaveExamForToday } = await import("#client/cards/goals/practice_limits.ts");
  const exam = await write("Anatomy");
  await createChildZib(exam, { key: ["Femur"], value: ["Thigh bone"] }, 0);
  await exam.setDeckStatus(DeckStatus.UpcomingExam);
  const date = new Date(Date.now() + 9 * 86_400_000).toISOString();
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, date);
  await exam.setExamConfig({ version: 2 });
  // Yesterday is entered as a kept day, so today follows on a running chain.
  await goalSettings.dailyDontBreakTheChainNested.setNested(getDateBucket(Date.now() - 86_400_000), true);
  await open().next();
  await expect.poll(() => countTodaysCards("userA")).toBe(1);
  await leaveExamForToday(exam._id, "userA");
  expect(await countTodaysCards("userA")).toBe(0);
  await checkFreeStreakDay("userA");
  // The day is empty merely because the exam was left, and that earns no credit.
  expect(isStreakCreditedOn(getDateBucket(), "userA")).toBe(false);

  await write("Capital of Spain", "Madrid");
  const { next } = open();
  const card = await next();
  expect(questionOf(card)).toBe("Capital of Spain");
  answer(card, GOOD);
  // The exam's card stays away from the new queue as well. Once the one other card is answered,
  // the same check as before does credit the day.
  expect(await next()).toBeUndefined();
  await checkFreeStreakDay("userA");
  expect(isStreakCreditedOn(getDateBucket(), "userA")).toBe(true);
});

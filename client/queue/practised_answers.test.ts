/*
 * Runs whole practices against a test database and checks what the user meets and what is
 * recorded. Most tests write some notes, open a queue over them, take cards with next and answer
 * them, then compare the card's state with its stored history. Where an AI takes part, a fake
 * grader is provided first, so that a test decides when a verdict comes and what it says. Answers
 * are stored in the background, hence the polling and the waits for settled before reading
 * history.
 */
import { expect, test, vi } from "vitest";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { SetCard } from "./practice/card/set_card.ts";
import { answer, answersTo, openPractice, questionOf, statesOf, withDatabaseForEachTest } from "./test_practice.ts";

const { AGAIN, EASY, GOOD, VIEWED_AS_LEECH } = RepetitionScore;

// Has to run at the top level, before the tests, so that it covers each of them.
withDatabaseForEachTest();

test("an AI judges what the texts leave open: late verdicts are dropped, and who knows better is remembered", async () => {
  const { open, write } = await openPractice();
  // One card for each case: a verdict that comes too late, one that the user accepts, and one that
  // the user overrules.
  for (const key of ["one", "two", "three"]) await write(key, "the whole answer");
  const { provide } = await import("#libs/shared/service.ts");
  const { answerGrader } = await import("./practice/needs.ts");
  const { queueSettings } = await import("./queue_settings.ts");
  await queueSettings.typeInAnswerFuzziness.set("ai");
  await queueSettings.queueTypeAnswer.set(true);
  // Verdicts are kept in the order of the requests. As each card sends one, index 0 belongs to the
  // first card, 1 to the second and 2 to the third.
  const verdicts: ((choice: string) => void)[] = [];
  provide(answerGrader, {
    isOffered: () => true,
    grade: (_answer, onVerdict) =>
      new Promise((resolve) => {
        // A request stays open until the test calls this, which delivers the verdict and only then
        // ends the request.
        verdicts.push((choice) => {
          onVerdict({ choice });
          resolve();
        });
      }),
  });
  const { next } = open();

  const first = await next();
  first.checkTypedAnswer(["something else"]);
  first.goOn();
  // Going on while the verdict is pending neither ends the check nor records a grade.
  expect([first.typedAnswer?.isChecking, answersTo(first)]).toEqual([true, []]);
  // Grading by hand doesn't wait for the AI, which leaves the first request open while the second
  // card is asked.
  first.answerCard(GOOD);
  const second = await next();
  second.checkTypedAnswer(["in other words"]);
  // This verdict is for the first card, already left. The second must still be checking, or the
  // late answer would have been taken for its own.
  verdicts[0]!("WRONG");
  expect(second.typedAnswer?.isChecking).toBe(true);
  verdicts[1]!("COMPLETE");
  expect([second.typedAnswer?.isChecking, second.proposedGrade]).toEqual([undefined, GOOD]);
  second.answerCard(GOOD);
  const third = await next();
  third.checkTypedAnswer(["my own words"]);
  verdicts[2]!("WRONG");
  expect(third.proposedGrade).toBe(AGAIN);
  // The AI proposed AGAIN and the user grades EASY, so the history keeps the typed text with
  // userSaysRight set to true.
  third.answerCard(EASY);
  await expect.poll(() => third.item.card.history.length).toBe(1);
  expect(third.item.card.history[0]!.aiGradeOverride).toMatchObject({
    studentAnswer: "my own words",
    userSaysRight: true,
  });
  // The second card was graded just as the AI proposed, so there is nothing to remember as an
  // override.
  expect(second.item.card.history[0]!.aiGradeOverride).toBeUndefined();
});

test("no AI gets a private line of an answer, nor one that names a private note", async () => {
  const { addLines, open, write } = await openPractice();
  const { provide } = await import("#libs/shared/service.ts");
  const { answerGrader } = await import("./practice/needs.ts");
  const { queueSettings } = await import("./queue_settings.ts");
  await queueSettings.typeInAnswerFuzziness.set("ai");
  await queueSettings.queueTypeAnswer.set(true);
  const sent: string[] = [];
  // Collects the right answer of each line that would go out, and gives no verdict.
  provide(answerGrader, { isOffered: () => true, grade: async ({ line }) => void sent.push(line.correct) });
  const question = await write("Signs");
  const [secret] = await addLines(question, ["Zebra stripes", "Fever", "Like "]);
  await secret!.setIsPrivate(true);
  const naming = (await question.childrenZibAsync()).at(-1)!;
  // The third line now holds a reference to the private one. Its own text is harmless, but the
  // name of the private note would come along with it.
  await naming.update({ key: ["Like ", { i: "q", _id: secret!._id }] });
  const card = await open().next();
  card.checkTypedAnswer(["spots", "heat", "horses"]);
  // The check must be over first, or a line sent late would escape the comparison below.
  await expect.poll(() => card.typedAnswer?.isChecking).toBeFalsy();
  // Of three typed lines one goes out: the first is private and the third names it.
  expect(sent).toEqual(["Fever"]);
  // Backwards the lines are the question, which goes along with the answer.
  const { askedFaceOf } = await import("./practice/card/asked_face.ts");
  // The private line comes first among the notes, yet the text begins with "Fever", so it was left
  // out of the question as well.
  expect(askedFaceOf({ cardType: "b", q: question }).question[0]!.text.slice(0, 2)).toEqual(["Fever", ", "]);
});

test("what is to be edited later outlasts the way back, which takes the mark away", async () => {
  const { open, write } = await openPractice();
  const zib = await write("Battle of Hastings", "1067");
  const { tagAsEditLater } = await import("./practice/card/card_actions.ts");
  const { laterMessageOf } = await import("#client/editor/outline/notes/zib_look.ts");
  const { next, queue } = open();
  // Tagging also moves the queue on, and the message is passed just this once.
  await tagAsEditLater((await next()).item, queue, ["It was 1066."]);
  queue.backHistory.back();
  const { item } = await next();
  expect(laterMessageOf(zib)).toBeFalsy();
  // No message is given this time. The earlier one has to come back, although going back had
  // removed the mark from the note.
  await tagAsEditLater(item, queue);
  await expect.poll(() => laterMessageOf(zib)).toBe("It was 1066.");
});

test("who contradicts an AI is heard, and a verdict changes the marks of lines until the user has", async () => {
  const { addLines, open, write } = await openPractice();
  const { provide } = await import("#libs/shared/service.ts");
  const { answerGrader } = await import("./practice/needs.ts");
  const { queueSettings } = await import("./queue_settings.ts");
  await queueSettings.queueTypeAnswer.set(true);
  const asked: { saidRight?: boolean; judge(choice: string): void }[] = [];
  provide(answerGrader, {
    isOffered: () => true,
    async grade({ pendingOverride }, onVerdict) {
      asked.push({ saidRight: pendingOverride?.userSaysRight, judge: (choice) => onVerdict({ choice }) });
      // The request never ends by itself, so that the test can pass verdicts through judge at any
      // later point.
      await new Promise(() => {});
    },
  });
  await write("Powerhouse", "Mitochondrion");
  const card = await open().next();
  card.checkTypedAnswer(["power station"]);
  // Before goByMeaning the texts alone are compared: the answer counts as wrong and no request is
  // made.
  expect([card.proposedGrade, asked.length]).toEqual([AGAIN, 0]);
  // Later answers are judged so too.
  card.typedGrading.goByMeaning();
  asked[0]!.judge("WRONG");
  card.typedGrading.correctAi("It is the same.");
  // Contradicting starts a second request, which tells the grader that the user claims to be
  // right, and the card is checking again.
  expect([card.typedAnswer?.isChecking, asked[1]!.saidRight]).toEqual([true, true]);
  asked[1]!.judge("COMPLETE");
  expect(card.proposedGrade).toBe(GOOD);
  card.answerCard(GOOD);
  await expect.poll(() => card.item.card.history[0]?.aiGradeOverride).toMatchObject({ explanation: "It is the same." });

  await addLines(await write("Organelles"), ["Nucleus", "Mitochondrion", "Chloroplast"]);
  const set = await open().next<SetCard>();
  set.checkTypedAnswer(["Nucleus", "the power station", "the green one"]);
  // "Nucleus" matches by its text and needs no AI. The two other lines send one request each,
  // which makes four with the two from the first card.
  expect([statesOf(set), asked.length]).toEqual(["answered forgotten forgotten", 4]);
  asked[2]!.judge("COMPLETE");
  expect(statesOf(set)).toBe("answered answered forgotten");
  // The user marks the first line as forgotten by hand. From here on verdicts must not touch the
  // marks, so the COMPLETE for the third line below changes nothing.
  set.toggleWrongSubId(set.askedLines[0]!.zib._id);
  asked[3]!.judge("COMPLETE");
  expect(statesOf(set)).toBe("forgotten answered forgotten");
});

test("a card that was forgotten too often is looked at once, and stays due when it was", async () => {
  const { open, write } = await openPractice();
  await write("Capital of Australia", "Canberra");
  const { next, queue } = open();
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  await coreUserSettings.leechThreshold.set(2);
  const seen: (string | undefined)[] = [];
  let due = 0;
  // With a threshold of 2 the rounds go: forgotten, forgotten, the slide for a struggling card,
  // then the card again.
  for (let i = 0; i < 4; i++) {
    const card = await next();
    seen.push(queue.currentCard?.QueueType);
    // On the slide next yields no card. Showing it is enough to record VIEWED_AS_LEECH, but the
    // time when the card is due must stay what the last answer made it.
    if (!card) {
      await expect.poll(() => queue.allCardsInQueue()[0]?.card.history.at(-1)?.score).toBe(VIEWED_AS_LEECH);
      expect(queue.allCardsInQueue()[0]!.card.nextTime).toBe(due);
      queue.leaveSlide();
      continue;
    }
    answer(card, AGAIN);
    // The next time is known once the answer has been stored, so it can't be read before this.
    await queue.answers.settled();
    due = card.item.card.nextTime;
  }
  expect(seen.map((type) => type === "Leech")).toEqual([false, false, true, false]);
});

test("a grade shows the answer first, and counts once however often it is pressed", async () => {
  const { open, write } = await openPractice();
  await write("Capital of France", "Paris");
  const { next } = open();
  const card = await next();
  card.answerCard(AGAIN);
  // A grade on a hidden answer just reveals it and opens the screen for forgotten cards; nothing
  // is recorded yet.
  expect([card.revealedAnswer, card.inForgotModeScreen, answersTo(card)]).toEqual([true, true, []]);
  card.goOn();
  card.goOn();
  // The first goOn has already given the grade. The second one and this GOOD come too late, and
  // the history holds a single AGAIN.
  card.answerCard(GOOD);
  expect([(await next()).revealedAnswer, answersTo(card)]).toEqual([false, [AGAIN]]);
});

test("who has looked elsewhere finds what was half typed, and the way back to the answer before", async () => {
  const { open, writeDeck } = await openPractice();
  const { _id: subQueueId } = await writeDeck("one", "two");
  const first = open({ subQueueId });
  answer(await first.next(), AGAIN);
  const { item } = await first.next();
  // Until a card is answered next returns the same one, so this text belongs to the item taken
  // just above.
  (await first.next()).textsBeingTyped = ["ba"];
  first.close();
  const second = open({ subQueueId });
  const card = await second.next();
  expect([card.item.cardId, card.textsBeingTyped]).toEqual([item.cardId, ["ba"]]);
  second.queue.backHistory.back();
  expect((await second.next()).earlierGrade).toBe(AGAIN);
  second.close();
  const { next, queue } = open({ subQueueId });
  // The second practice was closed while standing on the earlier card, yet the third opens at the
  // card that is still to be answered.
  expect((await next()).item.cardId).toBe(item.cardId);
  queue.backHistory.back();
  const before = await next();
  expect(before.earlierGrade).toBe(AGAIN);
  before.answerCard(GOOD);
  await queue.answers.settled();
  // The new grade replaces the AGAIN of the first practice instead of being added to it.
  expect(answersTo(before)).toEqual([GOOD]);
});

test("what was half typed says nothing any more once the field for it is switched off", async () => {
  const { open, write } = await openPractice();
  const { queueSettings } = await import("./queue_settings.ts");
  await write("Capital of France", "Paris");
  const card = await open().next();
  // The same wrong text is left in the field both times. With typing on it leads to AGAIN; with
  // typing off it is ignored and GOOD is proposed.
  for (const [isTyped, grade] of [
    [true, AGAIN],
    [false, GOOD],
  ] as const) {
    await queueSettings.queueTypeAnswer.set(isTyped);
    card.textsBeingTyped = ["Ro"];
    card.goOn();
    expect([card.revealedAnswer, card.proposedGrade]).toEqual([true, grade]);
    // Hides the answer again, so that the second round starts as the first did.
    card.unrevealAnswer();
  }
});

test("a line that is no longer practised comes back with the clozes that it had", async () => {
  const { open, write } = await openPractice();
  const { setCurrentZibForget } = await import("./practice/card/card_actions.ts");
  const clozes = ["1", "2"].map((cId) => ({ i: "m", text: `word ${cId}`, cId }) as const);
  const zib = await write(clozes);
  await zib.setClozeIdEnabled("2", false);
  const { next, queue } = open();
  await setCurrentZibForget((await next()).item, queue);
  // Taking the line out of practice switches off all its cards, also the cloze "1" that was on.
  expect([await next(), zib.cardTypesInZibForActiveNextTime()]).toEqual([undefined, []]);
  queue.backHistory.back();
  const card = await next();
  // The way back restores exactly the state before: "1" is on and "2" stays off.
  expect([card.item.cardType, zib.cardTypesInZibForActiveNextTime()]).toEqual(["1", ["1"]]);
  // Weeks later, in the notes, nobody knows any more which were on.
  await setCurrentZibForget(card.item, queue);
  // Put back from the notes after setCurrentZibForget, the line gets both clozes. In the second
  // half, where setForgetForFrontBack itself took it out, "2" remains off.
  await zib.setForgetForFrontBack(false);
  expect(zib.cardTypesInZibForActiveNextTime().toSorted()).toEqual(["1", "2"]);
  await zib.setClozeIdEnabled("2", false);
  await zib.setForgetForFrontBack(true);
  await zib.setForgetForFrontBack(false);
  expect(zib.cardTypesInZibForActiveNextTime()).toEqual(["1"]);
});

test("a card that could not be taken out of practice is not said to be, and comes again", async () => {
  const { getZibCollection, open, write } = await openPractice();
  const { toggleCurrentCardPractice } = await import("./practice/card/card_actions.ts");
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  await write("front", "back");
  const { next, queue } = open();
  const { item } = await next();
  // Fails the next update alone, so what is written after it works as usual.
  vi.spyOn(getZibCollection("userA"), "update").mockRejectedValueOnce(new TypeError("fault"));
  // The failure must not reach the caller: the one toast that appears is the error, with no
  // message of success beside it.
  await toggleCurrentCardPractice(item, queue);
  expect(shownToasts.getNonReactive().map(({ kind }) => kind)).toEqual(["error"]);
  await queue.queueLoader.refreshItems();
  expect((await next()).item.cardId).toBe(item.cardId);
});

test("without scheduling nothing is written or counted", async () => {
  const { open, writeDeck } = await openPractice();
  const { getQueueActionsTodayIncludingPending } = await import("#client/cards/goals/daily_goal.ts");
  const { next, queue } = open({ subQueueId: (await writeDeck("a"))._id, subQueueAllMode: true, noSRS: true });
  const card = await next();
  answer(card, GOOD);
  expect(await next()).toBeUndefined();
  // The queue itself counts the card as done and doesn't bring it again, but its history stays
  // empty and the daily goal gets nothing.
  expect([answersTo(card), queue.numDone.get(), getQueueActionsTodayIncludingPending("userA")]).toEqual([[], 1, 0]);
});

test("without scheduling too, only the forgotten lines come back", async () => {
  const { addLines, open, write } = await openPractice();
  const zib = await write("Organelles");
  const [nucleus] = await addLines(zib, ["Nucleus", "Vacuole"]);
  const { next } = open({ subQueueId: zib._id, subQueueAllMode: true, noSRS: true });
  const card = await next<SetCard>();
  card.handleRevealAnswer();
  // Marks one of the two lines as forgotten after the reveal; the other keeps counting as known
  // and isn't asked again.
  card.toggleWrongSubId(nucleus!._id);
  card.goOn();
  expect((await next<SetCard>()).askedLines.map((line) => line.zib)).toEqual([nucleus]);
});

test("an answer for which no next time can be found is told, changes nothing, and the queue ends", async () => {
  const { open, write } = await openPractice();
  const { createGlobalSchedulerIfDoesntExist } = await import("#client/cards/schedulers/scheduler_collection.ts");
  const { getQueueActionsTodayIncludingPending } = await import("#client/cards/goals/daily_goal.ts");
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  await write("Capital of France", "Paris");
  const { next, queue } = open();
  const card = await next();
  // A retention is a share of at most 1, so 1.5 leaves the scheduler without a valid next time. It
  // is set after the card was taken, to make the answer fail and not the loading.
  await (await createGlobalSchedulerIfDoesntExist("userA")).update({ targetRetention: 1.5 });
  answer(card, GOOD);
  expect([await next(), answersTo(card), getQueueActionsTodayIncludingPending("userA")]).toEqual([undefined, [], 0]);
  // The counts go back to what they were: none done and one remaining, as if the card had not been
  // answered.
  expect([shownToasts.get().at(-1)?.kind, queue.numDone.get(), queue.numRemaining.get()]).toEqual(["error", 0, 1]);
  // The card isn't lost either: going on offers it again.
  await queue.goOn();
  expect(questionOf(await next())).toBe("Capital of France");
});

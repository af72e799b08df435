import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { GenerateCards, ZibType } from "#client/records/stored_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { ListCard } from "./practice/card/list_card.ts";
import type { MultipleChoiceCard } from "./practice/card/multiple_choice_card.ts";
import type { SetCard } from "./practice/card/set_card.ts";
import type { SpacedRepetitionBase } from "./practice/card/spaced_repetition_base.ts";
import type { QueueProps } from "./practice/controller/queue_props.ts";
import type { CardCacheOptions } from "./practice/needs.ts";

const { Deck, List, MultiLineCard, TypeInAnswer } = BuiltInPowerupCode;
const { AGAIN, EASY, GOOD, HARD, TOO_EARLY, VIEWED_AS_LEECH } = RepetitionScore;

let server: TestServer;
let closeQueues: (() => void)[] = [];
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  for (const close of closeQueues) close();
  closeQueues = [];
  await closeModels();
  await server.stop();
});

/** Practice over a real database. */
async function openPractice() {
  const model = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { openStoredQueue } = await import("./practice/controller/stored_queue.ts");
  const { createQueueCard } = await import("./practice/card/create_queue_card.ts");
  const { isCardItem } = await import("./queue_items.ts");

  const write = (key: string | RichText, value?: string, more = {}) =>
    model.createZib("userA", { key: typeof key === "string" ? [key] : key, ...(value && { value: [value] }), ...more });
  const addLines = async (zib: ZibObject, texts: string[], ...powerups: string[]) => {
    for (const [i, text] of texts.entries()) {
      const line = await createChildZib(zib, { key: [text] }, i);
      for (const code of [MultiLineCard, ...powerups]) await line.addPowerupByCode(code);
    }
    return zib.childrenZibAsync();
  };
  const writeDeck = async (...questions: string[]) => {
    const deck = await write("Deck");
    for (const [i, key] of questions.entries()) await createChildZib(deck, { key: [key], value: ["back"] }, i);
    return deck;
  };
  const open = (given: Partial<QueueProps> = {}) => {
    const props = { knowledgeBaseId: "userA", ...given };
    const { close, queue } = openStoredQueue(props);
    closeQueues.push(close);
    const next = async <Card extends SpacedRepetitionBase>() => {
      await expect.poll(() => queue.currentCard?.QueueType, { timeout: 20_000 }).not.toBe("Loading");
      const item = queue.currentCard;
      return (isCardItem(item) ? createQueueCard({ item, props, queue }) : undefined) as Card;
    };
    return { close, next, queue };
  };
  return { ...model, addLines, createChildZib, open, write, writeDeck };
}

function answer(card: SpacedRepetitionBase, ...scores: Grade[]): void {
  for (const score of scores) {
    card.handleRevealAnswer();
    card.answerCard(score);
  }
}

const answersTo = ({ item }: SpacedRepetitionBase) =>
  item.card.history.map(({ isFullMultiLineRep, score, subCardScores }) =>
    subCardScores ? [score, subCardScores.map((line) => line.score), isFullMultiLineRep] : score,
  );
const questionOf = (card: SpacedRepetitionBase) => card.item.q.getKeyAsString();
const statesOf = (card: ListCard | SetCard) => card.askedLines.map((line) => card.stateOf(line)).join(" ");

test("questions, reversed cards and clozes are practised to the end; what gives another one away waits", async () => {
  const { open, write } = await openPractice();
  await write("Capital of France", "Paris");
  await write("Powerhouse", "Mitochondrion", { enableBackSR: true });
  await write(["The ", { i: "m", text: "ribosome", cId: "1" }, " makes ", { i: "m", text: "proteins", cId: "2" }]);
  const { next, queue } = open();
  const seen: string[] = [];
  for (let card = await next(); card; card = await next()) {
    seen.push(questionOf(card));
    answer(card, GOOD);
  }
  expect([seen.length, new Set(seen).size]).toEqual([3, 3]);
  expect(queue.currentCard).toEqual({ QueueType: "PracticeBuried", numCards: 2 });
  queue.practiceBuriedCards();
  for (let card = await next(); card; card = await next()) {
    card.goOn();
    card.goOn();
  }
  expect([queue.currentCard, queue.numDone.get(), queue.numRemaining.get()]).toEqual([undefined, 5, 0]);
});

test("an AI judges what the texts leave open: late verdicts are dropped, and who knows better is remembered", async () => {
  const { open, write } = await openPractice();
  for (const key of ["one", "two", "three"]) await write(key, "the whole answer");
  const { provide } = await import("#libs/shared/service.ts");
  const { answerGrader } = await import("./practice/needs.ts");
  const { queueSettings } = await import("./queue_settings.ts");
  await queueSettings.typeInAnswerFuzziness.set("ai");
  await queueSettings.queueTypeAnswer.set(true);
  const verdicts: ((choice: string) => void)[] = [];
  provide(answerGrader, {
    isOffered: () => true,
    grade: (_answer, onVerdict) =>
      new Promise((resolve) => {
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
  expect([first.typedAnswer?.isChecking, answersTo(first)]).toEqual([true, []]);
  first.answerCard(GOOD);
  const second = await next();
  second.checkTypedAnswer(["in other words"]);
  verdicts[0]!("WRONG");
  expect(second.typedAnswer?.isChecking).toBe(true);
  verdicts[1]!("COMPLETE");
  expect([second.typedAnswer?.isChecking, second.proposedGrade]).toEqual([undefined, GOOD]);
  second.answerCard(GOOD);
  const third = await next();
  third.checkTypedAnswer(["my own words"]);
  verdicts[2]!("WRONG");
  expect(third.proposedGrade).toBe(AGAIN);
  third.answerCard(EASY);
  await expect.poll(() => third.item.card.history.length).toBe(1);
  expect(third.item.card.history[0]!.aiGradeOverride).toMatchObject({
    studentAnswer: "my own words",
    userSaysRight: true,
  });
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
  provide(answerGrader, { isOffered: () => true, grade: async ({ line }) => void sent.push(line.correct) });
  const question = await write("Signs");
  const [secret] = await addLines(question, ["Zebra stripes", "Fever", "Like "]);
  await secret!.setIsPrivate(true);
  const naming = (await question.childrenZibAsync()).at(-1)!;
  await naming.update({ key: ["Like ", { i: "q", _id: secret!._id }] });
  const card = await open().next();
  card.checkTypedAnswer(["spots", "heat", "horses"]);
  await expect.poll(() => card.typedAnswer?.isChecking).toBeFalsy();
  expect(sent).toEqual(["Fever"]);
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
      await new Promise(() => {});
    },
  });
  await write("Powerhouse", "Mitochondrion");
  const card = await open().next();
  card.checkTypedAnswer(["power station"]);
  expect([card.proposedGrade, asked.length]).toEqual([AGAIN, 0]);
  // Later answers are judged so too.
  card.typedGrading.goByMeaning();
  asked[0]!.judge("WRONG");
  card.typedGrading.correctAi("It is the same.");
  expect([card.typedAnswer?.isChecking, asked[1]!.saidRight]).toEqual([true, true]);
  asked[1]!.judge("COMPLETE");
  expect(card.proposedGrade).toBe(GOOD);
  card.answerCard(GOOD);
  await expect.poll(() => card.item.card.history[0]?.aiGradeOverride).toMatchObject({ explanation: "It is the same." });

  await addLines(await write("Organelles"), ["Nucleus", "Mitochondrion", "Chloroplast"]);
  const set = await open().next<SetCard>();
  set.checkTypedAnswer(["Nucleus", "the power station", "the green one"]);
  expect([statesOf(set), asked.length]).toEqual(["answered forgotten forgotten", 4]);
  asked[2]!.judge("COMPLETE");
  expect(statesOf(set)).toBe("answered answered forgotten");
  set.toggleWrongSubId(set.askedLines[0]!.zib._id);
  asked[3]!.judge("COMPLETE");
  expect(statesOf(set)).toBe("forgotten answered forgotten");
});

test("a cluster asks its whole branch, but not what is a cluster of its own or is not seen in it", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { CardCluster } = BuiltInPowerupCode;
  const heart = await write("heart");
  await heart.addPowerupByCode(CardCluster);
  const add = (parent: ZibObject, key: string, value?: string) =>
    createChildZib(parent, { key: key ? [key] : [], ...(value && { value: [value] }) });
  await add(heart, "left side", "arterial");
  await add(await add(heart, "folded"), "deep", "answer");
  const valves = await add(heart, "valves");
  await valves.addPowerupByCode(CardCluster);
  await add(valves, "mitral", "left");
  await add(await add(heart, ""), "below an empty line", "answer");
  const { next } = open();
  const seen: string[] = [];
  for (let card = await next(); card; card = await next()) {
    seen.push(`${questionOf(card)}: ${card.item.cluster?.cards.map(({ q }) => q.getKeyAsString()).join()}`);
    answer(card, GOOD);
  }
  expect(seen.toSorted()).toEqual([
    "below an empty line: undefined",
    "deep: left side,deep",
    "left side: left side,deep",
    "mitral: mitral",
  ]);
});

test("the cells of a table are asked in its rows, and a row that is taken out comes back as it was", async () => {
  const { open } = await openPractice();
  const { createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { toggleTableCardPractice } = await import("./practice/card/table_practice.ts");
  const { cachedCard } = await import("./card_cache/cached_card.ts");
  const rows = ["France Paris Seine", "Italy Rome Tiber", "Austria Vienna Danube"].map((row) => row.split(" "));
  const table = await createSimpleTableFromRows(
    [{ cells: ["", "city", "river"], isHeader: true }, ...rows.map((cells) => ({ cells }))],
    "userA",
  );
  const tag = (await table.getTagForSearchPortalAsync())!;
  for (const column of (await tag.slotsOfThisTagAsync()).slice(1)) {
    await table.setCardsOfTableColumn(column, GenerateCards.FORWARD);
  }
  const { next, queue } = open();
  const askedNow = (await next())!;
  const asked = askedNow.item.cluster!.cards.map(({ q }) => q.value![0]);
  expect([asked.slice(0, 2), asked.slice(2, 4), asked.slice(4)].toSorted()).toEqual([
    ["Paris", "Seine"],
    ["Rome", "Tiber"],
    ["Vienna", "Danube"],
  ]);
  // Without a network a phone asks each for itself.
  const kept = (await cachedCard(askedNow.item, { isBeautifulQueue: true } as CardCacheOptions))!;
  const [row] = rows.find(([, ...cells]) => cells.includes(`${askedNow.item.q.value![0]}`))!;
  expect([kept.frontHTML.includes(row!), kept.frontHTML.includes("city")]).toEqual([true, true]);
  const waiting = () => queue.allCardsInQueue().map(({ q }) => q.value![0]);
  await toggleTableCardPractice(askedNow.item, queue, "row");
  expect(waiting()).toEqual(asked.slice(2));
  queue.backHistory.back();
  await next();
  expect(waiting()).toEqual(asked);
});

test("a voice reads what a line stands below, and lines and options one by one", async () => {
  const { addLines, createChildZib, open, write } = await openPractice();
  const { spokenTexts } = await import("./practice/card/spoken_card.ts");
  const planets = await write("Planets");
  await addLines(await createChildZib(planets, { key: ["outer ones"] }), ["Uranus", "Neptune"]);
  const iron = await write("Iron", undefined, { type: ZibType.CONCEPT });
  await createChildZib(iron, { key: ["symbol"], value: ["Fe"], type: ZibType.DESCRIPTOR });
  const { next } = open();
  const heard: string[] = [];
  for (let card = await next(); card; card = await next()) {
    const say = () => spokenTexts(card!).join(", ");
    const question = say();
    card.handleRevealAnswer();
    heard.push(`${question}? ${say()}`);
    card.answerCard(GOOD);
  }
  expect(heard.toSorted()).toEqual(["Iron, symbol? Fe", "Planets, outer ones? Uranus, Neptune"]);
});

test("the queue of a phone hands over what was answered there, and the card that it shows", async () => {
  const { open, write } = await openPractice();
  const [answered, shown] = [await write("answered", "there"), await write("shown", "there")];
  const cardOf = async (zib: ZibObject) => (await zib.getCards())[0]!;
  const { provide } = await import("#libs/shared/service.ts");
  const { nativeQueue } = await import("./practice/needs.ts");
  await answered.ensureCardsExistForZib();
  await shown.ensureCardsExistForZib();
  const [{ _id: cardId }, { _id: firstCardId }] = [await cardOf(answered), await cardOf(shown)];
  const steps: unknown[] = [];
  const times = { responseTime: 900, revealTime: 400 };
  const takeBack = provide(nativeQueue, {
    shell: {
      isInFront: () => true,
      setNativeQueueHandoffInteractionFrozen: async (isFrozen) => void steps.push(isFrozen),
      getNativeQueueHandoffState: async () => ({
        currentCard: { firstCardId, answerRevealed: true },
        finishedCards: [GOOD, AGAIN].map((score) => ({ cardId, score, ...times })),
      }),
      switchToPage: async () => void steps.push("page"),
      forgetFinishedCards: async (ids) => void steps.push(ids),
    },
  });
  const { next, queue } = open();
  await expect.poll(() => steps.at(-1), { timeout: 20_000 }).toBe(false);
  takeBack();
  expect([steps[0], steps[3]]).toEqual([true, false]);
  // Whichever is quicker.
  expect(steps.slice(1, 3)).toEqual(expect.arrayContaining(["page", [cardId]]));
  expect((await next())!.revealedAnswer).toBe(true);
  expect(queue.allCardsInQueue().map((item) => item.cardId)).toEqual([firstCardId]);
  expect((await cardOf(answered)).history).toMatchObject([{ score: GOOD, metadata: { fromNativeMobile: true } }]);
});

test("a card that was forgotten too often is looked at once, and stays due when it was", async () => {
  const { open, write } = await openPractice();
  await write("Capital of Australia", "Canberra");
  const { next, queue } = open();
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  await coreUserSettings.leechThreshold.set(2);
  const seen: (string | undefined)[] = [];
  let due = 0;
  for (let i = 0; i < 4; i++) {
    const card = await next();
    seen.push(queue.currentCard?.QueueType);
    if (!card) {
      await expect.poll(() => queue.allCardsInQueue()[0]?.card.history.at(-1)?.score).toBe(VIEWED_AS_LEECH);
      expect(queue.allCardsInQueue()[0]!.card.nextTime).toBe(due);
      queue.leaveSlide();
      continue;
    }
    answer(card, AGAIN);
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
  expect([card.revealedAnswer, card.inForgotModeScreen, answersTo(card)]).toEqual([true, true, []]);
  card.goOn();
  card.goOn();
  card.answerCard(GOOD);
  expect([(await next()).revealedAnswer, answersTo(card)]).toEqual([false, [AGAIN]]);
});

test("the card on screen when the application ended comes first after the next start", async () => {
  const { flush, open, write } = await openPractice();
  for (let i = 0; i < 12; i++) await write(`question ${i}`, "answer");
  const { next } = open();
  answer(await next(), GOOD);
  const interrupted = questionOf(await next());
  const { createSetting } = await import("#client/settings/setting_definition.ts");
  const seenCards = createSetting<unknown[]>({ key: "recentlySeenCardsTuples", syncType: "Sync" });
  await expect.poll(() => seenCards.getObject()?.value).toHaveLength(2);
  await flush();
  const afterStart = await openPractice();
  expect(questionOf(await afterStart.open().next())).toBe(interrupted);
});

test("of an answer of several lines only the forgotten ones come back", async () => {
  const { addLines, open, write } = await openPractice();
  const [, mitochondrion] = await addLines(await write("Organelles"), ["Nucleus", "Mitochondrion", "Chloroplast", ""]);
  await addLines(mitochondrion!, ["Matrix"]);
  await mitochondrion!.setEnableCardType("f", false);
  const { next, queue } = open();
  const card = await next<SetCard>();
  expect(statesOf(card)).toBe("asked asked asked asked");
  card.handleRevealAnswer();
  card.toggleWrongSubId(mitochondrion!._id);
  card.answerCard(GOOD);
  const again = await next<SetCard>();
  expect(answersTo(card)).toEqual([[GOOD, [GOOD, AGAIN, AGAIN, GOOD], true]]);
  expect(again.lines.map((line) => again.stateOf(line))).toEqual(["shown", "asked", "shown"]);

  // The way back finds all lines with their marks, although the card asks for fewer by now.
  queue.backHistory.back();
  const before = await next<SetCard>();
  expect([statesOf(before), before.keepsEarlierAnswer]).toEqual(["answered forgotten forgotten answered", true]);
  before.answerCard(HARD);
  expect(statesOf(before)).toBe("answered hard hard answered");
  before.answerCard(EASY);
  await queue.answers.settled();
  expect(answersTo(card)).toEqual([[EASY, [EASY, HARD, HARD, EASY], true]]);
});

test("what is typed marks the lines that were missed, and nothing missed cannot be good", async () => {
  const { addLines, open, write } = await openPractice();
  const zib = await write("Primary colours");
  await addLines(zib, ["red", "green", "blue"]);
  await zib.addPowerupByCode(TypeInAnswer);
  const card = await open().next<SetCard>();
  expect(card.numTypedAnswers).toBe(3);
  card.checkTypedAnswer(["Blue", "red", "yellow"]);
  expect([statesOf(card), card.proposedGrade]).toEqual(["answered forgotten answered", GOOD]);
  card.unrevealAnswer();
  card.textsBeingTyped = ["Blue", "", ""];
  card.goOn();
  expect(statesOf(card)).toBe("forgotten forgotten answered");
  card.unrevealAnswer();
  card.checkTypedAnswer(["", "", ""]);
  card.answerCard(GOOD);
  expect([statesOf(card), card.proposedGrade, answersTo(card)]).toEqual(["forgotten forgotten forgotten", AGAIN, []]);
});

test("the items of a list are asked one by one, and the way back leads through them", async () => {
  const { addLines, open, write } = await openPractice();
  await addLines(await write("Phases"), ["Prophase", "Metaphase", "Anaphase"], List);
  const { next, queue } = open();
  const card = await next<ListCard>();
  answer(card, HARD);
  expect(statesOf(card)).toBe("hard asked covered");
  expect([card.overrideDefaultBackAction(), statesOf(card), card.overrideDefaultBackAction()]).toEqual([
    true,
    "answered covered covered",
    false,
  ]);
  answer(card, GOOD, GOOD, AGAIN);
  expect((await next<ListCard>()).askedLines.length).toBe(1);
  expect(answersTo(card)).toEqual([[GOOD, [GOOD, GOOD, AGAIN], true]]);

  queue.backHistory.back();
  const before = await next<ListCard>();
  before.overrideDefaultBackAction();
  before.forgetAll();
  await queue.answers.settled();
  expect(answersTo(card)).toEqual([[AGAIN, [GOOD, AGAIN, AGAIN], true]]);
});

test("a multiple-choice card is answered by choosing: one option at once, the first unless another is marked, several when they are checked", async () => {
  const { addLines, open, write } = await openPractice();
  const zib = await write("Where are proteins made?");
  const [ribosome, vacuole, reticulum] = await addLines(zib, ["Ribosome", "Vacuole", "Reticulum"]);
  await zib.setIsMultiChoiceCard(true);
  const { next } = open();
  const card = await next<MultipleChoiceCard>();
  card.goOn();
  expect([card.revealedAnswer, card.isChoiceMissing.get()]).toEqual([false, true]);
  card.choose(vacuole!);
  card.choose(ribosome!);
  expect([card.revealedAnswer, card.isAnsweredRight, card.proposedGrade]).toEqual([true, false, AGAIN]);
  await reticulum!.setIsMultipleChoiceCorrectAnswerCardItem(true);
  card.goOn();
  const again = await next<MultipleChoiceCard>();
  for (const option of [ribosome, vacuole, reticulum, vacuole]) again.choose(option!);
  expect(again.revealedAnswer).toBe(false);
  again.goOn();
  expect(again.proposedGrade).toBe(GOOD);
});

test("backwards, a descriptor asks for what it describes, and does not show it", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { hiddenAncestorOf, partitionQueueHierarchyTreeStack } = await import("./practice/card/card_hierarchy.ts");
  const iron = await createChildZib(await write("Chemistry"), { key: ["Iron"], type: ZibType.CONCEPT }, 0);
  const backwards = { type: ZibType.DESCRIPTOR, enableBackSR: true, disable_forward_card: true };
  await (await createChildZib(iron, { key: ["symbol"], value: ["Fe"], ...backwards }, 0)).addPowerupByCode(
    TypeInAnswer,
  );
  const card = await open().next();
  const { lines, places } = partitionQueueHierarchyTreeStack(card.item);
  expect([places.map((zib) => zib.key), lines, hiddenAncestorOf(card.item)]).toEqual([[["Chemistry"]], [iron], iron]);
  const { spokenTexts } = await import("./practice/card/spoken_card.ts");
  expect([false, true].map((isAnswer) => spokenTexts(card, isAnswer))).toEqual([["symbol - Fe"], ["Iron"]]);
  card.checkTypedAnswer(["iron"]);
  expect(card.proposedGrade).toBe(GOOD);
});

test("backwards, a cell of a table asks for the name of its row", async () => {
  const { open, write } = await openPractice();
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const table = await createBlankTable(await write("Europe"), 0, false);
  const tag = (await table.getTagForSearchPortalAsync())!;
  const [city] = await tag.slotsOfThisTagAsync();
  const [france] = await tag.typeChildrenZibAsync();
  await france!.update({ key: ["France"] });
  await france!.setSlotValue(city!._id, ["Paris"]);
  await table.setCardsOfTableColumn(city!, GenerateCards.BACKWARD);
  const card = await open().next();
  card.checkTypedAnswer(["France"]);
  expect([card.item.cluster, card.proposedGrade]).toEqual([undefined, GOOD]);
});

test("a line that is no longer practised comes back with the clozes that it had", async () => {
  const { open, write } = await openPractice();
  const { setCurrentZibForget } = await import("./practice/card/card_actions.ts");
  const clozes = ["1", "2"].map((cId) => ({ i: "m", text: `word ${cId}`, cId }) as const);
  const zib = await write(clozes);
  await zib.setClozeIdEnabled("2", false);
  const { next, queue } = open();
  await setCurrentZibForget((await next()).item, queue);
  expect([await next(), zib.cardTypesInZibForActiveNextTime()]).toEqual([undefined, []]);
  queue.backHistory.back();
  const card = await next();
  expect([card.item.cardType, zib.cardTypesInZibForActiveNextTime()]).toEqual(["1", ["1"]]);
  // Weeks later, in the notes, nobody knows any more which were on.
  await setCurrentZibForget(card.item, queue);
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
  vi.spyOn(getZibCollection("userA"), "update").mockRejectedValueOnce(new TypeError("fault"));
  await toggleCurrentCardPractice(item, queue);
  expect(shownToasts.getNonReactive().map(({ kind }) => kind)).toEqual(["error"]);
  await queue.queueLoader.refreshItems();
  expect((await next()).item.cardId).toBe(item.cardId);
});

test("private cards stay unseen until the user asks for them", async () => {
  const { open, writeDeck } = await openPractice();
  await (await writeDeck("secret")).setIsPrivate(true);
  const { next, queue } = open();
  expect([await next(), queue.currentCard]).toEqual([undefined, { QueueType: "PrivateCards", numCards: 1 }]);
});

test("a deck that is practised to its end keeps when that was, and that nothing is due", async () => {
  const { open, writeDeck } = await openPractice();
  const { recentlyPracticedFolders } = await import("./practice/controller/deck_practice.ts");
  const deck = await writeDeck("a", "b");
  const due = open({ subQueueId: deck._id });
  answer(await due.next(), GOOD);
  await expect.poll(() => deck.cards_in_queue_in_deck).toBe(1);
  answer(await due.next(), GOOD);
  await expect.poll(() => deck.deckNextPracticeTimeCached(), { timeout: 20_000 }).toBeGreaterThan(Date.now());
  expect([deck.cards_in_queue_in_deck, recentlyPracticedFolders.get()]).toEqual([0, [deck._id]]);

  const { lastPracticed } = deck;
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
  expect(first.queue.allCardsInQueue().map(({ q }) => q.key)).toEqual([["c"], ["a"]]);
  await first.queue.answers.settled();
  expect(answersTo(skipped)).toEqual([TOO_EARLY]);
  first.close();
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
  expect([await run(), await run()]).toEqual(["ac", "abc"]);
});

test("without scheduling nothing is written or counted", async () => {
  const { open, writeDeck } = await openPractice();
  const { getQueueActionsTodayIncludingPending } = await import("#client/cards/goals/daily_goal.ts");
  const { next, queue } = open({ subQueueId: (await writeDeck("a"))._id, subQueueAllMode: true, noSRS: true });
  const card = await next();
  answer(card, GOOD);
  expect(await next()).toBeUndefined();
  expect([answersTo(card), queue.numDone.get(), getQueueActionsTodayIncludingPending("userA")]).toEqual([[], 1, 0]);
});

test("without scheduling too, only the forgotten lines come back", async () => {
  const { addLines, open, write } = await openPractice();
  const zib = await write("Organelles");
  const [nucleus] = await addLines(zib, ["Nucleus", "Vacuole"]);
  const { next } = open({ subQueueId: zib._id, subQueueAllMode: true, noSRS: true });
  const card = await next<SetCard>();
  card.handleRevealAnswer();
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
  await (await createGlobalSchedulerIfDoesntExist("userA")).update({ targetRetention: 1.5 });
  answer(card, GOOD);
  expect([await next(), answersTo(card), getQueueActionsTodayIncludingPending("userA")]).toEqual([undefined, [], 0]);
  expect([shownToasts.get().at(-1)?.kind, queue.numDone.get(), queue.numRemaining.get()]).toEqual(["error", 0, 1]);
  await queue.goOn();
  expect(questionOf(await next())).toBe("Capital of France");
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
  await createChildZib(exam, { key: ["Femur"], value: ["Thigh bone"], enableBackSR: true }, 0);
  await exam.setDeckStatus(DeckStatus.UpcomingExam);
  const date = new Date(Date.now() + 9 * 86_400_000).toISOString();
  await exam.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamSchedulerDate, date);
  await exam.setExamConfig({ version: 2 });
  const goal = { totalGoal: 2, examGoalsByExamId: { [exam._id]: 2 } };
  await coreUserSettings.dailyGoalNested.setNested(makeNestedCounterKey(getDateBucket(), "device"), goal);
  const card = await open().next();
  expect([card.item.examDeck, getExamIdsSatisfiedToday("userA").size]).toEqual([exam, 0]);
  answer(card, GOOD);
  await expect.poll(() => [...getExamIdsSatisfiedToday("userA")], { timeout: 20_000 }).toEqual([exam._id]);
  const reasons = (["buried", "goal_met"] as const).map((reason) =>
    hasExamGoalSatisfiedForReasonToday(reason, "userA"),
  );
  expect(reasons).toEqual([true, false]);
});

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
  expect(queue.currentCard).toEqual({ QueueType: "ExtraNewCards", numCards: 3 });
  await expect.poll(() => countTodaysCards("userA")).toBe(0);
  queue.answerAboutExtraCards(false);
  expect([await next(), queue.currentCard]).toEqual([undefined, undefined]);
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
  await goalSettings.dailyDontBreakTheChainNested.setNested(getDateBucket(Date.now() - 86_400_000), true);
  await open().next();
  await expect.poll(() => countTodaysCards("userA")).toBe(1);
  await leaveExamForToday(exam._id, "userA");
  expect(await countTodaysCards("userA")).toBe(0);
  await checkFreeStreakDay("userA");
  expect(isStreakCreditedOn(getDateBucket(), "userA")).toBe(false);

  await write("Capital of Spain", "Madrid");
  const { next } = open();
  const card = await next();
  expect(questionOf(card)).toBe("Capital of Spain");
  answer(card, GOOD);
  expect(await next()).toBeUndefined();
  await checkFreeStreakDay("userA");
  expect(isStreakCreditedOn(getDateBucket(), "userA")).toBe(true);
});

/*
 * Exercises the kinds of cards: plain questions, clozes, clusters, tables, answers of several
 * lines, lists, typed answers, multiple choice and backward cards. A test writes notes, takes a
 * card from an opened queue, drives it with goOn, answerCard, choose or checkTypedAnswer, and then
 * reads three things: the state of its lines, the grade it proposes and the answers stored for it.
 * Stored answers are read after queue.answers.settled() or after the next card has come. Going
 * back through backHistory needs another next() before the earlier card stands there again.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { FieldType, GenerateCards, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ListCard } from "./practice/card/list_card.ts";
import type { MultipleChoiceCard } from "./practice/card/multiple_choice_card.ts";
import type { SetCard } from "./practice/card/set_card.ts";
import type { PartOfTable } from "./practice/card/table_practice.ts";
import type { CardCacheOptions } from "./practice/needs.ts";
import { answer, answersTo, openPractice, questionOf, statesOf, withDatabaseForEachTest } from "./test_practice.ts";

const { List, TypeInAnswer } = BuiltInPowerupCode;
const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

withDatabaseForEachTest();

test("questions, reversed cards and clozes are practised to the end; what gives another one away waits", async () => {
  const { open, write } = await openPractice();
  await write("Capital of France", "Paris");
  // This note makes two cards, one for each direction, and the note with two gaps below makes two
  // as well. With the plain question that is five cards from three notes.
  await write("Powerhouse", "Mitochondrion", { enableBackSR: true });
  await write(["The ", { i: "m", text: "ribosome", cId: "1" }, " makes ", { i: "m", text: "proteins", cId: "2" }]);
  const { next, queue } = open();
  const seen: string[] = [];
  for (let card = await next(); card; card = await next()) {
    seen.push(questionOf(card));
    answer(card, GOOD);
  }
  expect([seen.length, new Set(seen).size]).toEqual([3, 3]);
  // One card of each note was asked. The other direction and the other gap were given away by it
  // and wait behind a slide.
  expect(queue.currentCard).toEqual({ QueueType: "PracticeBuried", numCards: 2 });
  queue.practiceBuriedCards();
  for (let card = await next(); card; card = await next()) {
    // The first step reveals the answer and the second one accepts the proposed grade, so two
    // calls finish a card.
    card.goOn();
    card.goOn();
  }
  // Three cards from the first round and two buried ones make 5 done, with neither a card nor a
  // slide left.
  expect([queue.currentCard, queue.numDone.get(), queue.numRemaining.get()]).toEqual([undefined, 5, 0]);
});

test("a cluster asks its whole branch, but not what is a cluster of its own or is not seen in it", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { CardCluster } = BuiltInPowerupCode;
  const heart = await write("heart");
  await heart.addPowerupByCode(CardCluster);
  // An empty key becomes an empty array, and a line without a value gets no value property at all,
  // so it makes no card itself.
  const add = (parent: ZibObject, key: string, value?: string) =>
    createChildZib(parent, { key: key ? [key] : [], ...(value && { value: [value] }) });
  await add(heart, "left side", "arterial");
  // "folded" is no question, yet what lies below it still belongs to the cluster: "deep" is asked
  // together with "left side".
  await add(await add(heart, "folded"), "deep", "answer");
  const valves = await add(heart, "valves");
  // A cluster inside a cluster keeps its cards to itself, so "mitral" is asked alone and is
  // missing from the heart's list.
  await valves.addPowerupByCode(CardCluster);
  await add(valves, "mitral", "left");
  // The empty line breaks the connection. The card below it is still asked, but without a cluster,
  // which the template string turns into the word "undefined".
  await add(await add(heart, ""), "below an empty line", "answer");
  const { next } = open();
  const seen: string[] = [];
  for (let card = await next(); card; card = await next()) {
    seen.push(`${questionOf(card)}: ${card.item.cluster?.cards.map(({ q }) => q.getKeyAsString()).join()}`);
    answer(card, GOOD);
  }
  // Sorted, because the order in which the clusters come is not part of the promise.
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
  // Leaves out the first slot, so that cards are made for city and river: two for each of three
  // rows.
  for (const column of (await tag.slotsOfThisTagAsync()).slice(1)) {
    await table.setCardsOfTableColumn(column, GenerateCards.FORWARD);
  }
  const { next, queue } = open();
  const askedNow = (await next())!;
  const asked = askedNow.item.cluster!.cards.map(({ q }) => q.value![0]);
  // The rows may come in any order, hence the sorting. Within a row the city has to come before
  // the river.
  expect([asked.slice(0, 2), asked.slice(2, 4), asked.slice(4)].toSorted()).toEqual([
    ["Paris", "Seine"],
    ["Rome", "Tiber"],
    ["Vienna", "Danube"],
  ]);
  // Without a network a phone asks each for itself.
  const kept = (await cachedCard(askedNow.item, { isBeautifulQueue: true } as CardCacheOptions))!;
  // Finds the row that the asked cell belongs to, so that its name can be looked for on the front.
  // The card asked first in a row is the one for the city, which is why that header is expected
  // too.
  const [row] = rows.find(([, ...cells]) => cells.includes(`${askedNow.item.q.value![0]}`))!;
  expect([kept.frontHTML.includes(row!), kept.frontHTML.includes("city")]).toEqual([true, true]);
  // Reads the queue anew at every call, as it changes between the checks.
  const waiting = () => queue.allCardsInQueue().map(({ q }) => q.value![0]);
  await toggleTableCardPractice(askedNow.item, queue, "row");
  // Both cells of the current row go at once, and the other two rows keep their order.
  expect(waiting()).toEqual(asked.slice(2));
  queue.backHistory.back();
  await next();
  // Going back restores the two cards and their places, with the row in front again.
  expect(waiting()).toEqual(asked);
});

test("a column comes back with its cells as they were, and a cell takes its lines or definition out with it", async () => {
  const { addLines, createChildZib, open } = await openPractice();
  const { createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { toggleTableCardPractice } = await import("./practice/card/table_practice.ts");
  const rows = [
    { cells: ["", "meaning", "river"], isHeader: true },
    { cells: ["France", "", "Seine"] },
    { cells: ["Peru", "", "?"] },
  ];
  const table = await createSimpleTableFromRows(rows, "userA");
  const tag = (await table.getTagForSearchPortalAsync())!;
  const [meaning, river] = (await tag.slotsOfThisTagAsync()).slice(-2);
  // A definition column takes its text from the row itself, so "a country" is written as the value
  // of the row and not into a cell.
  await meaning!.update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.DEFINITION });
  const [row, peru] = await table.directlyIncludedZibAsync();
  await row!.update({ key: ["France"], value: ["a country"] });
  for (const column of [meaning!, river!]) await table.setCardsOfTableColumn(column, GenerateCards.FORWARD);
  const cell = (await row!.getSlotChildAsync(river!._id))!;
  const line = await createChildZib(cell, { key: ["Its length"], value: ["777 km"] });
  const choice = (await peru!.getSlotChildAsync(river!._id))!;
  // The cell loses its text and gets options below it instead. Its card therefore shows up as
  // undefined in the list of values asked.
  await choice.update({ value: [] });
  await addLines(choice, ["Amazon", "Nile"]);
  await choice.setIsMultiChoiceCard();

  const { next, queue } = open();
  const asked = (await next())!.item.cluster!.cards.map(({ q }) => q.value![0]);
  // The rows come in any order.
  expect(new Set(asked)).toEqual(new Set(["a country", "Seine", "777 km", undefined]));
  // Looks the card up among those in the queue, so the zib must still have one there when it is
  // taken out.
  const takeOut = (zib: ZibObject, part: PartOfTable) =>
    toggleTableCardPractice(queue.allCardsInQueue().find(({ q }) => q._id === zib._id)!, queue, part);
  await takeOut(line, "column");
  queue.backHistory.back();
  await next();
  // Taking out the column and going back must change nothing in the notes: the cell keeps its
  // text, the line does not turn into an item of the cell's answer, and the options remain a
  // multiple choice.
  expect([cell.value, line.getIsCardItem(), choice.getIsMultiChoiceCard()]).toEqual([["Seine"], false, true]);
  await takeOut(row!, "cell");
  // Called on the line below the cell, this takes out the cell with "Seine" as well. That is how
  // three calls empty a queue of four cards.
  await takeOut(line, "cell");
  await takeOut(choice, "cell");
  expect(await open().next()).toBeUndefined();
});

test("with their table the clozes in its cells are no longer asked, until its column makes cards again", async () => {
  const { open } = await openPractice();
  const { createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { toggleTableCardPractice } = await import("./practice/card/table_practice.ts");
  const rows = [{ cells: ["", "river"], isHeader: true }, { cells: ["France", "Seine"] }];
  const table = await createSimpleTableFromRows(rows, "userA");
  const [river] = (await (await table.getTagForSearchPortalAsync())!.slotsOfThisTagAsync()).slice(-1);
  const [row] = await table.directlyIncludedZibAsync();
  const cell = (await row!.getSlotChildAsync(river!._id))!;
  await cell.update({ value: ["the ", { i: "m", text: "Seine", cId: "1" }] });
  const practise = async () => {
    // Makes sure on each round that the cards exist, so that an empty queue after taking out the
    // table does not come from cards that were never made.
    await cell.ensureCardsExistForZib();
    const { next, queue } = open();
    const item = (await next())?.item;
    // The types are read after next() was awaited, when the queue has been filled.
    return { item, queue, types: queue.allCardsInQueue().map(({ cardType }) => cardType) };
  };
  await table.setCardsOfTableColumn(river!, GenerateCards.FORWARD);
  const { item, queue, types } = await practise();
  // "1" is the id of the gap in the cell and "f" the forward card that the column makes.
  expect(types.toSorted()).toEqual(["1", "f"]);
  await toggleTableCardPractice(item!, queue, "table");
  expect((await practise()).types).toEqual([]);
  await table.setCardsOfTableColumn(river!, GenerateCards.FORWARD);
  // Making cards for the column again brings back the cloze along with the forward card, although
  // nothing was done to the cloze itself.
  expect((await practise()).types.toSorted()).toEqual(["1", "f"]);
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
    // The same call gives the question before the reveal and the answer after it, so the order of
    // the next lines matters. The exclamation mark is needed because a function does not keep the
    // loop's check of a reassigned variable.
    const say = () => spokenTexts(card!).join(", ");
    const question = say();
    card.handleRevealAnswer();
    heard.push(`${question}? ${say()}`);
    card.answerCard(GOOD);
  }
  expect(heard.toSorted()).toEqual(["Iron, symbol? Fe", "Planets, outer ones? Uranus, Neptune"]);
});

test("of an answer of several lines only the forgotten ones come back", async () => {
  const { addLines, open, write } = await openPractice();
  const [, mitochondrion] = await addLines(await write("Organelles"), ["Nucleus", "Mitochondrion", "Chloroplast", ""]);
  await addLines(mitochondrion!, ["Matrix"]);
  // Mitochondrion has a line of its own below it and would otherwise be asked as a separate card.
  await mitochondrion!.setEnableCardType("f", false);
  const { next, queue } = open();
  const card = await next<SetCard>();
  // Nucleus, Mitochondrion, Matrix and Chloroplast are asked; the empty fourth line is left out.
  expect(statesOf(card)).toBe("asked asked asked asked");
  card.handleRevealAnswer();
  card.toggleWrongSubId(mitochondrion!._id);
  card.answerCard(GOOD);
  const again = await next<SetCard>();
  // Marking Mitochondrion as wrong marks Matrix below it too. The card as a whole keeps GOOD, and
  // the forgotten lines get AGAIN.
  expect(answersTo(card)).toEqual([[GOOD, [GOOD, AGAIN, AGAIN, GOOD], true]]);
  // These are the three top lines. The ones that were known are shown as help, and the forgotten
  // one is asked.
  expect(again.lines.map((line) => again.stateOf(line))).toEqual(["shown", "asked", "shown"]);

  // The way back finds all lines with their marks, although the card asks for fewer by now.
  queue.backHistory.back();
  const before = await next<SetCard>();
  expect([statesOf(before), before.keepsEarlierAnswer]).toEqual(["answered forgotten forgotten answered", true]);
  before.answerCard(HARD);
  // The first score goes to the lines that were marked as forgotten, and the rest stay answered
  // and open.
  expect(statesOf(before)).toBe("answered hard hard answered");
  before.answerCard(EASY);
  await queue.answers.settled();
  // The second score goes to the card and its unmarked lines. There is still a single entry, since
  // the corrected answer replaces the earlier one.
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
  // Neither the order nor a capital letter matters: "Blue" and "red" are found, "yellow" fits
  // nothing, and green is missed. With part of it right the proposal is still GOOD.
  expect([statesOf(card), card.proposedGrade]).toEqual(["answered forgotten answered", GOOD]);
  card.unrevealAnswer();
  card.textsBeingTyped = ["Blue", "", ""];
  // Going on checks the texts as they stand in the fields, without checkTypedAnswer being called
  // here.
  card.goOn();
  expect(statesOf(card)).toBe("forgotten forgotten answered");
  card.unrevealAnswer();
  card.checkTypedAnswer(["", "", ""]);
  // With every line missed, GOOD is refused: no answer is stored and AGAIN stays the proposal.
  card.answerCard(GOOD);
  expect([statesOf(card), card.proposedGrade, answersTo(card)]).toEqual(["forgotten forgotten forgotten", AGAIN, []]);
});

// In the first row the question already shows the word, so its reading is asked for and the word
// itself is wrong. In the second row the question is a translation, so the word is right and the
// reading alone is wrong.
test.each([
  ["学校", ["学校"], "がっこう", "がっこう", "学校"],
  ["to eat", ["食"], "た", "食", "た"],
])(
  "asked for %j, the word is right, or its reading where that is what is asked",
  async (question, word, reading, right, wrong) => {
    const { open, write } = await openPractice();
    // The reading stands behind the word as a superscript piece of the same value, so both are
    // stored in one answer.
    const zib = await write(question, undefined, { value: [...word, { i: "m", text: reading, sup: true }] });
    await zib.addPowerupByCode(TypeInAnswer);
    const card = await open().next();
    const gradeFor = (typed: string) => {
      card.checkTypedAnswer([typed]);
      return card.proposedGrade;
    };
    expect([gradeFor(right), gradeFor(wrong)]).toEqual([GOOD, AGAIN]);
  },
);

test("the items of a list are asked one by one, and the way back leads through them", async () => {
  const { addLines, open, write } = await openPractice();
  await addLines(await write("Phases"), ["Prophase", "Metaphase", "Anaphase"], List);
  const { next, queue } = open();
  const card = await next<ListCard>();
  answer(card, HARD);
  expect(statesOf(card)).toBe("hard asked covered");
  // The first call goes one step back inside the card and says so with true. At the first item
  // there is no earlier step, and false leaves the way back to the queue.
  expect([card.overrideDefaultBackAction(), statesOf(card), card.overrideDefaultBackAction()]).toEqual([
    true,
    "answered covered covered",
    false,
  ]);
  answer(card, GOOD, GOOD, AGAIN);
  expect((await next<ListCard>()).askedLines.length).toBe(1);
  // The HARD from before the step back is gone, replaced by the GOOD that was given afterwards.
  expect(answersTo(card)).toEqual([[GOOD, [GOOD, GOOD, AGAIN], true]]);

  queue.backHistory.back();
  const before = await next<ListCard>();
  before.overrideDefaultBackAction();
  before.forgetAll();
  await queue.answers.settled();
  // After one step back, forgetting the rest turns the second and third items into AGAIN, while
  // the first keeps its GOOD. The stored answer is corrected, not added to.
  expect(answersTo(card)).toEqual([[AGAIN, [GOOD, AGAIN, AGAIN], true]]);
});

test("a list that is half answered goes on when its lines change", async () => {
  const { addLines, open, write } = await openPractice();
  const { createQueueCard } = await import("./practice/card/create_queue_card.ts");
  const zib = await write("Phases");
  const [, , , telophase] = await addLines(zib, ["Prophase", "Metaphase", "Anaphase", "Telophase"], List);
  const { next, queue } = open();
  const card = await next<ListCard>();
  answer(card, HARD, GOOD, AGAIN);
  // Builds a new card for the same item and hands it the old one, from which it takes over what
  // was already answered.
  const goOn = (before: ListCard) => createQueueCard({ item: card.item, props: {}, queue }, before) as ListCard;
  await telophase!.remove(RemoveReason.TEST);
  const shorter = goOn(card);
  // The item that was still open is gone, so nothing is left to ask: the third one stands revealed
  // with its AGAIN as the proposal.
  expect([statesOf(shorter), shorter.proposedGrade]).toEqual(["hard shown answered", AGAIN]);
  await addLines(zib, ["Interphase"], List);
  const longer = goOn(shorter);
  // The new line comes first, as the scores below show, so the card starts there and covers the
  // old lines again.
  expect(statesOf(longer)).toBe("asked covered covered covered");
  answer(longer, EASY);
  // Each step confirms the score that the old line had before, so HARD, GOOD and AGAIN follow the
  // new EASY.
  for (let line = 0; line < 3; line++) longer.goOn();
  await queue.answers.settled();
  expect(answersTo(card)).toEqual([[HARD, [EASY, HARD, GOOD, AGAIN], true]]);
});

test("a multiple-choice card is answered by choosing: one option at once, the first unless another is marked, several when they are checked", async () => {
  const { addLines, open, write } = await openPractice();
  const zib = await write("Where are proteins made?");
  const [ribosome, vacuole, reticulum] = await addLines(zib, ["Ribosome", "Vacuole", "Reticulum"]);
  await zib.setIsMultiChoiceCard(true);
  const { next } = open();
  const card = await next<MultipleChoiceCard>();
  card.goOn();
  // Going on without a choice does not reveal the answer but reports that a choice is missing.
  expect([card.revealedAnswer, card.isChoiceMissing.get()]).toEqual([false, true]);
  card.choose(vacuole!);
  // With a single right option the first choice decides at once. Choosing the right one afterwards
  // no longer changes the result.
  card.choose(ribosome!);
  expect([card.revealedAnswer, card.isAnsweredRight, card.proposedGrade]).toEqual([true, false, AGAIN]);
  // From here on Ribosome and Reticulum are right together, so the next card has to wait for
  // several choices.
  await reticulum!.setIsMultipleChoiceCorrectAnswerCardItem(true);
  card.goOn();
  const again = await next<MultipleChoiceCard>();
  // Choosing Vacuole a second time takes it back, which leaves the two right options checked.
  // Nothing is revealed until goOn().
  for (const option of [ribosome, vacuole, reticulum, vacuole]) again.choose(option!);
  expect(again.revealedAnswer).toBe(false);
  again.goOn();
  expect(again.proposedGrade).toBe(GOOD);
});

test("backwards, a descriptor asks for what it describes, and does not show it", async () => {
  const { createChildZib, open, write } = await openPractice();
  const { hiddenAncestorOf, partitionQueueHierarchyTreeStack } = await import("./practice/card/card_hierarchy.ts");
  const iron = await createChildZib(await write("Chemistry"), { key: ["Iron"], type: ZibType.CONCEPT }, 0);
  // With the forward card switched off, the backward one is the only card this line makes, so
  // next() cannot give the other direction.
  const backwards = { type: ZibType.DESCRIPTOR, enableBackSR: true, disable_forward_card: true };
  await (await createChildZib(iron, { key: ["symbol"], value: ["Fe"], ...backwards }, 0)).addPowerupByCode(
    TypeInAnswer,
  );
  const card = await open().next();
  const { lines, places } = partitionQueueHierarchyTreeStack(card.item);
  // Iron still appears among the lines above the question although it is the answer. Whoever shows
  // those lines has to leave out what hiddenAncestorOf returns.
  expect([places.map((zib) => zib.key), lines, hiddenAncestorOf(card.item)]).toEqual([[["Chemistry"]], [iron], iron]);
  const { spokenTexts } = await import("./practice/card/spoken_card.ts");
  // The question reads the descriptor with its value, and the answer is the concept above it.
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
  // Backward cards show the cell and ask for its row, so the typed name of the row is what counts
  // as right.
  await table.setCardsOfTableColumn(city!, GenerateCards.BACKWARD);
  const card = await open().next();
  card.checkTypedAnswer(["France"]);
  // Unlike the forward cells of a row, this card comes without a cluster.
  expect([card.item.cluster, card.proposedGrade]).toEqual([undefined, GOOD]);
});

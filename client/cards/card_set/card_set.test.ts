/*
 * Runs notes and their cards against a real model and a test server, and checks which cards a note
 * gives, when they rest and where their answers go. Most changes to a note reach its cards through
 * consumer jobs, so tests wait with followUp before they read the cards, or call
 * ensureCardsExistForZib themselves. The outcome is compared as a short text from cardsOf or by
 * the length of the histories. The tests share one model, so each makes notes of its own.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { powerupSlotStoreKey } from "#client/model/powerups/registry.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { GenerateCards } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { DisableCards, EditLater, MultiLineCard, Slot } = BuiltInPowerupCode;

/**
 * Opens a model and adds the card functions that the tests call. It reads the shared server, which
 * therefore has to be started before.
 */
async function openCards() {
  const model = await openModel(server);
  const { provideCards } = await import("../provide_cards.ts");
  provideCards();
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { updateCardRepetitionStatus } = await import("../card/answers.ts");
  const { scheduleByHand } = await import("../card/card_history.ts");
  const { moveCards } = await import("./moved_cards.ts");
  return {
    ...model,
    moveCards,
    scheduleByHand,
    updateCardRepetitionStatus,
    followUp: waitUntilFinishedAllConsumerJobs,
  };
}

let server: TestServer;
let cards: Awaited<ReturnType<typeof openCards>>;
beforeAll(async () => {
  server = await TestServer.start();
  cards = await openCards();
});
// The models go first, while the server they were opened with still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/** The types of a Zib's cards: "f" is practised, "(f)" rests, "-f" is no longer given by the Zib. */
async function cardsOf(zib: { getCards(options: object): Promise<any[]> }): Promise<string> {
  // Without includeDisabled the resting cards might be left out, and "(f)" could not be told from
  // no card.
  const all = await zib.getCards({ includeDisabled: true });
  // noLongerNeeded is looked at first, since such a card has no activeNextTime either and would
  // pass for one that merely rests.
  const text = ({ cardType, activeNextTime, noLongerNeeded }: any) =>
    noLongerNeeded ? `-${cardType}` : activeNextTime ? cardType : `(${cardType})`;
  // Sorted, so that the expected text does not depend on the order in which the cards come.
  return all.map(text).sort().join(" ");
}

/**
 * The text equals the id, and the card of a cloze has that id as its type, so "c1" names all
 * three.
 */
const cloze = (cId: string): RichText[number] => ({ i: "m", text: cId, cId });
const covers = (...ids: string[]) => ({ items: ids.map((cId) => ({ _id: cId, occlusionCard: { cId } })) });
/**
 * Puts the item into a powerup slot instead of the key, to show that covers of an image are found
 * there too.
 */
const beside = (item: object) => ({
  [ZibFieldKeys.POWERUP_SLOTS]: { [powerupSlotStoreKey("im", "i")]: { v: { v: [item] } } },
});

// A back that is empty, blank or a mere hint gives nothing to ask. Two clozes with the id c1 share
// one card. In the last row the note is switched off before it has cards, so none are made,
// whereas cards that exist already rest, as a later test shows.
test.each([
  ["a line", { key: ["a"] }, ""],
  ["one whose back is still empty", { key: ["a"], value: [] }, ""],
  ["one whose back is a blank", { key: ["a"], value: [" "] }, ""],
  ["one with a hint alone", { key: ["a"], value: [{ i: "m", text: "hint", backHint: true }] }, ""],
  ["front and back", { key: ["a"], value: ["b"] }, "f"],
  ["both directions", { key: ["a"], value: ["b"], enableBackSR: true }, "b f"],
  ["the back alone", { key: ["a"], value: ["b"], enableBackSR: true, disable_forward_card: true }, "b"],
  ["clozes", { key: ["a ", cloze("c1"), cloze("c2"), " b ", cloze("c1")] }, "c1 c2"],
  ["a cloze that is switched off", { key: [cloze("c1"), cloze("c2")], disabled_cloze_ids: ["c2"] }, "c1"],
  ["an image beside the text", beside({ i: "i", url: "a.png", drawingData: covers("c1", "c2") }), "c1 c2"],
  [
    "a drawing that is asked in order, and by one part",
    {
      key: [{ i: "r", imgId: "whole", practiceInOrder: true, drawing: covers("c1", "c2") }],
      disabled_cloze_ids: ["c2"],
    },
    "c1 whole",
  ],
  ["everything switched off", { key: ["a"], value: ["b"], forget: true }, ""],
] as [string, Partial<ZibDocument>, string][])("the cards of %s", async (_, fields, expected) => {
  const zib = await cards.createZib("userA", fields);
  await zib.ensureCardsExistForZib();
  expect(await cardsOf(zib)).toBe(expected);
});

// The cell names its column by the "q" item in its key. It has a front and a back, yet gets no "f"
// until the column asks for forward cards; the cloze c1 needs no such setting.
test("a cell is asked where its column says so, and its clozes always", async () => {
  const column = await cards.createZib("userA", { key: ["capital"] });
  await column.addPowerupByCode(Slot);
  const cell = await cards.createZib("userA", {
    key: [{ i: "q", _id: column._id }],
    value: [cloze("c1"), " is a capital"],
  });
  await cell.setParent(await cards.createZib("userA", { key: ["Paris"] }));
  await cell.ensureCardsExistForZib();
  expect(await cardsOf(cell)).toBe("c1");
  await column.update({ generate_cards_for_column: GenerateCards.FORWARD });
  // The setting was changed on the column, so the cell's cards are brought up to date by hand
  // here.
  await cell.ensureCardsExistForZib();
  expect(await cardsOf(cell)).toBe("c1 f");
});

test("cards follow their note, and one that was practised is never lost", async () => {
  const zib = await cards.createZib("userA", { key: [cloze("c1"), cloze("c2")], value: ["b"] });
  // The change has already begun when it is passed in. Waiting for it and then for the jobs it
  // caused makes the cards read here the settled ones.
  const after = async (change: Promise<unknown>) => {
    await change;
    await cards.followUp();
    return cardsOf(zib);
  };
  // Nothing is changed here; it waits for the jobs that creating the note has caused.
  expect(await after(Promise.resolve())).toBe("c1 c2 f");
  const practised = await zib.getCardByCardTypeAsync("c1");
  await cards.updateCardRepetitionStatus(practised!, { score: RepetitionScore.GOOD });
  const { nextTime } = practised!;

  // Both clozes are gone from the text. c2 was never answered and disappears, while c1 has an
  // answer and is kept as no longer needed.
  expect(await after(zib.update({ key: ["plain"] }))).toBe("-c1 f");
  expect(await after(zib.update({ key: [cloze("c1")] }))).toBe("c1 f");
  // The card fetched before the cloze was removed is in use again, with its old date and its one
  // answer, so no new card has taken its place.
  expect([practised!.activeNextTime, practised!.history.length]).toEqual([nextTime, 1]);
  expect(await after(zib.update({ forget: true }))).toBe("(c1) (f)");
  expect(await after(zib.update({ forget: false }))).toBe("c1 f");
  expect(await after(zib.addPowerupByCode(EditLater))).toBe("(c1) (f)");
  expect(await after(zib.removePowerupByCode(EditLater))).toBe("c1 f");

  const folder = await cards.createZib("userA", { key: ["folder"] });
  await zib.setParent(folder);
  // Practice of a whole folder leaves out the cards of a paused one unless includePaused asks for
  // them.
  const practisable = async (includePaused: boolean) => {
    const items = await folder.allCramItems({ onlyDueCards: false, includePaused });
    return items.map(({ cardType }) => cardType).sort();
  };
  expect(await after(folder.setDeckStatus(DeckStatus.Paused))).toBe("(c1) (f)");
  expect([await practisable(false), await practisable(true)]).toEqual([[], ["c1", "f"]]);
  expect(await after(folder.setDeckStatus(DeckStatus.Active))).toBe("c1 f");
  expect(await after(folder.addPowerupByCode(DisableCards))).toBe("(c1) (f)");
  expect(await after(folder.removePowerupByCode(DisableCards))).toBe("c1 f");
});

test.each([
  ["paused", (folder: ZibObject) => folder.setDeckStatus(DeckStatus.Paused)],
  ["disabled", (folder: ZibObject) => folder.addPowerupByCode(DisableCards)],
])("cards rest while their document lies in a %s folder, and wake when it is moved out", async (_, rest) => {
  const [folder, document] = await Promise.all(["a", "b"].map((key) => cards.createZib("userA", { key: [key] })));
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"] });
  await zib.setParent(document);
  // The folder rests before the document gets there, so the move alone has to put the cards to
  // rest.
  await rest(folder!);
  const states = [];
  // It is written there.
  for (const place of [folder, undefined, folder, undefined]) {
    // The note lies two levels below the folder, and undefined takes the document out of it again.
    // Going in and out twice shows that a card which has woken can be put to rest once more.
    await document!.setParent(place);
    await cards.followUp();
    states.push(await cardsOf(zib));
  }
  expect(states).toEqual(["(f)", "f", "(f)", "f"]);
});

test("a card that has just woken from a rest of its own still rests with its deck", async () => {
  const [deck, elsewhere] = await Promise.all(["a", "b"].map((key) => cards.createZib("userA", { key: [key] })));
  const zib = await cards.createZib("userA", { key: ["front"], value: ["back"], parent: deck!._id });
  const states = [];
  // The changes are functions so that each starts after the one before has settled. A list of
  // promises would start them together, and the order is what is tested: the deck is paused right
  // after the card has woken.
  for (const change of [
    () => zib.ensureCardsExistForZib(),
    () => zib.update({ forget: true }),
    () => elsewhere!.update({ key: ["written meanwhile"] }),
    () => zib.update({ forget: false }),
    () => deck!.setDeckStatus(DeckStatus.Paused),
  ]) {
    await change();
    await cards.followUp();
    states.push(await cardsOf(zib));
  }
  expect(states).toEqual(["f", "(f)", "(f)", "f", "(f)"]);
});

test("lines below a note that are marked as its answer make it a card", async () => {
  const zib = await cards.createZib("userA", { key: ["Colours"] });
  const line = await cards.createZib("userA", { key: [] });
  await line.setParent(zib);
  await line.addPowerupByCode(MultiLineCard);
  await cards.followUp();
  // The line is marked as an answer but still empty, so there is nothing to ask yet.
  expect(await cardsOf(zib)).toBe("");
  await line.update({ key: ["red"] });
  await cards.followUp();
  expect(await cardsOf(zib)).toBe("f");
  await line.setParent(undefined);
  // Read without followUp: the card has to be gone once the line has left, not some jobs later.
  // The same holds below when the line is removed.
  expect(await cardsOf(zib)).toBe("");

  await line.setParent(zib);
  await cards.followUp();
  expect(await cardsOf(zib)).toBe("f");
  await line.remove(RemoveReason.TEST);
  expect(await cardsOf(zib)).toBe("");
});

test("a cloze that is switched off stays so when its line is joined with another one", async () => {
  const [upper, lower] = [
    await cards.createZib("userA", { key: [cloze("c1"), cloze("c2")] }),
    await cards.createZib("userA", { key: [cloze("c2")], disabled_cloze_ids: ["c2"] }),
  ];
  // textBefore is the upper line as it was before it took in the words of the lower one. It had c1
  // alone, so c2 came from the lower line, where it was switched off, and must stay off.
  await upper.mergeAll([lower], { askAboutValues: false, textBefore: { key: [cloze("c1")] } });
  await upper.ensureCardsExistForZib();
  expect(await cardsOf(upper)).toBe("c1");
});

test("a card whose line takes in the next one keeps its own dates", async () => {
  const [upper, lower] = [
    await cards.createZib("userA", { key: ["Q1"], value: ["A1"] }),
    await cards.createZib("userA", { key: ["Q2"], value: ["A2"] }),
  ];
  await cards.followUp();
  const [[own], [other]] = [await upper.getCards(), await lower.getCards()];
  // The lower card gets two answers and the upper one none, so a choice by the longer history
  // would pick the wrong card.
  for (let i = 0; i < 2; i++) await cards.updateCardRepetitionStatus(other!, { score: RepetitionScore.GOOD });
  await upper.update({ value: ["A1", "Q2 A2"] });
  await upper.mergeAll([lower], { askAboutValues: false, textBefore: { key: ["Q1"], value: ["A1"] } });
  await cards.followUp();
  const active = (await upper.getCards()).filter(({ activeNextTime }) => activeNextTime);
  // The upper note was a card with this text before, so its own card stays active although the
  // other one has been practised more.
  expect(active.map(({ _id }) => _id)).toEqual([own!._id]);
  await cards.undoHistory.undo();
  const back = cards.getZibCollection("userA").findOne(lower._id)!;
  // Undoing the merge gives the lower note back its card with both answers.
  expect((await back.getCards()).map(({ history }) => history.length)).toEqual([2]);
});

test("a note that was a card once goes on with the dates of the card that is merged into it", async () => {
  const [former, present] = [
    await cards.createZib("userA", { key: ["Q1"], value: ["A1"] }),
    await cards.createZib("userA", { key: ["Q2"], value: ["A2"] }),
  ];
  await cards.followUp();
  const [[old], [own]] = [await former.getCards(), await present.getCards()];
  // The old card is listed twice, so it has two answers against one of the other card. It must
  // lose all the same, as its note has no back any more when the merge comes.
  for (const card of [old!, old!, own!]) await cards.updateCardRepetitionStatus(card, { score: RepetitionScore.GOOD });
  await former.update({ value: undefined });
  await cards.followUp();
  await former.mergeAll([present], { askAboutValues: false });
  await cards.followUp();
  const active = (await former.getCards()).filter(({ activeNextTime }) => activeNextTime);
  // Here the card that comes in stays active: the note had stopped being a card, and the old dates
  // belong to a question it no longer asks.
  expect(active.map(({ _id }) => _id)).toEqual([own!._id]);
});

test("words of a line whose cards are all off bring their clozes along switched off, and no other one", async () => {
  const from = await cards.createZib("userA", { key: ["a ", cloze("c1")], forget: true });
  const to = await cards.createZib("userA", { key: [cloze("c2")] });
  await cards.followUp();
  await from.update({ key: ["a "] });
  await to.update({ key: [cloze("c2"), cloze("c1")] });
  // The texts were changed before, as when words are moved by hand, and this call takes the card
  // of c1 along. c1 must arrive switched off without the whole target being switched off, so c2 is
  // still practised.
  await cards.moveCards(from, to, false, ["c1"]);
  await cards.followUp();
  expect(await cardsOf(to)).toBe("c2");
});

test("what was learnt goes with a note, comes back with it and passes to the note it is merged into", async () => {
  const [zib, other] = await Promise.all(
    ["a", "b"].map((key) => cards.createZib("userA", { key: [key], value: ["back"] })),
  );
  await cards.followUp();
  const card = await zib!.getCardByCardTypeAsync("f");
  await cards.updateCardRepetitionStatus(card!, { score: RepetitionScore.GOOD });

  await zib!.remove(RemoveReason.TEST, {});
  // A removed note shows no cards, not even resting ones; undoing the removal brings back the card
  // with its answer.
  expect(await zib!.getCards({ includeDisabled: true })).toEqual([]);
  await cards.undoHistory.undo();
  const again = cards.getZibCollection("userA").findOne(zib!._id)!;
  expect((await again.getCardByCardTypeAsync("f"))?.history.length).toBe(1);

  await other!.mergeAll([again], { askAboutValues: false });
  await cards.followUp();
  // Both notes had an "f". The one never answered makes way for the practised one, so a single
  // card with one answer is left.
  expect(await cardsOf(other!)).toBe("f");
  expect((await other!.getCardByCardTypeAsync("f"))?.history.length).toBe(1);

  const third = await cards.createZib("userA", { key: ["c"], value: ["back"] });
  await cards.followUp();
  const [own] = await third.getCards();
  for (let i = 0; i < 2; i++) await cards.updateCardRepetitionStatus(own!, { score: RepetitionScore.GOOD });
  await other!.mergeAll([third], { askAboutValues: false });
  await cards.followUp();
  // Both cards get one more entry by hand, which makes 2 and 3 of 1 and 2. Scheduling must not
  // wake the card that no longer takes part, or the note would ask the same type twice.
  for (const each of await other!.getCards()) await cards.scheduleByHand(each, { ease: 2 });
  const scheduled = await other!.getCards();
  // The default sort compares the pairs as texts, "2,false" before "3,true", which will do for
  // numbers of one digit.
  expect(scheduled.map(({ history, activeNextTime }) => [history.length, !!activeNextTime]).sort()).toEqual([
    [2, false],
    [3, true],
  ]);
});

test("a card that has gone along with words keeps its answers in the trash while its first note gets another one", async () => {
  const from = await cards.createZib("userA", { key: ["Intro. Q"], value: ["A"] });
  await cards.followUp();
  await cards.updateCardRepetitionStatus((await from.getCards())[0]!, { score: RepetitionScore.GOOD });
  const to = await cards.createZib("userA", { key: ["Q"], value: ["A"] });
  await from.update({ key: ["Intro."], value: undefined });
  // The text of the first note now stands in the second one, and its card moves there with the
  // answer. The first note has no back left and needs no card.
  await cards.moveCards(from, to, true);
  await to.remove(RemoveReason.TEST);
  await from.update({ value: ["another"] });
  await cards.followUp();
  // The new back makes a new card without answers. The practised one belongs to the note in the
  // trash and must not be fetched back from there.
  expect((await from.getCards()).map(({ history }) => history.length)).toEqual([0]);

  const { bringBackRemovedZib } = await import("#client/model/trash/restoring.ts");
  await bringBackRemovedZib(to._id, "userA");
  await cards.followUp();
  const back = cards.getZibCollection("userA").findOne(to._id)!;
  expect((await back.getCards()).map(({ history }) => history.length)).toEqual([1]);
  // Restoring the second note returns its answer to it alone, and the first note keeps its own
  // fresh card.
  expect((await from.getCards()).map(({ history }) => history.length)).toEqual([0]);
});

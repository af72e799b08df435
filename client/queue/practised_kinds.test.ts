import { afterEach, beforeEach, expect, test } from "vitest";
import type { QueueCardData } from "#client/cards/practice.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { List, MultiLineCard } = BuiltInPowerupCode;
const { AGAIN, GOOD, HARD } = RepetitionScore;

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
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
  const { openStoredQueue } = await import("./controller/stored_queue.ts");
  const { createQueueCard } = await import("./card/create_queue_card.ts");
  const { MultipleChoiceCard } = await import("./card/multiple_choice_card.ts");
  const { OutlineQueueCard } = await import("./card/outline_queue_card.ts");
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
  const open = (scope = {}) => {
    const { close, queue } = openStoredQueue({ knowledgeBaseId: "userA", ...scope });
    const next = async () => {
      await expect.poll(() => queue.currentCard?.QueueType).not.toBe("Loading");
      const item = queue.currentCard;
      return isCardItem(item) ? createQueueCard(item, queue) : undefined;
    };
    return { close, next, queue };
  };
  return { ...model, addLines, MultipleChoiceCard, open, OutlineQueueCard, write };
}

const lastAnswer = ({ card }: QueueCardData) => {
  const { isFullMultiLineRep, score, subCardScores } = card.history.at(-1)!;
  return { score, lines: subCardScores?.map((line) => line.score), isFullMultiLineRep };
};

test("questions, reversed cards and clozes are practised to the end; what gives another one away waits", async () => {
  const { open, write } = await openPractice();
  await write("Capital of France", "Paris");
  await write("Powerhouse", "Mitochondrion", { enableBackSR: true });
  await write(["The ", { i: "m", text: "ribosome", cId: "1" }, " makes ", { i: "m", text: "proteins", cId: "2" }]);
  const { next, queue } = open();
  const seen: string[] = [];
  for (let card = await next(); card; card = await next()) {
    seen.push(`${card.item.q.getKeyAsString()} ${card.item.cardType}`);
    card.reveal();
    card.grade(GOOD);
  }
  expect(new Set(seen).size).toBe(3);
  expect(queue.currentCard).toMatchObject({ QueueType: "PracticeBuried", numBuriedCards: 2 });
  queue.practiceBuriedCards();
  for (let card = await next(); card; card = await next()) {
    card.goOn();
    card.goOn();
  }
  expect([queue.currentCard, queue.numDone.get(), queue.numRemaining.get()]).toEqual([undefined, 5, 0]);
});

test("of an answer of several lines only the forgotten ones come back", async () => {
  const { addLines, open, OutlineQueueCard, write } = await openPractice();
  const lines = await addLines(await write("Organelles"), ["Nucleus", "Mitochondrion", "Chloroplast", ""]);
  const { next } = open();
  const card = await next();
  if (!(card instanceof OutlineQueueCard)) throw new Error("not asked for lines");
  const shown = () => card.lines.filter((line) => card.isLineShown(line)).length;
  expect(shown()).toBe(0);
  card.reveal();
  expect(shown()).toBe(3);
  card.toggleWrongLine(lines[1]!);
  card.grade(GOOD);
  const again = await next();
  expect(lastAnswer(card.item)).toEqual({ score: GOOD, lines: [GOOD, AGAIN, GOOD], isFullMultiLineRep: true });
  expect(again instanceof OutlineQueueCard && again.askedLines.map(({ _id }) => _id)).toEqual([lines[1]!._id]);
  again!.reveal();
  again!.grade(GOOD);
  await next();
  expect(lastAnswer(card.item)).toEqual({ score: GOOD, lines: [GOOD], isFullMultiLineRep: false });
});

test("the items of a list are asked one by one, and the way back leads through them", async () => {
  const { addLines, open, OutlineQueueCard, write } = await openPractice();
  await addLines(await write("Phases"), ["Prophase", "Metaphase", "Anaphase"], List);
  const { next } = open();
  const card = await next();
  if (!(card instanceof OutlineQueueCard)) throw new Error("not asked for lines");
  const shown = () => card.lines.filter((line) => card.isLineShown(line)).length;
  const answer = (score: typeof GOOD | typeof HARD | typeof AGAIN) => {
    card.reveal();
    card.grade(score);
  };
  answer(HARD);
  expect([shown(), card.back(), shown()]).toEqual([1, true, 1]);
  answer(GOOD);
  answer(GOOD);
  expect([shown(), card.answerFor(AGAIN)?.score]).toEqual([2, GOOD]);
  answer(AGAIN);
  await next();
  expect(lastAnswer(card.item)).toEqual({ score: GOOD, lines: [GOOD, GOOD, AGAIN], isFullMultiLineRep: true });
});

test("a multiple-choice card is answered by choosing", async () => {
  const { addLines, MultipleChoiceCard, open, write } = await openPractice();
  const zib = await write("Where are proteins made?");
  const [ribosome, vacuole] = await addLines(zib, ["Ribosome", "Vacuole"]);
  await zib.setIsMultiChoiceCard(true);
  await ribosome!.setIsMultipleChoiceCorrectAnswerCardItem(true, { skipDefaultCorrect: true });
  const { next } = open();
  const card = await next();
  if (!(card instanceof MultipleChoiceCard)) throw new Error("not asked by options");
  card.goOn();
  expect([card.isRevealed, card.isChoiceMissing.get()]).toEqual([false, true]);
  card.choose(vacuole!);
  expect([card.isRevealed, card.isAnsweredRight, card.proposedGrade]).toEqual([true, false, AGAIN]);
  card.goOn();
  const again = await next();
  if (!(again instanceof MultipleChoiceCard)) throw new Error("not asked again");
  again.choose(ribosome!);
  expect(again.proposedGrade).toBe(GOOD);
});

test("without scheduling nothing is written or counted", async () => {
  const { open, write } = await openPractice();
  const { getQueueActionsTodayIncludingPending } = await import("#client/cards/goals/daily_goal.ts");
  const deck = await write("Geography");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  await createChildZib(deck, { key: ["Capital of France"], value: ["Paris"] }, 0);
  const { next, queue } = open({ subQueueId: deck._id, subQueueAllMode: true, noSRS: true });
  const card = await next();
  card!.reveal();
  card!.grade(GOOD);
  expect(await next()).toBeUndefined();
  expect([card!.item.card.history, queue.numDone.get()]).toEqual([[], 1]);
  expect(getQueueActionsTodayIncludingPending("userA")).toBe(0);
});

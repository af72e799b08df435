/*
 * Tests what becomes of generated cards: the lines they form, the concepts they join, when they
 * are asked and which pictures they carry. One server is started for all tests, and each test that
 * saves something opens a model on it. openExams adds the card modules to such a model and puts
 * the functions needed on one object. The tests call followUp after changes, so that the
 * background jobs have finished before the next step relies on them.
 */
import { afterAll, expect, test } from "vitest";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { GeneratedCard } from "./generated_cards.ts";
import { linesOfCards } from "./save_cards.ts";

const server = await TestServer.start();
// The models were opened on this server, so they are closed before it stops.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * The concept is "Pump" unless a test spreads the result and sets another one.
 */
const card = (card: GeneratedCard, sentence?: string) => ({
  concept: "Pump",
  card,
  sentence,
  sectionIndex: "1",
  sectionTitle: "",
});

// The descriptor comes before the definition here, and still both must end up in one "Pump" line,
// with "Fuel" below it.
test("what belongs to a concept stands below it, whichever comes first", () => {
  const lines = linesOfCards([
    card({ type: "concept_descriptor", descriptor: "Fuel", answer: "ATP" }),
    card({ type: "concept_definition", definition: "Moves *ions*" }, "Pumps move ions."),
    card({ type: "multiline", question: "Which ions?", answers: ["Sodium", "Potassium"] }),
  ]);
  // toMatchObject ignores further fields, so the marked word is checked for its text and not for
  // its kind of mark. Lengths of arrays do count: there must be exactly two lines.
  expect(lines).toMatchObject([
    {
      key: ["Pump"],
      value: ["Moves ", { text: "ions" }],
      sentence: "Pumps move ions.",
      children: [{ key: ["Fuel"], value: ["ATP"] }],
    },
    { key: ["Which ions?"], children: [{ key: ["Sodium"], kind: { isCardItem: true } }, { key: ["Potassium"] }] },
  ]);
});

test("a further definition of a concept stands below it, also where people have a note about it", async () => {
  const model = await openExams();
  const notes = await model.createZib("userA", { key: ["Cells"] });
  await notes.setIsDocument(true);
  const own = await model.createZib("userA", { key: ["Pump"], value: ["Lifts water"] });
  await own.setParent(notes);
  await own.setDelimiterInfo("::");
  await model.followUp();
  // The third repeats the first, so three definitions may leave only two notes below the concept.
  const definitions = ["Moves ions", "Burns ATP", "Moves ions"].map((definition) =>
    card({ type: "concept_definition", definition }),
  );
  await model.saveGeneratedCards(definitions, { parent: notes }, { joinsOwnConcepts: true });
  // The person's own definition is not overwritten; the generated ones go below it.
  expect(own.value).toEqual(["Lifts water"]);
  expect((await own.childrenZibAsync()).map(({ key, value }) => [key, value])).toEqual([
    [["Definition"], ["Moves ions"]],
    [["Definition"], ["Burns ATP"]],
  ]);
});

test("a list is a definition too, and so is the first that one's own concept gets", async () => {
  const model = await openExams();
  const notes = await model.createZib("userA", { key: ["Cells"] });
  const addConcept = async (name: string) => {
    const own = await model.createZib("userA", { key: [name] });
    await own.setParent(notes);
    await own.setDelimiterInfo("::");
    return own;
  };
  // Neither concept has a value. "Engine" gets list items next, while "Action potential" stays
  // empty.
  const [listed, empty] = [await addConcept("Engine"), await addConcept("Action potential")];
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  // Card items below a concept are its definition. "Burns" must therefore become a further
  // definition and not fill the empty value.
  for (const key of ["fuel", "air"]) await (await createChildZib(listed, { key: [key] })).setIsCardItem(true);
  await model.followUp();
  const define = (concept: string, definition: string) => ({
    ...card({ type: "concept_definition", definition }),
    concept,
  });
  // The last two differ only in the case of one letter and must reach the same note: "A" becomes
  // its value, and "B" goes below as a further definition.
  const definitions = [define("Engine", "Burns"), define("Action potential", "A"), define("Action Potential", "B")];
  await model.saveGeneratedCards(definitions, { parent: notes }, { joinsOwnConcepts: true });
  // Writes each child as "key: value", or as its key alone when it has no value, as with "air".
  const shown = async (zib: ZibObject) =>
    (await zib.childrenZibAsync()).map(({ key, value }) => [...(key ?? []), ...(value ?? [])].join(": "));
  // Sorted, since the order of the children does not matter here. `?? undefined` lets null and
  // undefined both count as no value.
  expect([listed.value ?? undefined, (await shown(listed)).toSorted()]).toEqual([
    undefined,
    ["Definition: Burns", "air", "fuel"],
  ]);
  expect([empty.value, await shown(empty)]).toEqual([["A"], ["Definition: B"]]);
});

test("a private concept of the same name stays as it is", async () => {
  const model = await openExams();
  const notes = await model.createZib("userA", { key: ["Cells"] });
  const diary = await model.createZib("userA", { key: ["Diary"] });
  const secret = await model.createZib("userA", { key: ["Heart"], value: ["Is broken"] });
  await secret.setParent(diary);
  await secret.setDelimiterInfo("::");
  // The diary is made private, not "Heart" itself, so the test covers privacy that comes from a
  // note above.
  await diary.setIsPrivate(true);
  await model.followUp();
  const cards = [{ ...card({ type: "concept_definition", definition: "Moves blood" }), concept: "Heart" }];
  const [saved] = await model.saveGeneratedCards(cards, { parent: notes }, { joinsOwnConcepts: true });
  // A new "Heart" is made below the notes, with the generated definition as its value.
  expect([saved!.parent, saved!.value]).toEqual([notes._id, ["Moves blood"]]);
  expect([secret.value, await secret.childrenZibAsync()]).toEqual([["Is broken"], []]);
});

/**
 * Opens the model first and loads the other modules after it. The returned object spreads the
 * model and those modules, so tests can call everything on one name.
 */
async function openExams() {
  const model = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  (await import("#client/storage/ids/current_knowledge_base.ts")).setCurrentKnowledgeBaseId("userA");
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  provide(heavyFunctionModules, (await import("#client/cards/heavy_functions.ts")).cardHeavyFunctions);
  const { waitUntilFinishedAllConsumerJobs: followUp } = await import("#client/storage/locks/consumer_jobs.ts");
  return {
    ...model,
    followUp,
    ...(await import("#client/cards/exams/exam_dates.ts")),
    ...(await import("#client/cards/card/answers.ts")),
    ...(await import("#client/cards/learning_plan/need_to_learn_queue.ts")),
    ...(await import("./save_cards.ts")),
  };
}

test.each([
  ["learnt by the plan of an exam that covers their document", { learningScheduleType: "class_schedule" }, true],
  ["asked every day where an exam has no such plan", {}, false],
])("cards that AI has written are %s", async (_, config, isPlanned) => {
  // The exam has the notes as its source and lies 20 days ahead. The two cases differ only in
  // whether its settings name a class schedule.
  const exams = await openExams();
  const notes = await exams.createZib("userA", { key: ["Cells"] });
  await notes.setIsDocument(true);
  const exam = await exams.createZib("userA", { key: ["Midterm"] });
  await exam.setSources([notes]);
  await exams.followUp();
  const date = new Date(Date.now() + 20 * ONE_DAY_MS);
  await exams.setExamDateForDeck(exam, date, normalizeExamConfig(config, date));

  const written = [
    card({ type: "multiline", question: "Which ions?", answers: ["Sodium", "Potassium"] }),
    card({ type: "concept_descriptor", descriptor: "Fuel", answer: "ATP" }),
  ];
  // The second saved line is the concept "Pump", as the multiline question comes first. The
  // concept is changed near the end of the test.
  const [, concept] = await exams.saveGeneratedCards(written, { parent: notes });
  await exams.followUp();
  const asked = async () => (await notes.allCramItems()).map(({ cardId }) => cardId).sort();
  // Reads `all`, which is declared further down, so it must not be called before that line has
  // run.
  const toLearn = async () => {
    const queue = { documentId: notes._id, examId: exam._id };
    return (await exams.getNeedToLearnQueueCards("userA", { ...queue, cardIds: all })).cardIds.sort();
  };
  const all = (await notes.allCardIdsInDeck({ includeNeedToLearnCards: true })).sort();
  // One card comes from the multiline question with its two answers, and one from the descriptor.
  expect(all).toHaveLength(2);
  // With a plan both cards wait in the exam's queue and none is asked daily; without one it is the
  // other way round.
  expect([await asked(), await toLearn()]).toEqual(isPlanned ? [[], all] : [all, []]);

  // One answer makes it a card like any other, and the exam's end the one that was never asked.
  const first = (await notes.allCardsInDeck({ includeNeedToLearnCards: true })).find(({ _id }) => _id === all[0]);
  await exams.updateCardRepetitionStatus(first!, { score: RepetitionScore.GOOD });
  // The answered card leaves the queue. With a plan the other one still waits there; without a
  // plan the queue was empty before.
  expect([first!.isNotYetLearned(), await toLearn()]).toEqual([false, isPlanned ? [all[1]] : []]);
  await exams.removeExamDate(exam);
  await exams.followUp();
  // The card that was never answered has to be asked now. toContain leaves open whether the
  // answered one is asked too.
  expect(await asked()).toContain(all[1]);
  // What somebody adds to the notes afterwards waits for no exam.
  await first!.getZib()!.setCardDirectionFromString("both");
  await concept!.update({ value: ["Moves ions"] });
  await exams.followUp();
  const cardsOfAll = await notes.allCardsInDeck({ includeNeedToLearnCards: true });
  // The second direction and the new value bring the cards from 2 to 5, and none of them may be
  // waiting to be learnt.
  expect([cardsOfAll.length, cardsOfAll.filter((each) => each.isNotYetLearned())]).toEqual([5, []]);
});

test("a card has its picture as AI got it: with what hides a part of it, and without covers, also when the notes have gone", async () => {
  await openModel(server);
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { readLinkedDrawing, saveLinkedDrawing } = await import("#client/model/payloads/linked_drawings.ts");
  const { picturesOf } = await import("#client/model/payloads/pictures.ts");
  const { outlineTextOf } = await import("./outline_text.ts");
  const { saveGeneratedCards } = await import("./save_cards.ts");
  const notes = await createZib();
  const pump: ImageElement = { i: "i", url: "pump.png", imgId: "x" };
  const line = await createChildZib(notes, { key: [pump] });
  const cover = { _id: "cover", type: "rectangle", occlusionCard: { cId: "c" } };
  // The drawing has an ordinary stroke and a cover that belongs to an occlusion card. Only the
  // stroke may reach the model and the new card.
  await saveLinkedDrawing(line, "x", { changedItems: [{ _id: "bar", type: "stroke" }, cover], deletedItemIds: [] });
  const drawnOn = async (picture: Picture) => (await readLinkedDrawing(notes.owner, picture)).map(({ _id }) => _id);
  const images: ImageElement[] = [];
  // Called for what it puts into `images`; the returned text is not needed here.
  await outlineTextOf([line], images);
  expect(await drawnOn(images[0]!)).toEqual(["bar"]);
  // "<img1>" stands for the first entry of `images`, which is passed along with the card.
  const asked = card({ type: "question_answer", question: "<img1> What is it?", answer: "A pump" });
  const [saved] = await saveGeneratedCards([{ ...asked, images }], { parent: notes });
  // With the original line removed, the drawing has to be found through the picture of the saved
  // card.
  await line.remove(RemoveReason.TEST);
  expect(await drawnOn(picturesOf(saved!)[0]!)).toEqual(["bar"]);
});

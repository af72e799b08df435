/*
 * Runs the removal of unpractised cards and the estimate of cards to come against models opened on
 * one test server. The first test builds a deck with three generated cards and writes a line below
 * one of them; the second builds an exam with two files of two sections each and changes which of
 * them are left out.
 */
import { afterAll, expect, test } from "vitest";
import type { GeneratedCardItem } from "#client/ai/cards/generated_cards.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
// The models go first, since they were opened on this server.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

const cardOn = (question: string): GeneratedCardItem => ({
  ...{ concept: "", sectionIndex: "1", sectionTitle: "" },
  card: { type: "multiline", question, answers: ["One", "Two"] } as GeneratedCardItem["card"],
});

test("cards that nobody has practised go, but not what somebody has written below one", async () => {
  const { createZib } = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { saveGeneratedCards } = await import("#client/ai/cards/save_cards.ts");
  const { enablePrunedCards } = await import("#client/ai/cards/pruned_cards.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__: makeCards } = await import(
    "#client/storage/locks/consumer_jobs.ts"
  );
  const { removeUnpracticedClassicFlashcards } = await import("./practise_sections.ts");

  const deck = await createZib("userA", { key: ["Flashcards"] });
  const [, annotated] = await saveGeneratedCards(["Ice", "Steam"].map(cardOn), { parent: deck });
  // The second card, Steam, gets a line without the marks of generated content, which the removal
  // takes for the person's own words.
  await createChildZib(annotated!, { key: ["As in the sauna"] });
  await enablePrunedCards({ badNotExtremelyUsefulCards: [cardOn("Rain")] }, deck);
  // The removal passes over lines that have no cards, so the waiting jobs have to run before it.
  await makeCards("userA");

  const section = { flashcardsDocZibId: deck._id } as LearnPdfSection;
  // Ice and Rain go, which makes 2. Steam has no history either, but the line below it keeps it.
  expect(await removeUnpracticedClassicFlashcards(deck, section)).toBe(2);
  const left = (await deck.childrenZibAsync()).filter((line) => !line.isTextEmpty());
  expect(left.map((line) => line.getKeyAsString())).toEqual(["Steam"]);
});

test("files and sections that somebody is about to leave out bring an exam no cards", async () => {
  const { createZib } = await openModel(server);
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { writeContentWishes } = await import("../../plan/state/source_state.ts");
  const { estimateCardsToComeFromGuidedLearnPdfs: estimate } = await import("./practise_sections.ts");
  const exam = await createZib("userA", { key: ["Exam"] });
  const [one, other] = await Promise.all([createChildZib(exam), createChildZib(exam)]);
  for (const source of [one, other]) {
    await source.addPowerupByCode(BuiltInPowerupCode.UploadedFile);
    await source.changeLearningContent(({ fields, sections }) => {
      for (const sectionId of ["a", "b"]) sections.set(sectionId, { sectionId, progress: {} } as LearnPdfSection);
      // Both sections are open and no card exists yet, so each one that is wanted adds the full
      // 15.
      fields[ZibFieldKeys.LEARN_PDF_GENERATION] = { sectionOrder: ["a", "b"] };
    });
  }
  const wishes = [
    { sourceId: one._id, isLeftOut: true },
    { sourceId: other._id, sectionId: "b", isLeftOut: true },
  ];
  // A later wish for the same file replaces the earlier one.
  const onSecondThought = [...wishes, { sourceId: one._id, isLeftOut: false }];
  // All four sections give 4 × 15 = 60. Without the first file and section b of the other, one is
  // left: 15. With the first file back there are three: 45. The last figure passes no wishes and
  // must find the written ones by itself.
  const counts = [await estimate(exam), await estimate(exam, wishes), await estimate(exam, onSecondThought)];
  await writeContentWishes(wishes);
  expect([...counts, await estimate(exam)]).toEqual([60, 15, 45, 15]);
});

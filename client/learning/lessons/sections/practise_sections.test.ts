import { afterAll, expect, test } from "vitest";
import type { GeneratedCardItem } from "#client/ai/cards/generated_cards.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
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
  await createChildZib(annotated!, { key: ["As in the sauna"] });
  await enablePrunedCards({ badNotExtremelyUsefulCards: [cardOn("Rain")] }, deck);
  await makeCards("userA");

  const section = { flashcardsDocZibId: deck._id } as LearnPdfSection;
  expect(await removeUnpracticedClassicFlashcards(deck, section)).toBe(2);
  const left = (await deck.childrenZibAsync()).filter((line) => !line.isTextEmpty());
  expect(left.map((line) => line.getKeyAsString())).toEqual(["Steam"]);
});

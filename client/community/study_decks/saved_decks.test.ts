/*
 * Checks saving a deck and writing its cards against a real test server, with the models opened
 * per test. The tests share one server and one sample deck, and each picks its knowledge base
 * before it saves, since saving goes by the current one. Together they hold that repeated calls
 * find what is already there instead of making it again.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { StudyDeck } from "./study_deck.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
// The models are closed first, while the server they talk to is still running.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Wraps a card in what surrounds it once parsed, as the sample deck skips the schema that would
 * otherwise do this.
 */
const item = (concept: string, card: object) => ({ concept, card, sectionIndex: "1", sectionTitle: "" });
/**
 * One plain question and two cards on the concept "Wall", so the cards take two lines, with the
 * descriptor below the second. The cast covers the fields left out.
 */
const studyDeck = {
  _id: "deck1",
  title: "Cells",
  createdAt: 1,
  filtered_outline: "# Cells\n- The nucleus holds the DNA\n- The wall holds all together",
  keyTopics: [],
  cards: [
    item("Nucleus", { type: "question_answer", question: "Where?", answer: "There", priority: "GOOD", citation: "1" }),
    item("Wall", { type: "concept_definition", definition: "Outside", priority: "GOOD", citation: "2" }),
    item("Wall", {
      type: "concept_descriptor",
      descriptor: "made of",
      answer: "Cellulose",
      priority: "GOOD",
      citation: "1, 2",
    }),
  ],
  quiz: [],
} as unknown as StudyDeck;

// Covers three things that a second save could spoil: the user's own name, the folder chosen by
// the user, and the link to the cards.
test("a deck that is saved again keeps its name, its place and its cards", async () => {
  const { getZibCollection } = await openModel(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { ensureCommunityV2StudyDeckFlashcards, ensureCommunityV2StudyDeckSaved } = await import("./saved_decks.ts");
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const { ZibFieldKeys } = await import("#client/records/zib_fields.ts");

  // The first save gives the note that all later steps are compared with.
  const savedZib = await ensureCommunityV2StudyDeckSaved({ studyDeck });
  // As by two quick clicks.
  const [deck, again] = await Promise.all(
    [1, 2].map(() => ensureCommunityV2StudyDeckFlashcards({ savedZib, studyDeck })),
  );
  // The lock makes the second call wait and then find the first one's document.
  expect(again!._id).toBe(deck!._id);
  const biology = await createDocument("userA", { isFolder: true });
  await savedZib.update({ [ZibFieldKeys.KEY]: ["Mine"] });
  await savedZib.setParent(biology);

  // The changed title shows that a new name from the server doesn't replace "Mine".
  await ensureCommunityV2StudyDeckSaved({ studyDeck: { ...studyDeck, title: "All cells" } });
  // Read anew from the collection, so the check sees what is stored and not the object held since
  // the first save.
  const saved = (await getZibCollection("userA").findOneAsync(savedZib._id))!;
  expect([saved.getKeyAsString(), saved.parent]).toEqual(["Mine", biology._id]);
  expect((await ensureCommunityV2StudyDeckFlashcards({ savedZib: saved, studyDeck }))._id).toBe(deck!._id);
  const [nucleus, wall] = await deck!.childrenZibAsync();
  // The third is the first child of "Wall", where the descriptor card stands.
  const cited = [nucleus!, wall!, (await wall!.childrenZibAsync())[0]!].map(
    (zib) => zib[ZibFieldKeys.LEARN_PDF_SOURCE_INFO]?.outlineBulletNumbers,
  );
  // The citations "1", "2" and "1, 2" as numbers, each on the line of its own card.
  expect(cited).toEqual([[1], [2], [1, 2]]);
});

test("each knowledge base has its own copy of a deck, and finds it again", async () => {
  await openModel(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { ensureCommunityV2StudyDeckSaved } = await import("./saved_decks.ts");
  // Switches the knowledge base and then saves. The id "deck2" keeps this apart from the deck of
  // the other tests.
  const save = async (knowledgeBaseId: string) => {
    setCurrentKnowledgeBaseId(knowledgeBaseId);
    return (await ensureCommunityV2StudyDeckSaved({ studyDeck: { ...studyDeck, _id: "deck2" } }))._id;
  };
  const first = await save("userA");
  expect(await save("second")).not.toBe(first);
  // Going back to the first knowledge base has to find its entry again, although another one saved
  // the same deck in between.
  expect(await save("userA")).toBe(first);
});

test("cards are written once also where saving the deck was cut short", async () => {
  await openModel(server);
  (await import("#client/storage/ids/current_knowledge_base.ts")).setCurrentKnowledgeBaseId("userA");
  const { ensureCommunityV2StudyDeckFlashcards, ensureCommunityV2StudyDeckSaved } = await import("./saved_decks.ts");
  const { learnPdfPageResetGeneratedContent } = await import("#client/learning/plan/state/source_state.ts");
  const deck = { savedZib: await ensureCommunityV2StudyDeckSaved({ studyDeck }), studyDeck };
  // Takes away the generated content, to resemble a save that got as far as the note but not to
  // its section.
  await learnPdfPageResetGeneratedContent(deck.savedZib._id);
  const written = await ensureCommunityV2StudyDeckFlashcards(deck);
  // Passes only if the first call stored a section and linked the cards to it, as that link is
  // what the second call looks for.
  expect((await ensureCommunityV2StudyDeckFlashcards(deck))._id).toBe(written._id);
});

/*
 * Checks how a deck from the server is read and what is made of it: the cards to learn, a section
 * and a quiz. The request is replaced by a mock that still applies the real schema, so each deck
 * passes through the same parsing as in use. Most tests change one field of a small deck and look
 * at the result.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
  buildStudyDeckQuizExam,
  fetchStudyDeck,
  splitStudyDeckCardsByPriority,
  studyDeckToLearnSection,
} from "./study_deck.ts";

/**
 * `vi.mock` is moved above the imports, so the mock it uses has to be hoisted as well.
 */
const ask = vi.hoisted(() => vi.fn());
vi.mock("#client/storage/backend/backend_request.ts", async (load) => ({
  ...(await load<object>()),
  // Only this function is replaced. The rest of the module stays real, `idInPath` included, which
  // the first test depends on.
  callServerApi: async (path: string, { schema }: { schema: { parse(reply: unknown): unknown } }) =>
    schema.parse(await ask(path)),
}));

const card = (question: string, priority: string) => ({
  concept: "Cell",
  type: "question_answer",
  question,
  answer: "x",
  priority,
  citation: 2,
});
const deckWith = (changes: object) => ({
  _id: "deck1",
  title: "Cells",
  filtered_outline: "# Cells\n- Nucleus",
  ...changes,
});
/**
 * Sets the reply and fetches, so tests get a parsed deck and not the raw object.
 */
const read = (changes: object) => {
  ask.mockResolvedValue(deckWith(changes));
  return fetchStudyDeck("deck1");
};
beforeEach(() => ask.mockReset());

test("an id from an address reaches no other path", async () => {
  // The async wrapper turns an error thrown before any promise exists into a rejection that
  // `rejects` can see.
  await expect(async () => fetchStudyDeck("..")).rejects.toThrow("is no id");
  ask.mockResolvedValue(deckWith({}));
  await fetchStudyDeck("../../admin");
  expect(ask).toHaveBeenCalledWith("/api/community_v2/study_decks/..%2F..%2Fadmin");
});

/**
 * Each name says where the card ranks; the letters "a" to "c" identify them in the table.
 */
const GOOD = card("a", "GOOD");
const LESS = card("b", "BAD_NOT_EXTREMELY_USEFUL");
const NEVER = card("c", "BAD_DOESNT_NEED_MEMORY");
// The first row also has an unknown priority, a card without content and a null, which end up in
// none of the lists. In the second, "b" moves up for want of a good card and so is not kept as
// well.
test.each([
  [[GOOD, LESS, NEVER, card("d", "OTHER"), { concept: "Cell" }, null], "a", ["b"], ["c"]],
  [[LESS, NEVER], "b", [], ["c"]],
  [[NEVER], "c", [], []],
])("of the cards %j %j is learnt at once", async (cards, enabled, notUseful, noMemory) => {
  const { cardsToEnableImmediately, storedPrunedFlashcards } = splitStudyDeckCardsByPriority(await read({ cards }));
  const questions = (items: readonly { card: { question?: string } }[] = []) => items.map((each) => each.card.question);
  expect(questions(cardsToEnableImmediately)).toEqual([enabled]);
  expect(questions(storedPrunedFlashcards.badNotExtremelyUsefulCards)).toEqual(notUseful);
  expect(questions(storedPrunedFlashcards.badDoesntNeedMemoryCards)).toEqual(noMemory);
});

test("the outline becomes a section, with its pages apart", async () => {
  // Page 3 is named twice and must come out once.
  const deck = await read({ filtered_outline: "# Cells\n- Nucleus\n- PAGES 2, 3\n## Walls\n- PAGES 3" });
  expect(studyDeckToLearnSection(deck)).toMatchObject({
    title: "Cells",
    outlineText: ["# Cells", "- Nucleus", "## Walls"],
    pageNumbers: [2, 3],
  });
});

test("questions of any form become those of a quiz, and only the wanted ones", async () => {
  // The 5 among the wrong answers is no text and has to fall away.
  const choice = { type: "multiple_choice", question: "Where?", correct_answer: "There", wrong_answers: ["Here", 5] };
  const studyDeck = await read({
    quiz: [choice, "nonsense", { type: "essay", question: "Why?", outlineBulletNumbers: [1, "2"] }],
  });
  const questionsOf = (questionIds?: string[]) =>
    buildStudyDeckQuizExam({ studyDeck, savedZibId: "z", questionIds, now: 1 }).questions;
  expect(questionsOf()).toMatchObject([
    { type: "multiple_choice", wrong_answers: ["Here"], outlineBulletNumbers: [] },
    { type: "free_response", question: "", sample_answer: "" },
    { type: "free_response", question: "Why?", outlineBulletNumbers: [1] },
  ]);
  // "2" is the third question by place; "7" doesn't exist and is left out without an error.
  expect(questionsOf(["2", "7"]).map(({ question }) => question)).toEqual(["Why?"]);
});

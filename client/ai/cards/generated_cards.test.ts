/*
 * Checks how a model's JSON reply becomes cards, both while it is still arriving and when
 * complete, and how citations and card counts follow from the sentences of the source.
 */
import { expect, test } from "vitest";
import {
  citedSentence,
  conceptGroupsOf,
  countSourceSentences,
  type GeneratedCard,
  getCardTargetRange,
  toQuestionAndAnswer,
} from "./generated_cards.ts";

/**
 * The card with a blank answer and the group that is a mere string are there to be dropped, which
 * leaves two cards for Pump and one for Cell.
 */
const reply = JSON.stringify([
  {
    concept: "Pump",
    flashcards: [
      { type: "question_answer", question: "What does it move?", answer: "Ions" },
      { type: "question_answer", question: "Without an answer", answer: " " },
      { type: "cloze", sentenceWithOcclusion: "It needs [[c1::ATP]]." },
    ],
  },
  { concept: "Cell", flashcards: [{ type: "concept_definition", definition: "The smallest living thing" }] },
  "nonsense",
]);

test("a reply that grows shows each card once it is whole, and none changes later", () => {
  const last = conceptGroupsOf(reply, { isWhole: true });
  expect(last.map(({ concept, flashcards }) => [concept, flashcards.length])).toEqual([
    ["Pump", 2],
    ["Cell", 1],
  ]);
  const whole = last.flatMap(({ flashcards }) => flashcards);
  // Cuts the reply after every character. A cloze cut off behind `[[c1::` would already pass as a
  // card, so the last card has to be held back until more follows.
  for (let length = 0; length < reply.length; length++) {
    const cards = conceptGroupsOf(reply.slice(0, length), { isWhole: false }).flatMap(({ flashcards }) => flashcards);
    // Cards may lag behind, but those shown have to equal the beginning of the final list.
    expect(cards).toEqual(whole.slice(0, cards.length));
  }
});

test.each<[string, Partial<GeneratedCard>, { question: string; answer: string } | undefined]>([
  [
    "a list",
    { type: "multiline", question: "Which?", answers: ["A", "", "B"] },
    { question: "Which?", answer: "A\nB" },
  ],
  ["a list without items", { type: "multiline", question: "Which?", answers: [" "] }, undefined],
  ["a sentence without a gap", { type: "cloze", sentenceWithOcclusion: "Nothing is hidden." }, undefined],
  [
    "a property",
    { type: "concept_descriptor", descriptor: "fuel", answer: "ATP" },
    { question: "Concept: Pump\nDescriptor: fuel", answer: "ATP" },
  ],
  ["another kind", { type: "constructor" as GeneratedCard["type"], question: "a", answer: "b" }, undefined],
])("question and answer of %s", (_, card, pair) => {
  // "constructor" is a name that every plain object inherits. It yields nothing only because the
  // kind is looked up among own keys.
  expect(toQuestionAndAnswer({ concept: "Pump", card: card as GeneratedCard })).toEqual(pair);
});

test("citations lead to sentences, and their number to that of the cards", () => {
  // The line break ends the heading as a sentence of its own, and the blank line counts for
  // nothing, hence four.
  const text = "The pump moves ions. It needs ATP.\nA heading\n\nCells have pumps.";
  expect(countSourceSentences(text)).toBe(4);
  // A citation may be a bare number, one in brackets or some words of the sentence. Number 9 is
  // beyond the four and finds nothing.
  expect(["2", "[4]", "needs ATP", "9", undefined].map((citation) => citedSentence(text, citation))).toEqual([
    "It needs ATP.",
    "Cells have pumps.",
    "It needs ATP.",
    undefined,
    undefined,
  ]);
  // One sentence gives shares that round to 0 and 0, which the lower bounds lift to 1 and 3.
  expect(getCardTargetRange("summary", 1)).toEqual([1, 3]);
  // Here the shares are 2500 and 5000, and both are capped at 1000.
  expect(getCardTargetRange("exhaustive", 5000)).toEqual([1000, 1000]);
});

import { expect, test } from "vitest";
import { readCardOfLine } from "./card_of_line.ts";
import { partAbout } from "./read_beside.ts";

test.each([
  ["QUESTION: Where? ANSWER: There", "", { type: "question_answer", question: "Where?", answer: "There" }],
  [
    "CONCEPT: Nucleus KIND: descriptor QUESTION: Role ANSWER: Holds the DNA",
    "Nucleus",
    { type: "concept_descriptor", descriptor: "Role", answer: "Holds the DNA" },
  ],
  ["CONCEPT: Nucleus ANSWER: A core", "Nucleus", { type: "concept_definition", definition: "A core" }],
  ["QUESTION: Where?", undefined, undefined],
  ["Sorry, I cannot.", undefined, undefined],
])("“%s” as a card", (output, concept, card) => {
  const read = readCardOfLine(output);
  expect([read?.concept, read?.card]).toEqual([concept, card]);
});

test("of a long source goes along what stands around the words", () => {
  const sentences = ["Walls are thick.", "Cells have walls.", "The nucleus holds the DNA.", "Ribosomes read it."];
  expect(partAbout(sentences, "What does the nucleus hold?", 40)).toContain("nucleus holds");
  expect(partAbout(sentences, "membranes")).toBe(sentences.join(" "));
  expect(partAbout([], "membranes")).toBe("");
});

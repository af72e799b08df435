/*
 * Checks how a model's reply becomes a card and how that card is laid out as lines, with replies
 * written out as strings so that no model is asked. The last test covers which part of a source
 * goes along.
 */
import { expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { lineOfCard, readCardOfLine } from "./card_of_line.ts";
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
  // A reply that can't be read gives undefined for both, as the last two rows expect. A card
  // without a concept has an empty string there instead.
  const read = readCardOfLine(output);
  expect([read?.concept, read?.card]).toEqual([concept, card]);
});

test("a card of a line keeps its picture in the question, and references wherever they are named", () => {
  const picture = { i: RichTextElementKind.IMAGE, url: "%LOCAL_FILE%a.png" } as const;
  const formula = { i: RichTextElementKind.LATEX, text: "ATP" } as const;
  const text = ["Pumps burn ", formula, picture, " all day"];
  const cardOf = (reply: string) =>
    lineOfCard(readCardOfLine(reply)!, text, { isBelowConcept: false, knowledgeBaseId: "kb" });
  // The formula is found although the question writes it in small letters, while “ATPases” stays
  // plain text because only part of the word matches.
  expect(cardOf("QUESTION: What burns atp? ANSWER: Pumps: ATPases burn ATP")).toMatchObject({
    key: ["What burns ", formula, "?", picture],
    value: ["Pumps: ATPases burn ", formula],
  });
  // The picture goes to the line below, which asks, and not to the concept.
  expect(cardOf("CONCEPT: Pump KIND: descriptor QUESTION: Fuel ANSWER: ATP")).toMatchObject({
    key: ["Pump"],
    children: [{ key: ["Fuel", picture], value: [formula] }],
  });
});

test("of a long source goes along what stands around the words", () => {
  const sentences = ["Walls are thick.", "Cells have walls.", "The nucleus holds the DNA.", "Ribosomes read it."];
  expect(partAbout(sentences, "What does the nucleus hold?", 40)).toContain("nucleus holds");
  // Where nothing matches, the source comes whole.
  expect(partAbout(sentences, "membranes")).toBe(sentences.join(" "));
  expect(partAbout([], "membranes")).toBe("");
});

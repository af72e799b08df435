/*
 * Checks that mnemonics and word origins are read out of a model's reply without its headings and
 * signs, also where the reply is cut short or has nothing to offer.
 */
import { expect, test } from "vitest";
import { readEtymology, readMnemonics } from "./term_ideas.ts";

test("mnemonics come with the best one marked, as far as they were written", () => {
  const reply = `VISUAL ASSOCIATION: "A nut." CATCHY PHRASE: "Mighty mitochondria" 2.
    ALLITERATION ASSOCIATION: Neat nut. ANALYSIS: – BEST: CATCHY PHRASE`;
  expect(readMnemonics(reply)).toEqual([
    { kind: "alliteration", text: "Neat nut.", isBest: false },
    { kind: "visual", text: "A nut.", isBest: false },
    { kind: "phrase", text: "Mighty mitochondria", isBest: true },
  ]);
  // The cut falls inside the catchy phrase. A section counts only once the next heading has come,
  // so the half phrase is left out.
  expect(readMnemonics(reply.slice(0, 60)).map(({ kind }) => kind)).toEqual(["visual"]);
});

test.each([
  [
    "**TERM:** photosynthesis\n**photo** _light_\n**synthesis** _putting together_\nMade by light",
    "Made by light\n\n**photo** _light_\n\n**synthesis** _putting together_",
  ],
  ["TERM: nucleus\nA little nut", "A little nut"],
  ["TERM: nucleus", ""],
  ["NONE", ""],
])("the origin of a word: %j", (output, expected) => {
  expect(readEtymology(output)).toBe(expected);
});

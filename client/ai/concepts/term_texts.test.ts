import { expect, test } from "vitest";
import { extractSentenceAroundWord, readEtymology, readMnemonics, withNameLinked } from "./term_texts.ts";

test("a word is explained in its sentence", () => {
  const text = "Cells live. They have a nucleus, which holds DNA! Walls are others.";
  expect(extractSentenceAroundWord(text, text.indexOf("nucleus"), 7)).toEqual({
    sentence: "They have a nucleus, which holds DNA.",
    markedSentence: "They have a *nucleus*, which holds DNA.",
  });
  expect(extractSentenceAroundWord(`${"a".repeat(350)} word`, 351, 4).sentence).toHaveLength(305);
});

test("mnemonics come with the best one marked, as far as they were written", () => {
  const reply = `VISUAL ASSOCIATION: "A nut." CATCHY PHRASE: "Mighty mitochondria" 2.
    ALLITERATION ASSOCIATION: Neat nut. ANALYSIS: – BEST: CATCHY PHRASE`;
  expect(readMnemonics(reply)).toEqual([
    { kind: "alliteration", text: "Neat nut.", isBest: false },
    { kind: "visual", text: "A nut.", isBest: false },
    { kind: "phrase", text: "Mighty mitochondria", isBest: true },
  ]);
  expect(readMnemonics(reply.slice(0, 60)).map(({ kind }) => kind)).toEqual(["visual"]);
});

test.each([
  [
    "**TERM:** photosynthesis\n**photo** _light_\n**synthesis** _together_\nMade with light",
    "Made with light\n**photo** _light_\n**synthesis** _together_",
  ],
  ["TERM: Nucleus\nA little nut", "A little nut"],
  ["NONE", undefined],
  ["TERM: Nucleus", undefined],
])("the origin in “%s”", (reply, text) => {
  expect(readEtymology(reply)).toBe(text);
});

test("only whole words that name a concept become references, and clozes stay", () => {
  const cloze = { i: "m" as const, text: "atp", cId: "1" };
  const reference = { i: "q", _id: "c" };
  expect(withNameLinked(["ATP (atp) isn't ATPase. ", cloze, "ATP"], "atp", "c")).toEqual([
    reference,
    " (",
    reference,
    ") isn't ATPase. ",
    cloze,
    reference,
  ]);
  expect(withNameLinked(["In C++, not C"], "c++", "c")).toEqual(["In ", reference, ", not C"]);
});

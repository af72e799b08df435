/*
 * Pins down how a word's sentence is cut out of its text, how mentions of a concept become
 * references, and when a card's answer counts as a term.
 */
import { expect, test } from "vitest";
import { answerGivenBy, extractSentenceAroundWord, withNameLinked } from "./term_texts.ts";

test("a word is explained in its sentence", () => {
  const text = "Cells live. They have a nucleus, which holds DNA! Walls are others.";
  // The exclamation mark turns into a full stop, because the end of the sentence is cut off and a
  // new one is added.
  expect(extractSentenceAroundWord(text, text.indexOf("nucleus"), 7)).toEqual({
    sentence: "They have a nucleus, which holds DNA.",
    markedSentence: "They have a *nucleus*, which holds DNA.",
  });
  // The cut reaches 300 characters back from 351. With the 4 of the word and the added full stop
  // that makes 305.
  expect(extractSentenceAroundWord(`${"a".repeat(350)} word`, 351, 4).sentence).toHaveLength(305);
});

test.each([
  ["Give 0.5 mg of adrenaline, e.g. into the thigh. Then wait.", "Give 0.5 mg of adrenaline, e.g. into the thigh."],
  ["Wait. It is called adrenaline.[1] Then", "It is called adrenaline."],
  ["Wait. Dr. Smith gave approx. 0.5 mg of adrenaline. Then", "Dr. Smith gave approx. 0.5 mg of adrenaline."],
  ["Hormones → adrenaline (a hormone)", "adrenaline (a hormone)."],
])("in “%s” the sentence is “%s”", (text, sentence) => {
  expect(extractSentenceAroundWord(text, text.indexOf("adrenaline"), 10).sentence).toBe(sentence);
});

test("only whole words that name a concept become references, and a cloze stays one", () => {
  const cloze = { i: "m" as const, text: "atp", cId: "1" };
  const reference = { i: "q", _id: "c" };
  // "ATPase" stays text, and the reference made from the cloze keeps its `cId`.
  expect(withNameLinked(["ATP (atp) isn't ATPase. ", cloze, "ATP"], "atp", "c")).toEqual([
    reference,
    " (",
    reference,
    ") isn't ATPase. ",
    { ...reference, cId: "1" },
    reference,
  ]);
});

test.each([
  ["Question: Where?\n\nAnswer: Mitochondria.", "Mitochondria.", "Mitochondria"],
  ["Answer: one two three four five six seven eight nine", "One two three four five six seven eight nine.", undefined],
  ["Answer: Mitochondria", "They live in mitochondria.", undefined],
  ["Mitochondria", "Mitochondria.", undefined],
])("in “%s” the answer names “%s”", (context, sentence, term) => {
  // Nine words are one too many for a term.
  expect(answerGivenBy(context, sentence)).toBe(term);
});

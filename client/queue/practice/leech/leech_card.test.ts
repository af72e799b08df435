/*
 * Checks how a rewritten question and answer are planned back onto the rich text of a card. Small
 * factories build cards from bare keys and values, written runs the planner on them, and the
 * tables compare the planned writes with the expected ones. The first table holds changed texts,
 * including those that must be refused; the second gives cards their own texts and expects nothing
 * to write.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type LeechCardModel, planLeechRewriteWrites, textsOfLeechCard } from "./leech_card.ts";

/**
 * Behind the cast there is nothing but key and value, so the functions tested here can't call
 * methods of a ZibObject.
 */
const line = (key: RichText, value?: RichText) => ({ key, value }) as ZibObject;
const card = (zib: ZibObject, fields: Partial<LeechCardModel> = {}): LeechCardModel => {
  return { zib, kind: "basic", keyFixed: false, lines: [], backward: false, ...fields };
};
const bold = (text: string) => ({ i: "m", text, b: true }) as const;
const cloze = (cId: string, text: string) => ({ i: "m", text, cId }) as const;
const formula = { i: "x", text: "E=mc^2" } as const;
const picture = { i: "i", url: "a.png" } as const;

/** What would be written, or nothing without a plan. */
function written(model: LeechCardModel, question: string, answer: string) {
  // An empty list is a plan that changes nothing, undefined is a refusal, and the tests tell the
  // two apart. The note itself is left out, so for a list "key" can be that of a line.
  return planLeechRewriteWrites(model, { question, answer })?.writes.map(({ side, richText }) => [side, richText]);
}

const heart = () => card(line(["The ", bold("left"), " side is ", formula, picture], ["arterial"]));
const two = () =>
  card(line(["The ", cloze("a", "nucleus"), " holds the ", cloze("b", "DNA")]), { kind: "cloze", clozeId: "a" });
/** The name of a private note has no words either. */
const amid = () => card(line(["Causes of ", picture, " in horses"], [picture, " then ", picture]));
const between = () =>
  card(line([bold("Bank of England"), " and ", bold("Mint"), ": kinds of ", picture, " here"], ["two"]));
const list = () => card(line(["Parts"]), { kind: "lines", lines: [line(["head"]), line(["foot"])] });

// The models are factories, so each case builds its own card. With the numbered lines, "1. head"
// loses its mark and equals the first line, so "toes" is the one write left.
test.each([
  [
    "formats, formulas and pictures stay where their words do",
    heart,
    "$E=mc^2$ on the left?",
    "arterial",
    [["key", [formula, " on the ", bold("left"), "?", picture]]],
  ],
  [
    "what has no words stays behind those before it",
    amid,
    "What are the causes of in old horses?",
    "then",
    [["key", ["What are the causes of ", picture, " in old horses?"]]],
  ],
  [
    "what has no words stands within no format",
    between,
    "What do the Mint and the Bank of England make?",
    "two",
    [["key", ["What do the ", bold("Mint"), " ", picture, " and the ", bold("Bank of England"), " make?"]]],
  ],
  [
    "words without their format are plain",
    heart,
    "leftish $a+b$ side",
    "red",
    [
      ["key", ["leftish ", { i: "x", text: "a+b" }, " side", picture]],
      ["value", ["red"]],
    ],
  ],
  [
    "the blank takes the answer, and the other cloze stays one",
    two,
    "DNA is in the [?].",
    "cell nucleus",
    [["key", [cloze("b", "DNA"), " is in the ", cloze("a", "cell nucleus"), "."]]],
  ],
  ["another cloze would lose its card", two, "Genes are in the [?].", "nucleus", undefined],
  ["two blanks", two, "The [?] holds the DNA of the [?]", "nucleus", undefined],
  ["a blank of two lines", two, "The [?] holds the DNA", "nu\ncleus", undefined],
  ["numbered lines", list, "Parts", "1. head\n2. toes", [["key", ["toes"]]]],
  ["a line too few", list, "Parts", "head", undefined],
  [
    "asked backwards",
    () => card(line(["Iron"], ["Fe"]), { backward: true }),
    "Fe, the metal",
    "Iron",
    [["value", ["Fe, the metal"]]],
  ],
  ["a name that others refer to", () => card(line(["Iron"], ["Fe"]), { keyFixed: true }), "A metal", "Fe", undefined],
])("%s", (_, model, question, answer, writes) => {
  expect(written(model(), question, answer)).toEqual(writes);
});

test.each([heart, two, list, amid])("the card's own texts change nothing", (model) => {
  // Formats, pictures and blanks pass through plain text and back here. A refusal would fail the
  // test as well.
  const { question, answer } = textsOfLeechCard(model());
  expect(written(model(), question, answer)).toEqual([]);
});

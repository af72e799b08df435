/*
 * Checks which question and answer `cardFace` gives for forward, backward and cloze cards, hidden
 * and revealed, and how neighbouring references are separated. `seen` flattens rich text into a
 * string with brackets for the marks, so that each case fits into a line of a table.
 */
import { expect, test } from "vitest";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { type CardTexts, cardFace, separateAdjacentZibReferences } from "./card_text.ts";

const cloze = (cId: string, text: string): RichTextItem => ({ i: "m", text, cId });
const hint = (mark: string, text: string) => ({ i: "m", text, [mark]: true }) as RichTextItem;

/** As a reader sees it: [blank], <revealed answer>, {marked as a cloze}. */
function seen(text: RichText | undefined): string | undefined {
  return text
    ?.map((item) => {
      if (typeof item === "string") return item;
      if (item.i === "s") return " → ";
      if (item.i === "x") return `$${item.text}$`;
      // An element of another kind shows up as its kind in parentheses, so it cannot go unnoticed
      // in a comparison.
      if (item.i !== "m") return `(${item.i})`;
      // Comes before the check of `cId`, because a blank carries a cloze id as well and would
      // otherwise read as a mark that was left over.
      if (item.hiddenCloze) return `[${item.text}]`;
      if (item.revealedCloze) return `<${item.text}>`;
      return item.cId || item.clozeHint ? `{${item.text}}` : item.text;
    })
    .join("");
}

/**
 * Each side has its own hint, to show that the question keeps its hint and the answer loses it.
 */
const basic = {
  key: ["Capital of France", hint("frontHint", "a river city")],
  value: [hint("backHint", "in Europe"), "Paris"],
};
/**
 * Two neighbouring pieces share the id "1" and a hint follows them: hidden, they become the single
 * blank `[? organelle]`; revealed, they stay two pieces and the hint is gone.
 */
const sentence = {
  key: [
    "The ",
    cloze("1", "mito"),
    cloze("1", "chondrion"),
    hint("clozeHint", "organelle"),
    " makes ",
    cloze("2", "ATP"),
  ],
};
/**
 * The first cloze ends in three braces, and its content must come out as `r^{2}`, with its own
 * brace kept.
 */
const formula: CardTexts = {
  key: ["Area: ", { i: "x", text: "\\pi {{a::r^{2}}} + {{b::0}}", latexClozes: ["a", "b"] }],
};

// The columns are name, texts, card type, question, answer and revealed question. Where the last
// is missing, revealing must leave the question as it was.
test.each<[string, CardTexts, string, string, string?, string?]>([
  ["forward", basic, "f", "Capital of Francea river city", "Paris"],
  ["backward", basic, "b", "in EuropeParis", "Capital of France"],
  ["a front with clozes", { ...sentence, value: ["yes"] }, "f", "The mitochondrion makes ATP", "yes"],
  ["a cloze with a hint", sentence, "1", "The [? organelle] makes ATP", undefined, "The <mito><chondrion> makes ATP"],
  ["a cloze", sentence, "2", "The mitochondrion makes [?]", undefined, "The mitochondrion makes <ATP>"],
  ["all hidden", { ...sentence, hide_all_test_one: true }, "2", "The [‒] makes [?]", undefined, "The [‒] makes <ATP>"],
  ["a cloze in the back", { key: ["a"], value: [cloze("1", "b")] }, "1", "a → [?]", undefined, "a → <b>"],
  ["a formula", formula, "a", "Area: $\\pi \\boxed{?} + 0$", undefined, "Area: $\\pi \\boxed{r^{2}} + 0$"],
])("%s", (_, texts, type, question, answer, revealed = question) => {
  const hidden = cardFace(texts, type, false);
  expect([seen(hidden.question), seen(hidden.answer)]).toEqual([question, answer]);
  expect(seen(cardFace(texts, type, true).question)).toBe(revealed);
});

test("notes that are named one after the other are told apart", () => {
  const [a, b]: RichTextItem[] = [
    { i: "q", _id: "a" },
    { i: "q", _id: "b" },
  ];
  // A comma goes only between direct neighbours; the text " and " already separates the last two.
  expect(separateAdjacentZibReferences([a, b, a, " and ", b])).toEqual([a, ",", b, ",", a, " and ", b]);
});

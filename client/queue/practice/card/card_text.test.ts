/*
 * Checks what a card asks, hides and expects as its answer, by flattening rich text into short
 * strings that can be compared at a glance. Small builders make the marked items, and shared notes
 * feed the tables of cases. textOf writes out a text and seen a whole question, so a wrong blank,
 * hint or leftover mark shows up as a different string.
 */
import { expect, test } from "vitest";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import {
  answerOfFace,
  type CardFace,
  type CardTexts,
  cardFace,
  textDirectionOf,
  withPlainRaisedText,
  withReadings,
} from "./card_text.ts";

const cloze = (cId: string, text: string): RichTextItem => ({ i: "m", text, cId });
const hint = (mark: string, text: string) => ({ i: "m", text, [mark]: true }) as RichTextItem;

/**
 * Braces appear only around items that still carry a cloze id or cloze hint mark, so the expected
 * strings without them also prove that these marks were removed.
 */
function textOf(text: RichText): string {
  const shown = text.map((item) => {
    if (typeof item === "string") return item;
    if (item.i === "s") return " → ";
    if (item.i === "x") return `$${item.text}$`;
    if (item.i !== "m") return `(${item.i})`;
    return item.cId || item.clozeHint ? `{${item.text}}` : item.text;
  });
  return shown.join("");
}

/** As a reader sees it: [blank], <what it reveals>, and {what is still marked as a cloze}. */
function seen({ question }: CardFace, isRevealed: boolean): string {
  const shown = question.map((part) => {
    if (part.kind === "hiddenCloze") return "[‒]";
    if (part.kind !== "blank") return textOf(part.text);
    return isRevealed ? `<${textOf(part.text)}>` : `[${part.hint ?? "?"}]`;
  });
  return shown.join("");
}

const basic = {
  key: ["Capital of France", hint("frontHint", "a river city")],
  value: [hint("backHint", "in Europe"), "Paris"],
};
/**
 * Cloze 1 is split over two items, as with mixed formatting, and must still give one blank. Its
 * hint has no cloze id and is found only because it directly follows.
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
 * The clozes are in the source of the formula, not in a cId, so the question stays a text part and
 * the blank is drawn inside the LaTeX.
 */
const formula: CardTexts = {
  key: [{ i: "x", text: "{{c1::\\frac{a}{b}::ratio}} + {{c2::0}}", latexClozes: ["c1", "c2"] }],
};
/**
 * The image as a whole is the cloze here, so it becomes a blank and not a picture with covered
 * areas.
 */
const picture: CardTexts = { key: ["see ", { i: "i", url: "cell.png", cId: "1" }] };

// Expected are the question, the card hint and the answer. The organelle hint belongs to a cloze,
// so a forward card has no hint from it.
test.each<[string, CardTexts, string, (string | undefined)[]]>([
  ["forward", basic, "f", ["Capital of France", "a river city", "Paris"]],
  ["backward", basic, "b", ["Paris", "in Europe", "Capital of France"]],
  ["a front with clozes", { ...sentence, value: ["yes"] }, "f", ["The mitochondrion makes ATP", undefined, "yes"]],
  ["a hint that was left empty", { key: ["a", hint("frontHint", "\uFEFF")], value: ["b"] }, "f", ["a", undefined, "b"]],
])("a side, its hint and its answer: %s", (_, texts, type, expected) => {
  const face = cardFace(texts, type);
  expect([seen(face, false), face.hint, textOf(answerOfFace(face))]).toEqual(expected);
});

test.each<[string, CardTexts, string, string, string]>([
  ["with a hint", sentence, "1", "The [organelle] makes ATP", "The <mitochondrion> makes ATP"],
  ["beside another", sentence, "2", "The mitochondrion makes [?]", "The mitochondrion makes <ATP>"],
  ["all hidden", { ...sentence, hide_all_test_one: true }, "2", "The [‒] makes [?]", "The [‒] makes <ATP>"],
  ["in the back", { key: ["a"], value: [cloze("1", "b")] }, "1", "a → [?]", "a → <b>"],
  ["in two places", { key: [cloze("1", "a"), " and ", cloze("1", "b")] }, "1", "[?] and [?]", "<a> and <b>"],
  ["over a picture", picture, "1", "see [?]", "see <(i)>"],
  ["in a formula", formula, "c1", "$\\blue{[\\text{ratio}]} + \\gray{0}$", "$\\blue{\\frac{a}{b}} + \\gray{0}$"],
])("a cloze %s", (_, texts, type, hidden, revealed) => {
  // For clozes in text both faces have the same question, and only seen draws them differently.
  // For the formula the flag changes the text itself.
  expect([false, true].map((isRevealed) => seen(cardFace(texts, type, isRevealed), isRevealed))).toEqual([
    hidden,
    revealed,
  ]);
});

test("the answer to a covered part of a picture or page is its label, or else what was read there", () => {
  const covers = [
    { cId: "1", label: ["Golgi"], detectedText: "Go1gi" },
    { cId: "2", detectedText: "nucleus" },
    { cId: "3" },
  ];
  const items = covers.map((occlusionCard) => ({ _id: occlusionCard.cId, type: "shape", occlusionCard }));
  const inText: CardTexts = { key: ["see ", { i: "i", url: "cell.png", drawingData: { items } }] };
  const onPages: CardTexts = { key: ["Cells"], drawing_items: Object.fromEntries(items.map((i) => [i._id, { i }])) };
  // The two notes reach the label by different ways: through the picture part of the question, and
  // through the label of the face when the cover is on a page.
  for (const texts of [inText, onPages]) {
    const answers = covers.map(({ cId }) => textOf(answerOfFace(cardFace(texts, cId))));
    expect(answers).toEqual(["Golgi", "nucleus", ""]);
  }
});

test.each([
  ["12. שלום world", "rtl"],
  ["hello עולם", "ltr"],
  ["42?", "ltr"],
])("%s is read %s", (text, direction) => {
  expect(textDirectionOf([text])).toBe(direction);
});

// Numbers are tested before readings, so the 1 after 東京 becomes ¹ and is not dropped as a reading.
// "st" is neither, and stays as it is.
test.each<[RichText, string]>([
  [
    [
      "日本語",
      { i: "m", text: "にほんご", sup: true },
      "を",
      "勉強",
      { i: "m", text: "べんきょう", sup: true },
      "する",
    ],
    "日本語を勉強する",
  ],
  [["10", { i: "m", text: "-3", sup: true }, " m in 東京", { i: "m", text: "1", sup: true }], "10⁻³ m in 東京¹"],
  [["2", { i: "m", text: "n−1", sup: true }, " on the 1", { i: "m", text: "st", sup: true }], "2^(n−1) on the 1st"],
])("of raised text an answer has numbers, but no readings: %j", (text, expected) => {
  expect(textOf(withPlainRaisedText(text))).toBe(expected);
});

// Only the Han characters at the end of the item before are replaced: 食 becomes た, and べる follows
// unchanged. The raised 1 is no reading and stays.
test("readings take the place of the characters that they stand above, and of nothing else", () => {
  const above = (text: string): RichTextItem => ({ i: "m", text, sup: true });
  const text = ["学校", above("がっこう"), "で", "食", above("た"), "べる", above("1")];
  expect(textOf(withReadings(text))).toBe("がっこうでたべる1");
});

/*
 * Checks how a model's reply to one line is carried back into the stored rich text, so that
 * formats, clozes, formulas and pictures survive where their words do. In each case changesOfLine
 * works out a change from the stored record and a pair of shown and sent text, and changedLine
 * then applies it to that same record. The first table derives the shown text from the stored key,
 * the second states it by hand, and the third splits one line into the two sides of a card.
 */
import { expect, test } from "vitest";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { changedLine, changesOfLine, wordsFor } from "./kept_marks.ts";

const marked = (text: string, marks: object) => ({ i: RichTextElementKind.TEXT, text, ...marks }) as const;
/**
 * Spreading this over another marked item of the same text adds bold and keeps the other marks,
 * which is how an expected item is both cloze and bold.
 */
const bold = (text: string) => marked(text, { [RichTextMark.BOLD]: true });
/**
 * The id is fixed, so two of these in one line would be the same cloze. The case in which Mars and
 * Venus change places therefore builds its second one by hand with the id "b".
 */
const cloze = (text: string) => marked(text, { [RichTextMark.CLOZE]: "a" });
const link = (text: string) => marked(text, { [RichTextMark.INLINE_LINK_URL]: "https://x.org" });
/**
 * It has no text, so a plain reply can't repeat it. "See it here" still has to leave it behind
 * "See", whereas a formula that the reply leaves out is dropped.
 */
const image = { i: RichTextElementKind.IMAGE, url: "%LOCAL_FILE%a.png" } as const;
const formula = (text: string) => ({ i: RichTextElementKind.LATEX, text }) as const;

/** Models that are shown plain words send plain words. */
test.each<[string, RichText, string, RichText]>([
  ["the same words", ["Ions ", bold("move")], "Ions move", ["Ions ", bold("move")]],
  ["a plain word", ["The cat sit on ", bold("mats")], "The cat sits on mats", ["The cat sits on ", bold("mats")]],
  ["a word of another script", ["Это ", bold("молоко")], "Это мясо", ["Это мясо"]],
  ["a word in bold", ["A ", bold("big red"), " cell"], "A big blue cell", ["A ", bold("big "), "blue cell"]],
  ["a word before the first", [bold("Cells"), " live"], "All Cells live", ["All ", bold("Cells"), " live"]],
  ["everything", [bold("Old")], "New", ["New"]],
  ["words at the end", ["One"], "One more", ["One more"]],
  ["words around a formula", ["With ", formula("x^2"), " its"], "With x^2 it is", ["With ", formula("x^2"), " it is"]],
  ["words at a picture", ["See", image, " here"], "See it here", ["See", image, " it here"]],
  ["a formula away", ["With ", formula("x^2")], "With nothing", ["With nothing"]],
  [
    "a typo in a cloze",
    ["It has ", cloze("foor"), " parts"],
    "It has four parts",
    ["It has ", cloze("four"), " parts"],
  ],
  ["words behind a picture away", ["Fig. ", image, " of mice"], "Fig.", ["Fig. ", image]],
  ["a cloze before a last blank", ["It has ", cloze("foor"), " "], "It has four", ["It has ", cloze("four"), " "]],
  ["a cloze before a picture", [cloze("foor"), " ", image], "four", [cloze("four"), " ", image]],
  ["a word into a cloze", [cloze("big cell")], "big red cell", [cloze("big red cell")]],
  ["a blank at its end", ["The heart is red "], "The heart is red.", ["The heart is red. "]],
  [
    "its order",
    ["He wrote ", cloze("Hamlet"), " around 1600"],
    "Around 1600 he wrote the play Hamlet",
    ["Around 1600 he wrote the play ", cloze("Hamlet")],
  ],
  [
    "its beginning",
    ["The capital of France is ", cloze("Paris")],
    "Paris is the capital of France",
    [cloze("Paris"), " is the capital of France"],
  ],
  [
    "its language",
    ["The heart pumps ", cloze("blood"), " quickly"],
    "Das Herz pumpt schnell Blut",
    ["Das Herz pumpt schnell Blut"],
  ],
  [
    "several typos",
    ["The hart haz ", cloze("foor"), " chambrs"],
    "The heart has four chambers",
    ["The heart has ", cloze("four"), " chambers"],
  ],
  [
    "words around a cloze, and a typo in it",
    ["Insulin lowers ", cloze("blood suger")],
    "Insulin reduces blood sugar levels.",
    ["Insulin reduces ", cloze("blood sugar"), " levels."],
  ],
  [
    "a typo in a cloze and everything beside it",
    ["capital of japan: ", cloze("tokio")],
    "The capital of Japan is Tokyo.",
    ["The capital of Japan is ", cloze("Tokyo"), "."],
  ],
  [
    "a cloze whose word stands in the line once more",
    ["It ", cloze("increases"), " uptake and increases storage"],
    "It raises uptake and increases storage",
    ["It ", cloze("raises"), " uptake and increases storage"],
  ],
  ["a year and all around a cloze", ["war began ", cloze("1914")], "It ended in 1918.", ["It ended in 1918."]],
  [
    "clozes that change places",
    [cloze("Mars"), " before ", marked("Venus", { [RichTextMark.CLOZE]: "b" })],
    "Venus before Mars",
    [marked("Venus", { [RichTextMark.CLOZE]: "b" }), " before ", cloze("Mars")],
  ],
  ["a typo in a link", ["see ", link("Wikpedia")], "see Wikipedia", ["see ", link("Wikipedia")]],
  ["words between breaks", ["one\n  two\nthre"], "one two three", ["one\n  two\nthree"]],
  ["new words with a format", ["It is"], "It is **so**", ["It is ", bold("so")]],
  [
    "a format for known words",
    ["A ", cloze("big"), " red 2*3*4 cell"],
    "A **big red** 2*3*4 cell",
    ["A ", { ...cloze("big"), ...bold("big") }, bold(" red"), " 2*3*4 cell"],
  ],
])("a line with %s changed", (_, key, words, after) => {
  // Runs of whitespace become one blank before the model's view is parsed. The breaks expected
  // around "two" can thus come only from the stored key, since neither the shown nor the sent text
  // has them.
  const line = { shown: richTextOfReply(wordsFor(key, "kb").replace(/\s+/g, " ")), sent: richTextOfReply(words) };
  const options = { knowledgeBaseId: "kb", readsCards: false };
  // Words that stay keep their format, but new ones don't inherit that of the words they replace:
  // with "big red" in bold and "blue" sent for "red", only "big " remains bold.
  expect(changedLine({ key }, changesOfLine({ key }, line, options))).toEqual({ key: after });
});

/** As Markdown, in which a line is read anew: signs may be gone that belong to its text. */
test.each<[string, RichText, RichText, RichText, RichText]>([
  ["takes bold away", [bold("a b")], [bold("a b")], ["a ", bold("b")], ["a ", bold("b")]],
  ["formats a cloze", ["a ", cloze("b")], ["a b"], ["a ", bold("b")], ["a ", { ...cloze("b"), ...bold("b") }]],
  ["misses what it was not shown", ["2*3*4 is", image], ["234 is"], ["234 was"], ["2*3*4 was", image]],
  ["repeats what stands for a drawing", ["a ", image], ["a [Drawing]"], ["an [Drawing]"], ["an ", image]],
  [
    "writes a formula anew",
    ["so ", formula("x^2")],
    ["so ", formula("x^2")],
    ["so ", formula("x^3")],
    ["so ", formula("x^3")],
  ],
  ["adds a picture", ["a"], ["a"], ["a ", image], ["a ", image]],
])("a model that %s", (_, key, shown, sent, after) => {
  // What was shown may differ from the key, and only differences between shown and sent count.
  // "234 is" against "234 was" changes one word, so the stored "2*3*4" and the picture stay.
  const options = { knowledgeBaseId: "kb", readsCards: true };
  expect(changedLine({ key }, changesOfLine({ key }, { shown, sent }, options))).toEqual({ key: after });
});

/**
 * The first ">>" belongs to the question and only the second parts the sides, so cutting at the
 * first would leave "What does x" as the key.
 */
const shift = "What does x >> 1 do? >> Halves a numbr";
// Each row expects key, value and sign. A reply with no second side keeps the stored value, even
// if a ">>" stands within its question, and the sign is set only where "::" takes the place of
// ">>".
test.each([
  ["What does x >> 1 do? >> Halves a number", ["What does x >> 1 do?", "Halves a number", undefined]],
  ["What does a shift do? >> Halves a numbr", ["What does a shift do?", "Halves a numbr", undefined]],
  ["What does x >> 1 do? :: Halves a numbr", ["What does x >> 1 do?", "Halves a numbr", "::"]],
  ["What does x >> 2 do?", ["What does x >> 2 do?", "Halves a numbr", undefined]],
  ["What does x >> 2 do to a numbr?", ["What does x >> 2 do to a numbr?", "Halves a numbr", undefined]],
  ["Right shift >> Halves a numbr", ["Right shift", "Halves a numbr", undefined]],
])("%j stands on its sides", (sent, expected) => {
  // These two sides, joined by " >> ", must give exactly the shown line above.
  const card = { key: ["What does x >> 1 do?"], value: ["Halves a numbr"] };
  const change = changesOfLine(card, { shown: [shift], sent: [sent] }, { knowledgeBaseId: "kb", readsCards: true });
  const { key, value } = changedLine(card, change);
  // Spreading both sides also checks that each is a single item, as a side split in two would make
  // the list longer than three.
  expect([...key, ...value!, change.sign]).toEqual(expected);
});

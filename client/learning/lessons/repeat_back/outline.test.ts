/*
 * Pins down how the outline changes as a student's speech, a plan, the writer's edits and the
 * grades reach it. The steps are plain functions from one outline to the next, so the tests chain
 * them in the order a walk would and compare the results as short strings. Several cases use toBe
 * to insist that a step with nothing to do returns the very same object. The fixtures at the top
 * are shared and must not be mutated. The last tests cover the routing of utterances and the
 * highlighting of phrases.
 */
import { describe, expect, onTestFinished, test } from "vitest";
import { installTranslations, setInterfaceLanguageCode } from "#client/runtime/translate.ts";
import {
  addTurn,
  applyGrades,
  applyOutlineEdits,
  emptyOutline,
  type FeynmanOutline,
  onlyTaught,
  retryAlmostBullet,
  routeFeynmanUtterance,
  splitHighlightRuns,
  takeUnwrittenSpeech,
  withAnswerShown,
  withPlan,
} from "./outline.ts";

/**
 * All three targets belong to "Nucleus", and "Wall" has none. Several expectations below rest on
 * this.
 */
const preparation = {
  topics: [{ title: "Nucleus" }, { title: "Wall" }],
  targets: ["one", "two", "three"].map((point) => ({ topic: "Nucleus", point, question: `${point}?` })),
};
const none = { add: [], remove: [], edit: [] };
const outline: FeynmanOutline = { ...emptyOutline, preparation };
/**
 * Topic numbers count from 1, so 1 is "Nucleus". There is no topic 7, and that bullet ends up
 * under 0.
 */
const withBullets = applyOutlineEdits(
  outline,
  {
    ...none,
    add: [
      { topic: 1, text: "It holds the DNA" },
      { topic: 7, text: "Other things" },
    ],
  },
  1,
);
/**
 * Prints id, topic, parent and text: "b3/1b1 a" is bullet b3 in topic 1 below b1, with the text
 * "a".
 */
const show = ({ nodes }: FeynmanOutline) =>
  nodes.map(({ id, topic, parent = "", text }) => `${id}/${topic}${parent} ${text}`);

test("A plan that comes late still says what to ask for, and moves nothing", () => {
  const early = {
    ...addTurn(emptyOutline, "It holds the DNA"),
    preparation: { topics: [{ title: "The cell" }], targets: [] },
  };
  const planned = withPlan(early, preparation).preparation!;
  // New topics go behind the old one, because bullets refer to topics by number and "The cell" has
  // to stay number 1.
  expect(planned.topics.map(({ title }) => title)).toEqual(["The cell", "Nucleus", "Wall"]);
  expect(planned.targets).toBe(preparation.targets);
  // With nothing said yet there are no numbers to preserve, so the plan replaces the preparation
  // entirely.
  expect(withPlan({ ...early, turns: [] }, preparation).preparation).toBe(preparation);
  const asked = addTurn(outline, "It holds the DNA");
  expect(withPlan(asked, { topics: [], targets: [] })).toBe(asked);
});

test("A plan takes the place of what was asked for without one, and of no answer", () => {
  const points = ["It holds the DNA", "It is round"].map((point) => ({ topic: "The cell", point, question: point }));
  const withoutPlan = { topics: [{ title: "The cell" }], targets: points, fallback: true };
  // Grading without any marks turns the two points into the questions q1 and q2. Ids are counted
  // across both kinds of node, so the answer added next is b3.
  const asked = applyGrades(
    { ...addTurn(emptyOutline, "Hm"), preparation: withoutPlan },
    { marks: [], covered: [] },
    1,
  );
  const answered = applyOutlineEdits(asked, { add: [{ under: "q1", text: "The DNA" }], remove: [], edit: [] }, 2);
  const planned = withPlan(answered, preparation);
  expect(planned.preparation!.targets).toBe(preparation.targets);
  // q2 had no answer and goes. q1 stays since b3 hangs below it.
  expect(show(planned)).toEqual(["q1/1 It holds the DNA", "b3/1q1 The DNA"]);
  expect(withPlan(answered, withoutPlan)).toBe(answered);
});

test("A part of a lesson asks for nothing that another one teaches, nor offers its topics", () => {
  const wall = { topic: "Wall", point: "four", question: "four?" };
  const whole = { topics: preparation.topics, targets: [...preparation.targets, wall] };
  // "Nucleus" loses all of its targets and disappears with them.
  expect(onlyTaught(whole, (point) => point === "four")).toEqual({ topics: [{ title: "Wall" }], targets: [wall] });
  // "Wall" has no target in this plan, yet it stays when no point is dropped.
  expect(onlyTaught(preparation, () => true)).toEqual(preparation);
});

describe("speech goes to the writer", () => {
  test("in pieces that it can take, each once and no sign cut in two", () => {
    // The budget counts UTF-16 units. "abcd " takes five and the emoji two more, so a cut at six
    // would split it, and the first piece ends before it.
    let rest = addTurn(addTurn(outline, "abcd 🧬 ef"), "gh");
    const taken: string[] = [];
    for (let i = 0; i < 4; i++) {
      const { newSpeech, previousSpeech, ...place } = takeUnwrittenSpeech(rest, 6);
      taken.push(newSpeech);
      // Carrying the place over is what moves the reading on. Without it every round would take
      // the same piece.
      rest = { ...rest, ...place };
    }
    expect(taken).toEqual(["abcd ", "🧬 ef", "gh", ""]);
    expect(takeUnwrittenSpeech(rest, 6).previousSpeech).toBe("abcd 🧬 ef gh");
  });
});

describe("the writer's edits", () => {
  test("put each thing once below its topic", () => {
    expect(show(withBullets)).toEqual(["b1/1 It holds the DNA", "b2/0 Other things"]);
    // The first addition differs from b1 only in case and is dropped without using up an id, so
    // "a" becomes b3. "b" names b3 from the same batch, but lands beside it below b1, since
    // nesting stops at one level.
    const more = {
      ...none,
      add: [
        { topic: 1, text: "it holds THE dna" },
        { under: "b1", text: "a" },
        { under: "b3", text: "b" },
      ],
    };
    expect(show(applyOutlineEdits(withBullets, more, 2)).slice(2)).toEqual(["b3/1b1 a", "b4/1b1 b"]);
  });

  test("keep what was said of a mistake until it is checked again", () => {
    const graded = applyGrades(withBullets, { marks: [{ id: "b1", mark: "wrong", fix: "Right so" }], covered: [] }, 2);
    // The edit takes the mark away, while the old wording and the fix remain for the next check.
    const [revised] = applyOutlineEdits(graded, { ...none, edit: [{ id: "b1", text: "Better" }] }, 3).nodes;
    expect(revised).toMatchObject({ text: "Better", revised: true, wrongText: "It holds the DNA", fix: "Right so" });
    expect(revised).not.toHaveProperty("mark");
    expect(show(applyOutlineEdits(graded, { ...none, remove: ["b1"] }, 3))).not.toContain("b1/1 It holds the DNA");
  });
});

describe("a check", () => {
  const open = ({ nodes }: FeynmanOutline) =>
    nodes.flatMap((node) => (node.kind === "question" && !node.answered ? [node.point ?? `fix ${node.fixFor}`] : []));

  test("asks for mistakes again, and for two points of a topic at a time", () => {
    // The mistake is asked for first, then two of the three open points. "three" has to wait.
    const first = applyGrades(withBullets, { marks: [{ id: "b1", mark: "wrong" }], covered: [] }, 2);
    expect(open(first)).toEqual(["fix b1", "one", "two"]);
    // The right mark closes the fix and "one" is covered, which makes room for "three".
    const second = applyGrades(first, { marks: [{ id: "b1", mark: "right" }], covered: ["one"] }, 3);
    expect(open(second)).toEqual(["two", "three"]);
  });

  test("takes what is said after the answer was read for another line, and asks no more for it once that is right", () => {
    // Covering all three points leaves the fix for b1 as the only question. It gets the id q3,
    // after b1 and b2.
    const wrong = applyGrades(
      withBullets,
      { marks: [{ id: "b1", mark: "wrong" }], covered: ["one", "two", "three"] },
      2,
    );
    const edit = [{ id: "b1", text: "It holds the genes" }];
    // Once the answer was shown, an edit of b1 no longer rewrites it but becomes b4 below q3.
    // Marking b4 right then settles the fix for b1.
    const saidAgain = applyOutlineEdits(withAnswerShown(wrong, "b1"), { ...none, edit }, 3);
    expect(show(saidAgain)).toContain("b4/1q3 It holds the genes");
    expect(open(applyGrades(saidAgain, { marks: [{ id: "b4", mark: "right" }], covered: [] }, 4))).not.toContain(
      "fix b1",
    );
  });

  test("asks once more for what was almost right only when the student wants it", () => {
    const almost = applyGrades(
      withBullets,
      { marks: [{ id: "b1", mark: "almost" }], covered: ["one", "two", "three"] },
      2,
    );
    expect(open(almost)).toEqual([]);
    expect(open(retryAlmostBullet(almost, "b1", 3))).toEqual(["fix b1"]);
    // b2 was not marked as almost right, so there is nothing to retry.
    expect(retryAlmostBullet(almost, "b2", 3)).toBe(almost);
  });
});

// A command word inside a longer sentence, or a negated one, must not move the student on.
// "unclear" leaves the decision to the caller.
test.each([
  ["ok, next", "goOn"],
  ["What is a nucleus?", "question"],
  ["don't go on yet", "unclear"],
  ["the next thing is that the nucleus holds all of the DNA", "unclear"],
  ["The nucleus holds the DNA", "unclear"],
  ["that's all I know", "goOn"],
  ["Next the blood flows into the lungs.", "unclear"],
  ["Nerve signals skip from node to node", "unclear"],
])("%j is taken as %s", (text, meaning) => {
  expect(routeFeynmanUtterance(text)).toBe(meaning);
});

test("Whoever says the word that the tutor names goes on, in any language", () => {
  // The key has to match the tutor's English line exactly. The word that counts as the command is
  // the one its translation puts in quotes.
  installTranslations("de", {
    "Say “continue” to go on, or ask me a question.": "Sag „Weiter“, oder frag mich etwas.",
  });
  setInterfaceLanguageCode("de");
  // The language is global state, and this resets it even when the expectation fails.
  onTestFinished(() => setInterfaceLanguageCode("en"));
  expect(["Weiter!", "Weiter innen liegt der Kern"].map(routeFeynmanUtterance)).toEqual(["goOn", "unclear"]);
});

test("Only parts of a text stand out", () => {
  const marked = (phrases: string[]) =>
    splitHighlightRuns("negative because of the pump", phrases)
      .map(({ text, isMarked }) => (isMarked ? `[${text}]` : text))
      .join("");
  // Case is ignored in matching but kept in the output, and "of the" adds no second mark inside
  // the longer phrase.
  expect(marked(["Because of the pump", "of the"])).toBe("negative [because of the pump]");
  // This phrase covers 27 of the 28 characters. Marking nearly everything would make nothing stand
  // out, so it is left unmarked.
  expect(marked(["negative because of the pum", ""])).toBe("negative because of the pump");
});

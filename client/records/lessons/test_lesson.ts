/*
 * Sample lessons in the raw form that a model writes, before `readLesson` has parsed them. Both
 * exported lessons are put together from the same slide objects, and `blockId` ties slides,
 * scripts and cards to each other. Tests should spread these objects rather than change them: the
 * reader remembers its result by object, so a change in place would go unseen.
 */
import type { StoredLesson } from "./lesson.ts";

const figure =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 120 60"><circle cx="30" cy="30" r="20" fill="none" stroke="#345"/><text x="60" y="34" font-size="9">nucleus</text></svg>';
/**
 * Shared by the card, its review and the kept cluster, so that all three agree on the words.
 */
const question = { question: "What holds the DNA?", answer: "The nucleus" };

const intro = { kind: "intro", blockId: "b1", section: 0, title: "The cell", markdown: "What a cell is made of." };
const nucleus = {
  kind: "inline-card",
  blockId: "b2",
  section: 0,
  title: "The nucleus",
  markdown: "The nucleus holds the DNA.",
  sourcePageNumbers: [1],
  svg: figure,
  inlineCardData: {
    idea: { id: "i1", kind: "concept" },
    makeCards: true,
    structure: { items: [{ name: "nucleus", details: "", fields: [{ id: "f1", ...question }] }] },
  },
};
const check = {
  kind: "check",
  blockId: "b3",
  section: 0,
  title: "Check",
  check: {
    type: "multiple_choice",
    question: "Where is the DNA?",
    options: ["In the nucleus", "In the wall"],
    correctIndex: 0,
    explanation: "The nucleus holds it.",
  },
};
/**
 * A point may be a plain string; it is read as `{ text, blockId: undefined }`. The kept cards in
 * `lessonWithCards` stand under this slide's `b5`, though their cluster names `b2`.
 */
const repeatBack = {
  kind: "repeat-back",
  blockId: "b5",
  section: 0,
  title: "In your own words",
  repeatBackData: { points: ["The nucleus holds the DNA."] },
};
/**
 * `cardBlockId` points back to the `nucleus` slide, whose question is asked again under another
 * field id.
 */
const review = {
  kind: "inline-card-review",
  blockId: "b6",
  section: 0,
  title: "The nucleus",
  inlineCardData: {
    cardBlockId: "b2",
    structure: { items: [{ name: "nucleus", details: "", fields: [{ id: "question:0", ...question }] }] },
  },
};
const end = { kind: "lesson-complete", blockId: "b4", section: 0, title: "Done", markdown: "" };

/**
 * Stored under `b2`, the block of the `nucleus` slide. Each `at` is found word for word in `say`,
 * in the order of the actions.
 */
const script = {
  status: "done",
  beats: [
    {
      say: "Look at the circle. Inside the nucleus lies the DNA.",
      actions: [
        { action: { type: "figure" }, at: "Look at", source: "1" },
        { action: { type: "show", ids: ["e1"] }, at: "circle", source: "2" },
        { action: { type: "write", text: "**DNA**" }, at: "the DNA", source: "3" },
      ],
    },
  ],
};

/** For tests: the smallest useful lesson. */
export const smallestLesson = {
  generationId: "0c1d2e3f-generation",
  revision: 1,
  slides: [intro, nucleus, check, end],
  videoScriptsBySlideId: { b2: script },
} satisfies StoredLesson;

/** The same, and the card of its second slide is kept. */
export const lessonWithCards = {
  ...smallestLesson,
  slides: [intro, nucleus, check, repeatBack, review, end],
  knowledgeCardsByKey: {
    b5: { status: "done", clusters: [{ blockId: "b2", title: "The nucleus", questions: [question] }] },
  },
} satisfies StoredLesson;

/*
 * Checks how `quizCheckFor` finds a question by the start of its JSON name, and that a requested
 * entry hides the one that came by itself.
 */
import { expect, test } from "vitest";
import { quizCheckFor } from "./quiz_checks.ts";
import { smallestLesson } from "./test_lesson.ts";

const check = { type: "multiple_choice", question: "Where?", options: ["Here", "There"], correctIndex: 0 };
/**
 * Just the first two entries are compared; "Here too" fails because the closing quote belongs to
 * the prefix.
 */
const key = JSON.stringify(["What?", "Here", "A title", "Its text", "mcq", "English"]);

test.each([
  ["as it was written", { quizChecksByKey: { [key]: check } }, "Where?"],
  [
    "none, once somebody has asked for another",
    { quizChecksByKey: { [key]: check }, requestedQuizChecksByKey: { [key]: null } },
    undefined,
  ],
  ["none of another question", { quizChecksByKey: { [key.replace("Here", "Here too")]: check } }, undefined],
])("the options of a card's question: %s", (_, checks, question) => {
  expect(quizCheckFor({ ...smallestLesson, ...checks }, { question: "What?", answer: "Here" })?.question).toBe(
    question,
  );
});

/*
 * Checks three helpers that tell the tutor what the user is at: the kind chosen from a set of
 * contexts, the kind a note most likely has, and the text made from a practice exam question.
 */
import { expect, test } from "vitest";
import { classifyAIAgentContextKind } from "./context_kind.ts";
import { mostLikelyKind } from "./note_kind.ts";
import { makePracticeExamQuestionContext } from "./practice_exam_context.ts";

const context = (type: string, more = {}) => ({ type, text: "", ...more });
// The first context of a row is the primary one, and an empty row leaves it null. Place does not
// decide: the card comes second and still wins over the source file.
test.each([
  [[context("learning_source_file"), context("card")], "flashcard"],
  [[context("visible_zibs"), context("visible_zibs", { isFolder: true })], "folder"],
  [[context("visible_pages", { isHandwritten: true }), context("learning_source_file")], "handwritten_document"],
  [[context("visible_zibs"), context("source_highlight")], "pdf"],
  [[context("selected_zibs")], "text_document"],
  [[], null],
])("%j is a %s", ([primary_context = null, ...additional_contexts], kind) => {
  expect(classifyAIAgentContextKind({ primary_context, additional_contexts })).toBe(kind);
});

// 0.59 is too little and 0.6 is enough. “unclear” gives no kind, however likely it is.
test.each([
  [{ unclear: 0.9, diary: 0.1 }, undefined],
  [{ unclear: 0.4, diary: 0.6 }, "diary"],
  [{ diary: 0.59 }, undefined],
  [undefined, undefined],
])("%j means a %s", (probabilities, kind) => {
  expect(mostLikelyKind(probabilities)).toBe(kind);
});

test("the tutor knows whether an exam shows its answers", () => {
  const question = { examName: "Cells", mode: "practice", questionNumber: 2, totalQuestions: 5, questionText: "Why?" };
  const answers = { questionType: "multiple_choice", wrongAnswerTexts: ["No", "Never"] } as const;
  const { text } = makePracticeExamQuestionContext({ ...question, ...answers, answerRevealed: false });
  expect(text).toMatch(/QUESTION NUMBER:\n2 of 5\n[\s\S]*ANSWER REVEALED:\nfalse\nQUESTION:\nWhy\?\n/);
  // Neither a selected nor a correct answer was passed in. Their headings stay, with a placeholder
  // below each.
  expect(text).toMatch(/SELECTED ANSWER:\n\(none\)\nCORRECT ANSWER:\n\(unknown\)\nWRONG ANSWERS:\n- No\n- Never$/);
  // A grade of false has to be printed as such and not be taken for a missing one.
  const free = { questionType: "free_response", freeResponseIsCorrect: false } as const;
  const graded = makePracticeExamQuestionContext({ ...question, ...free, answerRevealed: true });
  expect(graded.text).toContain("AI GRADE CORRECT:\nfalse\nAI GRADE:\n(none)");
});

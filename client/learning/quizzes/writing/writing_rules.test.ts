/*
 * Pins down the small rules around quiz writing: how options are stored and compared, how replies
 * are read, and how a question is judged and mended. The last test replaces the AI with a function
 * that answers by prompt name, and follows one question through two failed checks, a rewrite and
 * two checks that pass.
 */
import { expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GeneratedQuizQuestion } from "#client/records/practice_exam.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import {
  classifyQuizQuestionsQuality,
  evaluateLearnPdfMcqQualityWithRepair,
  isGivenAwayByLength,
  parseQuizQuestionQuality,
  readRepairedText,
} from "./question_checks.ts";
import { normalizeQuizGenerationOptions, type QuizRequestOptions, quizGenerationOptionsEqual } from "./quiz_options.ts";
import { readAllQuestions, readWholeQuestions } from "./written_questions.ts";

const defaults = {
  questionTypes: ["multiple_choice"],
  difficulty: "easy_recall",
  questionCountMode: "full",
  coverage: "all_topics",
};

// The right side lists only what differs from the defaults. Unknown types and repeats fall out and
// the order is fixed; a count of 12 is dropped while 25 stays; of the two difficulties the hard
// one is stored.
test.each<[object, object]>([
  [{}, {}],
  [
    { questionTypes: ["multiple_choice", "free_response", "free_response", "essay"] },
    { questionTypes: ["free_response", "multiple_choice"] },
  ],
  [{ selectedQuestionCount: 12 }, {}],
  [{ selectedQuestionCount: 25 }, { selectedQuestionCount: 25 }],
  [{ examSkin: {}, examExampleText: "x", examDifficulty: "easier" }, {}],
  [{ difficulties: ["easy_recall", "hard_exam"] }, { difficulty: "hard_exam" }],
  [{ topicFocusText: "  ", simpleEnglish: false }, {}],
])("the options %j are stored as the defaults with %j", (given, expected) => {
  expect(normalizeQuizGenerationOptions(given)).toEqual({ ...defaults, ...expected });
});

test("how a quiz looks makes no other quiz of it, and what it asks about does", () => {
  const examStyle = { kind: "preset", preset: "usmle_single" } as const;
  // Has three fields more than the plain style it is compared with: the skin, cacheBust and
  // focusBulletKeys. None of them may make it count as another quiz.
  const one: QuizRequestOptions = { examStyle, examSkin: { mode: "exam" }, cacheBust: true, focusBulletKeys: ["a"] };
  expect(quizGenerationOptionsEqual(one, { examStyle })).toBe(true);
  expect(quizGenerationOptionsEqual(one, { examStyle, topicFocusText: "ice" })).toBe(false);
});

/**
 * Ten characters against nine: a right answer that is only a little longer, where the draw
 * decides.
 */
const question: GeneratedQuizQuestion = {
  type: "multiple_choice",
  question: "What does it do?",
  correct_answer: "1234567890",
  wrong_answers: ["123456789"],
};

test("only whole questions count while a reply grows, and a reply that is none fails", () => {
  const reply = JSON.stringify({ questions: [question, { ...question, question: "And then?" }] });
  // Reads the reply cut after each character. The count never reaches 2, as the last question in
  // the list is held back even when the reply is complete.
  const counts = [...reply].map((_, n) => readWholeQuestions(reply.slice(0, n + 1)).length);
  expect(new Set(counts)).toEqual(new Set([0, 1]));
  expect(readAllQuestions(reply, false)).toHaveLength(2);
  expect(readAllQuestions('{"questions":[]}', false)).toEqual([]);
  expect(() => readAllQuestions("<html>", false)).toThrow("Failed to generate practice exam.");
});

test("a right answer that is much longer gives itself away always, one that is a little longer mostly", () => {
  expect([0.7, 0.8].map((draw) => isGivenAwayByLength(question, draw))).toEqual([true, false]);
  // Ten characters against seven is much longer, so even a draw of 0.9 rejects it.
  expect(isGivenAwayByLength({ ...question, wrong_answers: ["1234567"] }, 0.9)).toBe(true);
});

test.each([
  ["good", "GOOD"],
  ["GOOD.", "OTHER_BAD"],
  ["BAD_AMBIGIOUS two answers", "BAD_AMBIGIOUS"],
])("the reply %j is the class %s", (reply, quality) => {
  expect(parseQuizQuestionQuality(reply)).toBe(quality);
});

test("a question that lacks its context is written anew and checked again", async () => {
  const material = { examDescription: "", sourceText: "The heart pumps." };
  const mended = "```xml\n<answer><p>What does the heart do?</p></answer>\n```";
  // Answers by prompt name and question text: in a check, any text other than the original passes,
  // so only a real rewrite can turn the outcome to GOOD.
  const run = async (name: string, _version: number, args: Record<string, unknown>) => {
    if (name === "learn_pdf_add_context_to_question") return mended;
    if (args.question !== question.question) return "GOOD";
    return name.endsWith("_2") ? "BAD_REFERENCES_MISSING_ENTITY" : "BAD_WRONG_ANSWER";
  };
  expect(await evaluateLearnPdfMcqQualityWithRepair(question, material, run)).toEqual({
    question: { ...question, question: "What does the heart do?" },
    classification: "GOOD",
  });
  // Tags in capitals are read too, and words after the closing tag are dropped.
  expect(readRepairedText("<QUESTION> Why? </QUESTION> because")).toBe("Why?");

  vi.spyOn(UserDataStore.devToolsOpen, "getNonReactive").mockReturnValueOnce(true);
  const [onRecord] = await classifyQuizQuestionsQuality(
    [question],
    { ...material, imageUrls: [], source: {} as ZibObject },
    run,
  );
  const record = onRecord!.question.developmentDebugMetadata!;
  expect(record).toMatchObject({ finalClassification: "GOOD", didRunAddContextPrompt: true });
  // Two checks of the original, the rewrite, which has no class, then two checks of the new text.
  expect(record.promptTraces.map(({ classification }) => classification)).toEqual([
    "BAD_WRONG_ANSWER",
    "BAD_REFERENCES_MISSING_ENTITY",
    undefined,
    "GOOD",
    "GOOD",
  ]);
});

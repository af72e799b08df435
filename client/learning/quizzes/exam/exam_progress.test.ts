/*
 * Checks when a question and a whole exam count as done, which exam a section shows, and how late
 * questions, a broken-off writing and an ended attempt change an exam. The cases build plain
 * records with `question` and `exam`, hand them to functions that answer a value or a new exam,
 * and compare the result, so no store or set-up is needed. Some chain two modules:
 * `withWrittenQuestions` makes the exam that `isPracticeExamFinished` then judges. The last case
 * stands apart and reads a model's reply about bullets.
 */
import { expect, test } from "vitest";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { readLinkedBullets } from "./backfill_bullets.ts";
import { withoutAttempt, withWrittenQuestions } from "./exam_operations.ts";
import {
  examProgressBySection,
  isPracticeExamFinished,
  isQuestionDone,
  unwrittenQuestionsOf,
} from "./exam_progress.ts";

/**
 * Open unless `fields` says otherwise: it has no answer, no reveal and no bullets. Two calls
 * without `fields` have the same words and answers, so `withWrittenQuestions` takes them for one
 * question. Cases that need several give each its own text.
 */
const question = (fields: Partial<PracticeExamQuestion> = {}): PracticeExamQuestion => ({
  type: "multiple_choice",
  question: "Why does ice float?",
  correct_answer: "Density",
  wrong_answers: ["Colour"],
  ...fields,
});

/**
 * Fully written and without `completedAt`, so whether it is finished hangs on its questions alone
 * until a case sets one of these fields.
 */
const exam = (questions: PracticeExamQuestion[], fields: Partial<PracticeExam> = {}): PracticeExam => ({
  examName: "Quiz on Water",
  questions,
  learnPdfZibId: "source",
  learnPdfSectionId: "section",
  generationOptions: {},
  generationStatus: "completed",
  currentQuestionIndex: 0,
  updatedAt: 1,
  ...fields,
});

test.each<[string, Partial<PracticeExamQuestion>, boolean]>([
  ["an open question", {}, false],
  ["a chosen answer", { selectedAnswerId: "a-0-correct" }, true],
  ["only blanks", { freeResponseAnswer: " \n" }, false],
  ["given up", { answerRevealed: true }, true],
  ["on skipped topics", { outlineBulletNumbers: [2, 3] }, true],
  ["partly on skipped topics", { outlineBulletNumbers: [1, 2] }, false],
  ["without a topic", { outlineBulletNumbers: [] }, false],
  ["taken out by a rule", { removedByCourseRule: true }, true],
])("nothing is left to do: %s", (_, fields, isDone) => {
  // Bullets 2 and 3 are skipped in each row. A question on [1, 2] still has bullet 1 to ask about,
  // and an empty list must not pass as "all skipped", though `every` is true for it.
  expect(isQuestionDone(question(fields), new Set([2, 3]))).toBe(isDone);
});

test("giving up the last question finishes the exam, and one that is being written is never finished", () => {
  const questions = [question({ selectedAnswerId: "a-0-correct" }), question({ answerRevealed: true })];
  expect(isPracticeExamFinished(exam(questions))).toBe(true);
  // The same done questions give the opposite answer, since the writer may still add some.
  expect(isPracticeExamFinished(exam(questions, { generationStatus: "streaming" }))).toBe(false);
});

test("a section shows the exam that its user is in the middle of, else the first one", () => {
  const done = question({ selectedAnswerId: "a-0-correct" });
  const first = exam([done], { updatedAt: 5 });
  // Two of three are done, and it takes more than one to count as begun. That beats `first`, which
  // is finished, although `first` is older.
  const begun = exam([done, done, question()], { updatedAt: 9 });
  // One done question is not enough to count as begun. Neither exam is begun then, so the older
  // one wins: 5 against 9, even though `first` comes second in the record.
  const hardlyBegun = exam([done, question()], { updatedAt: 9 });
  expect(examProgressBySection({ first, begun }).get("section")).toEqual({
    practiceExamId: "begun",
    finishedQuestions: 2,
    totalQuestions: 3,
    finished: false,
  });
  expect(examProgressBySection({ hardlyBegun, first }).get("section")?.practiceExamId).toBe("first");
});

test("a question that comes after a follow-up is added, and none twice", () => {
  const written = ["1", "2", "3"].map((text) => question({ question: text }));
  const answered = { ...written[0]!, selectedAnswerId: "a-0-correct" };
  const followUp = question({ question: "And why?", followUpOf: 0 });
  // Three questions are stored and three come in, so a comparison of counts or places would find
  // nothing new. By their words, "1" and "2" are known and only "3" is added, behind the
  // follow-up. The chosen answer is no part of that comparison, so the answered question is
  // neither doubled nor reset.
  const before = exam([answered, written[1]!, followUp], { generationStatus: "streaming" });
  const after = withWrittenQuestions(before, { incomingQuestions: written, generationStatus: "completed" });
  expect(after.questions).toEqual([answered, written[1], followUp, written[2]]);
});

test.each<[string, Partial<PracticeExam>, number | undefined]>([
  ["a chosen number", { generationOptions: { selectedQuestionCount: 5 } }, 5],
  ["all that its outline calls for", { expectedQuestionCount: 25 }, 25],
  ["fewer than there are", { expectedQuestionCount: 2 }, undefined],
  ["a file of questions, which nobody has counted", { fromQuestionPdf: true }, Infinity],
])("a quiz that broke off says what was wanted: %s", (_, fields, wanted) => {
  // None of the three is a follow-up, so `written` is 3 in each row. With 2 wanted nothing is
  // missing and the whole result is undefined. Against Infinity, 3 always falls short.
  const questions = ["1", "2", "3"].map((text) => question({ question: text }));
  const missing = unwrittenQuestionsOf(exam(questions, { ...fields, generationStatus: "failed" }));
  expect(missing?.wanted).toBe(wanted);
});

test("who was through with a quiz goes on with it while the rest is written, and after that", () => {
  const answered = question({ selectedAnswerId: "a-0-correct", answerRevealed: true });
  const writing = exam([answered], { completedAt: 1, generationStatus: "streaming" });
  // `completedAt` is set and the one question is done, yet streaming is looked at first.
  expect(isPracticeExamFinished(writing)).toBe(false);
  const add = (text: string) =>
    withWrittenQuestions(writing, { incomingQuestions: [question({ question: text })], generationStatus: "completed" });
  // A new question drops `completedAt`, and being open it keeps the exam unfinished. In the next
  // call the words and answers match the stored question, the count stays at 1, and `completedAt`
  // survives.
  expect(isPracticeExamFinished(add("And why?"))).toBe(false);
  // Nothing new came of it.
  expect(isPracticeExamFinished(add(answered.question))).toBe(true);
});

test("an ended attempt leaves the questions as they were written, but for those of a saved deck", () => {
  const answered = question({ selectedAnswerId: "a-0-correct", answerRevealed: true });
  // Both the choice and the reveal are gone, which leaves what the writer made.
  expect(withoutAttempt(exam([answered])).questions).toEqual([question()]);
  const ofDeck = exam([answered], { savedStudyDeckMetadata: { studyDeckId: "deck", source: "built_in" } });
  // A built-in deck keeps the choice, but the reveal goes here too.
  expect(withoutAttempt(ofDeck).questions).toEqual([question({ selectedAnswerId: "a-0-correct" })]);
});

test("bullets are linked by the lines that a model writes", () => {
  // Upper and lower case both count. NONE gives an empty list, which differs from having no entry,
  // as the third line has none.
  const reply = "question 3 bullets 4, 7\nQUESTION 2 BULLETS NONE\nSomething else";
  expect([...readLinkedBullets(reply)]).toEqual([
    [3, [4, 7]],
    [2, []],
  ]);
});

/*
 * Turns a chosen JSON file into a study exam on a new document, and lays an edited question set
 * over an exam that exists. Both paths derive the questions with examQuestionsOf and keep the set
 * as JSON in questionSetJson, so that it can be read again for the next edit.
 */
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { AI_PRACTICE_EXAM_SECTION_ID } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { chooseFile } from "#client/ui/pickers/choose_file.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { learnPdfPageStoreTextPracticeExamData, withoutAttempt } from "../exam/exam_operations.ts";
import { createPracticeExamDocument, openExamOfItsDocument } from "../from_text/text_exam.ts";
import { examQuestionsOf, type QuestionSet, readQuestionSet } from "./question_set.ts";

/** Asks for a file with questions on passages. It becomes an exam on a document of its own. */
export async function openQuestionSetFile(): Promise<void> {
  const file = await chooseFile(".json,application/json", "question-set-file");
  if (file) await openQuestionSet(file.name.replace(/\.json$/i, ""), file);
}

async function openQuestionSet(examName: string, file: File): Promise<void> {
  const questionSetJson = await file.text();
  const set = readQuestionSet(questionSetJson);
  if (!set) {
    toast.error(translate("There are no questions in this file."));
    return;
  }
  // The document has to come first, because its _id is stored with the exam. A file without
  // questions has already left above, so no empty document stays behind.
  const document = await createPracticeExamDocument(examName, []);
  const examId = await learnPdfPageStoreTextPracticeExamData(examName, examQuestionsOf(set), {
    ...{ questionSetJson, learnPdfZibId: document._id, learnPdfSectionId: AI_PRACTICE_EXAM_SECTION_ID, mode: "study" },
    generationOptions: { examStyle: { kind: "preset", preset: "mcat_passage_set" } },
  });
  await openExamOfItsDocument(document, examId);
}

/** Answers stay as long as the questions are the same ones in the same order. Else a new attempt begins. */
export function withQuestionSet(exam: PracticeExam, set: QuestionSet): PracticeExam {
  const written = examQuestionsOf(set);
  const changed = { ...exam, questionSetJson: JSON.stringify(set) };
  // The lengths are compared first, so the index into exam.questions holds in the second test. A
  // new text for b in a, b, c counts as the same questions; a, b, c turned into s, c does not.
  const areSame =
    written.length === exam.questions.length &&
    written.every(({ bankQuestionId }, index) => bankQuestionId === exam.questions[index]!.bankQuestionId);
  // The new fields go over the stored question, so what examQuestionsOf doesn't write, such as the
  // chosen answer, stays.
  return areSame
    ? { ...changed, questions: written.map((question, index) => ({ ...exam.questions[index]!, ...question })) }
    : withoutAttempt({ ...changed, questions: written });
}

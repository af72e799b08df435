/*
 * Opens a quiz made of the questions that a source file itself contains. An exam taken over
 * earlier is looked up in the store first; only without one is the file's text read and given to
 * startQuiz as a past exam. The session then opens on whichever exam id came out.
 */
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { AI_PRACTICE_EXAM_SECTION_ID } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { getFileTextForSourceFile } from "../../plan/source_text/source_text.ts";
import { examStore } from "../exam/exam_store.ts";
import { outlineOfText } from "../from_text/pasted_text.ts";
import { openSessionQuiz } from "../open_quiz.ts";
import { usualSessionMode } from "../session/session_mode.ts";
import { mayWriteQuiz } from "./may_write_quiz.ts";
import { normalizeQuizGenerationOptions } from "./quiz_options.ts";
import { startQuiz, wholeScope } from "./quiz_runner.ts";

/** For a source that is an exam itself: its own questions, as they stand there. They are taken over once. */
export async function startPdfPracticeAction(source: ZibObject): Promise<void> {
  // Failed exams are left out, so the next start takes the questions over anew. One still being
  // written counts, and the most recently updated wins.
  const [latest] = Object.entries(await examStore.readAll(source._id))
    .filter(([, exam]) => exam.fromQuestionPdf && exam.generationStatus !== "failed")
    .sort(([, one], [, other]) => other.updatedAt - one.updatedAt);
  // No id comes back when mayWriteQuiz says no, and then nothing opens.
  const examId = latest?.[0] ?? (await takeOverQuestions(source));
  if (examId) openSessionQuiz([{ examId, learnPdfZibId: source._id }]);
}

async function takeOverQuestions(source: ZibObject): Promise<string | undefined> {
  if (!(await mayWriteQuiz([source]))) return undefined;
  const title = sharedName(source);
  return startQuiz({
    request: { zib: source },
    name: title,
    sectionId: AI_PRACTICE_EXAM_SECTION_ID,
    options: normalizeQuizGenerationOptions({ examStyle: { kind: "custom", title, setStructure: "single" } }),
    fields: { fromQuestionPdf: true, mode: usualSessionMode() },
    async prepare() {
      const text = await getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: true });
      // A file of nothing but white space ends here, before an outline is made of it.
      if (!text.trim()) throw new Error(translate("No text content found in file"));
      return {
        scope: wholeScope(outlineOfText(text)),
        material: { text, imageUrls: [] },
        isSectionQuiz: false,
        isPastExam: true,
      };
    },
  });
}

import { isReportableAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { GeneratedQuizQuestion, PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { wordsForFailure } from "../../plan/pipeline/failure_words.ts";
import { isAiCallError } from "../../plan/pipeline/learning_prompt.ts";
import { learnPdfPageUpdateStreamingPracticeExamData as update } from "../exam/exam_operations.ts";
import { examStore } from "../exam/exam_store.ts";
import { QuizNoQuestionsError } from "./no_questions.ts";
import { wantedQuestionCount } from "./quiz_options.ts";

type OnQuestions = (questions: readonly GeneratedQuizQuestion[]) => void;

export interface WriterJob {
  practiceExamId: string;
  learnPdfZibId: string;
  /** Tells of all questions so far, each time there are more. */
  generate(onQuestions: OnQuestions): Promise<readonly GeneratedQuizQuestion[]>;
  describeNoQuestions(error: QuizNoQuestionsError): { message: string; isReportable: boolean };
  /** For reports. */
  details: Record<string, unknown>;
}

/** Has questions written into a stored exam, each as soon as it is there, and ends the exam's writing in any case. */
export async function runPracticeExamGeneration(job: WriterJob): Promise<void> {
  const { learnPdfZibId, practiceExamId } = job;
  const exam = { practiceExamId, learnPdfZibId };
  const startedAt = performance.now();
  let storing = Promise.resolve();
  let longest = 0;
  const store = (incomingQuestions: readonly GeneratedQuizQuestion[]) => {
    if (incomingQuestions.length <= longest) return;
    longest = incomingQuestions.length;
    storing = storing.then(() => update({ ...exam, incomingQuestions, generationStatus: "streaming" }));
    // It is waited for below.
    storing.catch(() => {});
  };
  try {
    const incomingQuestions = await job.generate(store);
    await storing;
    if (incomingQuestions.length === 0) throw new Error(translate("No quiz questions generated."));
    await update({ ...exam, incomingQuestions, generationStatus: "completed" });
  } catch (error) {
    // Of two failures the first one counts.
    await storing.catch(() => {});
    const { isReportable, message } =
      error instanceof QuizNoQuestionsError
        ? job.describeNoQuestions(error)
        : { message: wordsFor(error), isReportable: !isAiCallError(error) || isReportableAiCallError(error) };
    if (isReportable) {
      const elapsedMs = Math.round(performance.now() - startedAt);
      const extra = { ...job.details, ...exam, partialQuestionCount: longest, elapsedMs, error };
      reportErrorToSentry("Practice exam generation failed", { extra });
    }
    await endWriting(practiceExamId, learnPdfZibId, message, error instanceof QuizNoQuestionsError);
  }
}

/** What went wrong, for the user. */
export const wordsFor = (error: unknown): string =>
  wordsForFailure(error, translate("Failed to generate practice exam."));

const LEAVING_MS = 1000;

/** What is there can be answered. As long as questions are missing, the exam says why and can be written on. */
export async function endWriting(
  practiceExamId: string,
  learnPdfZibId: string,
  message: string,
  isNothingLeftToAsk = false,
): Promise<void> {
  // The requests of a window that closes fail too. It is gone by then, and the next one goes on with the writing.
  await sleep(LEAVING_MS);
  await examStore.change(practiceExamId, learnPdfZibId, ({ generationError, sourceText, ...exam }): PracticeExam => {
    const written = exam.questions.filter(({ followUpOf }) => followUpOf === undefined).length;
    const isWhole = written >= wantedQuestionCount(exam) || (written > 0 && isNothingLeftToAsk);
    return isWhole
      ? { ...exam, generationStatus: "completed" }
      : { ...exam, sourceText, generationStatus: "failed", generationError: message };
  });
}

import {
  AI_PRACTICE_EXAM_SECTION_ID,
  type GeneratedQuizQuestion,
  type PracticeExam,
  type PracticeExamQuestion,
} from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { isPracticeExamFinished } from "./exam_progress.ts";
import { examStore, findSource } from "./exam_store.ts";
import { quizTopicsOf } from "./section_topics.ts";

export interface NewExamOptions extends Partial<Omit<PracticeExam, "examName" | "questions">> {
  learnPdfZibId: string;
}

/** Stores a new exam and answers its id. One without questions counts as being written. */
export async function learnPdfPageStoreTextPracticeExamData(
  examName: string,
  questions: readonly PracticeExamQuestion[],
  { learnPdfSectionId = "", generationOptions = {}, ...options }: NewExamOptions,
  examId: string = newPracticeExamId(),
): Promise<string> {
  await examStore.add(examId, {
    ...options,
    examName,
    questions: questions.map((question) => ({ ...question })),
    learnPdfSectionId,
    generationOptions,
    generationStatus: questions.length > 0 ? "completed" : "streaming",
    currentQuestionIndex: 0,
    updatedAt: currentTimeMs(),
  });
  return examId;
}

export interface StreamingExamUpdate {
  practiceExamId: string;
  learnPdfZibId: string;
  /** All that the writer has written until now. */
  incomingQuestions?: readonly GeneratedQuizQuestion[];
  generationStatus: PracticeExam["generationStatus"];
  generationError?: string;
}

export function learnPdfPageUpdateStreamingPracticeExamData(update: StreamingExamUpdate): Promise<void> {
  return examStore.change(update.practiceExamId, update.learnPdfZibId, (exam) => withWrittenQuestions(exam, update));
}

/**
 * Follow-ups and replacements stand among the stored questions, so what is new shows by its words and not by its number. Whoever was
 * through with the exam has something left to answer then.
 */
export function withWrittenQuestions(
  { generationError, sourceText, ...exam }: PracticeExam,
  {
    incomingQuestions = [],
    generationStatus,
    ...update
  }: Omit<StreamingExamUpdate, "practiceExamId" | "learnPdfZibId">,
): PracticeExam {
  const known = new Set(exam.questions.map(keyOfQuestion));
  const questions = [...exam.questions];
  for (const question of incomingQuestions) {
    const key = keyOfQuestion(question);
    if (known.has(key)) continue;
    known.add(key);
    questions.push({ ...question });
  }
  const error = update.generationError ?? generationError;
  const { completedAt, testSubmittedAt, ...open } = exam;
  return {
    ...(questions.length > exam.questions.length ? open : exam),
    questions,
    generationStatus,
    ...(generationStatus !== "completed" && sourceText && { sourceText }),
    ...(generationStatus === "failed" && error && { generationError: error }),
    updatedAt: currentTimeMs(),
  };
}

function keyOfQuestion({ type, question, ...answers }: GeneratedQuizQuestion): string {
  return JSON.stringify([type, question, answers.correct_answer, answers.wrong_answers, answers.sample_answer]);
}

/** Ends the attempt, so that the exam can be taken again. The answers of a deck's own questions stay. */
export function learnPdfPageClearPracticeExamAttemptState(examId: string, zibId: string): Promise<void> {
  return examStore.change(examId, zibId, withoutAttempt);
}

export function withoutAttempt(exam: PracticeExam): PracticeExam {
  const now = currentTimeMs();
  const keepsAnswers = exam.savedStudyDeckMetadata?.source === "built_in";
  return {
    ...exam,
    questions: exam.questions.map((question) => withoutAnswer(question, keepsAnswers)),
    attempt: { kind: "study", number: attemptNumberOf(exam) + 1 },
    currentQuestionIndex: 0,
    completedAt: now,
    updatedAt: now,
  };
}

export const attemptNumberOf = (exam: PracticeExam): number => exam.attempt?.number ?? 1;

function withoutAnswer(question: PracticeExamQuestion, keepsAnswer: boolean): PracticeExamQuestion {
  const { answerRevealed, answerLocked, answerFinalizedAt, needToUpdateMainMasteryTracking, ...kept } = question;
  if (keepsAnswer) return kept;
  const { selectedAnswerId, freeResponseAnswer, freeResponseGrade, examResponse, ...asWritten } = kept;
  return asWritten;
}

/** The exam of the section that "Quiz Me" goes on with: the one touched last. */
export async function learnPdfPageFindInProgressPracticeExam(
  zibId: string,
  sectionId: string,
): Promise<{ practiceExamId: string; data: PracticeExam } | undefined> {
  const content = await (await findSource(zibId))?.getLearningContent();
  const isOpen = (exam: PracticeExam) =>
    !isPracticeExamFinished(exam, quizTopicsOf(content?.sections.get(sectionId), exam).skippedBullets);
  return Object.entries(await examStore.readAll(zibId))
    .map(([practiceExamId, data]) => ({ practiceExamId, data }))
    .filter(({ data }) => data.learnPdfSectionId === sectionId && !data.fromQuestionPdf)
    .filter(({ data }) => isOpen(data))
    .sort((one, other) => other.data.updatedAt - one.data.updatedAt)[0];
}

/** For the writer of the next exam, which should not ask the same again. */
export async function learnPdfPageGetPracticeExamQuestionTextsForSection(
  zibId: string,
  sectionId: string,
): Promise<string[]> {
  const exams = Object.values(await examStore.readAll(zibId));
  return exams
    .filter((exam) => exam.learnPdfSectionId === sectionId)
    .flatMap((exam) => exam.questions.map(({ question }) => question));
}

/** Why there is nothing to answer, for the user. */
export function getPracticeExamGenerationErrorText({
  generationError,
  generationStatus,
}: Pick<PracticeExam, "generationError" | "generationStatus">): string | undefined {
  if (generationError) return generationError;
  return generationStatus === "failed" ? translate("Failed to generate practice exam.") : undefined;
}

/** Whether all is known that its questions are written from. */
export const canBeWrittenAgain = ({ learnPdfSectionId, sourceText }: PracticeExam): boolean =>
  learnPdfSectionId !== AI_PRACTICE_EXAM_SECTION_ID || !!sourceText;

export function newPracticeExamId(): string {
  const part = () => Math.random().toString(36).slice(2, 15);
  return part() + part();
}

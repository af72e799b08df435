import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { resultOfCloze } from "../questions/cloze_answer.ts";
import { wantedQuestionCount } from "../writing/quiz_options.ts";

/** The user has said something, if only "I don't know". */
export function isQuestionAnswered(question: PracticeExamQuestion): boolean {
  const cloze = resultOfCloze(question);
  if (cloze) return cloze !== "open";
  return !!question.selectedAnswerId || !!question.freeResponseAnswer?.trim();
}

/** `skippedBullets`: those of the outline that lie on topics which the user skips. */
export function isQuestionSkipped(question: PracticeExamQuestion, skippedBullets: ReadonlySet<number>): boolean {
  const bullets = question.outlineBulletNumbers?.filter((number) => number > 0) ?? [];
  return bullets.length > 0 && bullets.every((number) => skippedBullets.has(number));
}

/** Nothing is left to do about it: answered, given up, skipped, or taken out of the quiz. */
export function isQuestionDone(question: PracticeExamQuestion, skippedBullets: ReadonlySet<number>): boolean {
  return (
    isQuestionAnswered(question) ||
    !!question.answerRevealed ||
    !!question.removedByCourseRule ||
    isQuestionSkipped(question, skippedBullets)
  );
}

const NOTHING_SKIPPED: ReadonlySet<number> = new Set();

/** Whether "Quiz Me" should write a new one. An exam that is still being written is not finished. */
export function isPracticeExamFinished(exam: PracticeExam, skippedBullets = NOTHING_SKIPPED): boolean {
  if (exam.generationStatus === "streaming") return false;
  if (exam.completedAt) return true;
  return exam.questions.every((question) => isQuestionDone(question, skippedBullets));
}

/** Its writing broke off: only so many questions are there. Nothing for one without any. */
export function unwrittenQuestionsOf(exam: PracticeExam): { written: number; wanted: number } | undefined {
  const written = exam.questions.filter(({ followUpOf }) => followUpOf === undefined).length;
  const wanted = wantedQuestionCount(exam);
  return exam.generationStatus === "failed" && written > 0 && written < wanted ? { written, wanted } : undefined;
}

export interface SectionExamProgress {
  practiceExamId: string;
  finishedQuestions: number;
  totalQuestions: number;
  finished: boolean;
}

/** What the card of a section shows: the exam that the user is in the middle of, else the first one. */
export function examProgressBySection(
  exams: Readonly<Record<string, PracticeExam>>,
  skippedBulletsOf: (sectionId: string, exam: PracticeExam) => ReadonlySet<number> = () => NOTHING_SKIPPED,
): Map<string, SectionExamProgress> {
  const chosen = new Map<string, { progress: SectionExamProgress; updatedAt: number; isBegun: boolean }>();
  for (const [practiceExamId, exam] of Object.entries(exams)) {
    if (exam.fromQuestionPdf) continue;
    const { learnPdfSectionId: sectionId, questions, updatedAt = 0 } = exam;
    const skipped = skippedBulletsOf(sectionId, exam);
    const finished = isPracticeExamFinished(exam, skipped);
    const finishedQuestions = questions.filter((question) => isQuestionDone(question, skipped)).length;
    const isBegun = !finished && finishedQuestions > 1;
    const other = chosen.get(sectionId);
    if (other && !isBetter({ isBegun, updatedAt }, other)) continue;
    const progress = { practiceExamId, finishedQuestions, totalQuestions: questions.length, finished };
    chosen.set(sectionId, { progress, updatedAt, isBegun });
  }
  return new Map([...chosen].map(([sectionId, { progress }]) => [sectionId, progress]));
}

type Candidate = { isBegun: boolean; updatedAt: number };

/** Among those begun the newest counts, among the others the oldest. */
function isBetter(one: Candidate, other: Candidate): boolean {
  if (one.isBegun !== other.isBegun) return one.isBegun;
  return one.isBegun ? one.updatedAt > other.updatedAt : one.updatedAt < other.updatedAt;
}

/** An attempt has ended, and its answers can still be looked at. While more questions are written it goes on. */
export const areResultsShown = ({ completedAt, generationStatus, questions }: PracticeExam): boolean =>
  !!completedAt &&
  generationStatus !== "streaming" &&
  questions.length > 0 &&
  questions.every(({ answerRevealed }) => answerRevealed);

import type { PracticeExam } from "#client/records/practice_exam.ts";
import { type AnswerResult, resultOf } from "../questions/exam_questions.ts";
import { isQuestionSkipped } from "./exam_progress.ts";

export interface ExamScore {
  /** A whole number from 0 to 100. */
  scorePercent: number;
  correctCount: number;
  /** All that count: neither open questions nor those that nobody could grade. */
  totalQuestions: number;
  /** Typed answers that are still without a grade. */
  ungradedCount: number;
  openCount: number;
  /** By the place of the question. Nothing for one that takes no part. */
  results: readonly (AnswerResult | undefined)[];
}

/** Giving up counts as wrong. */
export function examScore({ questions }: PracticeExam, skippedBullets: ReadonlySet<number>): ExamScore {
  const results = questions.map((question, index) =>
    question.removedByCourseRule || isQuestionSkipped(question, skippedBullets) ? undefined : resultOf(question, index),
  );
  const count = (wanted: AnswerResult) => results.filter((result) => result === wanted).length;
  const correctCount = count("right");
  const totalQuestions = correctCount + count("wrong");
  return {
    scorePercent: totalQuestions === 0 ? 0 : Math.round((correctCount / totalQuestions) * 100),
    correctCount,
    totalQuestions,
    ungradedCount: count("ungraded"),
    openCount: count("open"),
    results,
  };
}

/*
 * Derives what the exam screen reads from the stored exam and the outline of its source. The
 * section gives the topics, these give the skipped bullets, and with them the score is counted.
 * The functions returned take a place in the stored questions, not a place among those shown.
 */
import { useMemo } from "react";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { isQuestionDone, isQuestionSkipped } from "../exam/exam_progress.ts";
import { examScore } from "../exam/exam_score.ts";
import { quizTopicsOf, quizTopicsOfSections, topicsOfQuestion } from "../exam/section_topics.ts";
import { normalizePracticeExamQuestions } from "../questions/exam_questions.ts";
import { useSectionOfExam } from "./exam_hooks.tsx";

/** What an exam asks, and what of it is answered. */
export function useExamContents(exam: PracticeExam, sourceId: string) {
  const { questions: stored } = exam;
  const { nextSection, section, sections } = useSectionOfExam(sourceId, exam.learnPdfSectionId);
  const questions = useMemo(() => normalizePracticeExamQuestions(stored), [stored]);
  // A new exam comes with each key that is typed, and its outline stays the same.
  const outline = useMemo(() => ({ bulletKeysByNumber: exam.bulletKeysByNumber }), [exam.bulletKeysByNumber]);
  const topics = useMemo(() => quizTopicsOf(section, outline), [section, outline]);
  const { bulletKeysByNumber, sourceSectionIdByBulletNumber } = exam;
  // An exam without a section of its own gathers topics from the sections its bullets came from.
  // Bullets from a, a and b give the sections a and b, in the order of the source.
  const recapTopics = useMemo(() => {
    const ids = new Set(Object.values(sourceSectionIdByBulletNumber ?? {}));
    const asked = sections.filter(({ sectionId }) => ids.has(sectionId));
    return section ? topics : quizTopicsOfSections(asked, { bulletKeysByNumber, sourceSectionIdByBulletNumber });
  }, [section, sections, topics, bulletKeysByNumber, sourceSectionIdByBulletNumber]);
  const skipped = topics.skippedBullets;
  const score = useMemo(() => examScore(exam, skipped), [exam, skipped]);
  return {
    ...{ nextSection, questions, score, section, skipped, topics, recapTopics },
    hasSections: sections.length > 0,
    isShown: (index: number) => !isQuestionSkipped(stored[index]!, skipped),
    // An answer that waits for its grade is not done yet, though it has been given.
    isDone: (index: number) => isQuestionDone(stored[index]!, skipped) && score.results[index] !== "ungraded",
    topicTitleOf: (index: number) => topicsOfQuestion(stored[index]!, topics)[0]?.topic.title,
  };
}

export type ExamContents = ReturnType<typeof useExamContents>;

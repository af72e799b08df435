/*
 * Starts a new quiz on a whole source or on one section, with an exact number of questions. A
 * source with a study plan goes through the quiz on all its sections; one without is stored as a
 * quiz on all sections too, but written from its plain text.
 */
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { PRACTICE_QUIZ_ALL_SECTION_ID } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { areSectionsEnough } from "../../plan/pipeline/analyze_rest.tsx";
import { learnPdfPageGetSectionsInOrder, wantedSections } from "../../plan/state/plan_sections.ts";
import { openQuizOfSource } from "../open_quiz.ts";
import { usualSessionMode } from "../session/session_mode.ts";
import { mayWriteQuiz } from "./may_write_quiz.ts";
import { DEFAULT_QUESTION_COUNT, normalizeQuizGenerationOptions, type QuizRequestOptions } from "./quiz_options.ts";
import { questionsOnWholeSource, runLearnPdfPracticeQuiz, runLearnPdfSectionQuiz, startQuiz } from "./quiz_runner.ts";

/**
 * Without the cache bust, an unfinished quiz with equal options would be opened again instead.
 */
const newQuizOf = (count: number): QuizRequestOptions => ({
  cacheBust: true,
  questionCountMode: "exact_number",
  selectedQuestionCount: count,
});

/** Also for a source that has no study plan. */
export async function generateQuizForEntireSource(source: ZibObject, count = DEFAULT_QUESTION_COUNT): Promise<void> {
  // Starting a quiz directly, as below, does not ask this itself.
  if (!(await mayWriteQuiz([source]))) return;
  const sections = await learnPdfPageGetSectionsInOrder(source._id);
  if (sections?.length) {
    if (!(await areSectionsEnough(source))) return;
    return runLearnPdfPracticeQuiz({ zib: source, sections: wantedSections(sections), options: newQuizOf(count) });
  }
  const examId = await startQuiz({
    request: { zib: source },
    name: translate("Quiz on {{sectionTitle}}", { sectionTitle: sharedName(source) }),
    sectionId: PRACTICE_QUIZ_ALL_SECTION_ID,
    options: normalizeQuizGenerationOptions(newQuizOf(count)),
    fields: { mode: usualSessionMode() },
    // Runs after the exam is stored, so a source without text ends the open quiz with a message
    // instead of rejecting here.
    prepare: () => questionsOnWholeSource(source),
  });
  openQuizOfSource(examId, source);
}

/**
 * No coverage is given, so the section's progress decides: with one topic got right and another
 * not practiced, only the unfinished one is asked about.
 */
export const generateQuizForSection = (
  source: ZibObject,
  section: LearnPdfSection,
  count = DEFAULT_QUESTION_COUNT,
): Promise<void> => runLearnPdfSectionQuiz({ zib: source, section, options: newQuizOf(count) });

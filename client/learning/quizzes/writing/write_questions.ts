/*
 * Writes the questions for an exam record that exists already and keeps that record informed on
 * the way. writeQuestions first stores the bullet keys and the expected count, then gathers one
 * set of material and hands a generate function to runPracticeExamGeneration. That function goes
 * one of two ways: exam-style writing in a single call, or the coverage loop, which gets its
 * writer, judge, course rules and picture keeper here. After the coverage loop, a section quiz
 * also has the topics skipped that got no good question.
 */
import type { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GeneratedQuizQuestion, QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import type { CourseRulesForQuiz } from "#client/ui/registries/course_scope.ts";
import { learnPdfPageGetSectionById, skipTopics } from "../../plan/state/plan_sections.ts";
import { learnPdfPageGetState } from "../../plan/state/source_state.ts";
import { learnPdfPageGetPracticeExamQuestionTextsForSection } from "../exam/exam_operations.ts";
import { examStore } from "../exam/exam_store.ts";
import { loadCourseRulesForQuiz } from "./course_rules.ts";
import { writeExamStyleQuizQuestions } from "./exam_style_quiz.ts";
import { loadClassExampleQuestions } from "./example_questions.ts";
import { exhibitKeeper } from "./exhibits.ts";
import { describeQuizGenerationFailure, QuizNoQuestionsError } from "./no_questions.ts";
import { runPracticeExamGeneration } from "./practice_exam_writer.ts";
import { classifyQuizQuestionsQuality } from "./question_checks.ts";
import { generateQuizQuestionsByStyle, type WritingMaterial } from "./question_writers.ts";
import { bulletKeysByNumber, pathsOfSameTopics } from "./quiz_outline.ts";
import type { QuizSource } from "./quiz_source.ts";
import {
  buildNumberedOutlineForBullets,
  estimateQuizQuestionCounts,
  generateQuestionsWithTopicCoverage,
  getBulletNumbersToCover,
  type QuizScope,
} from "./topic_coverage.ts";

/**
 * The scope's outline gives the bullets their numbers, and pagesByBullet goes by numbers too, so
 * both must come from the same outline.
 */
export interface QuestionsToWrite {
  practiceExamId: string;
  source: ZibObject;
  /** Or a reserved id. */
  sectionId: string;
  /** Topics without a good question are skipped in their section. */
  isSectionQuiz: boolean;
  scope: QuizScope;
  material: QuizSource;
  topicScopeInstruction?: string;
  options: QuizGenerationOptions;
  /** By the number of the bullet. */
  pagesByBullet?: ReadonlyMap<number, readonly number[]>;
  bucket?: AiPromptBucket;
  /** The material is an exam, whose questions are taken as they stand. */
  isPastExam?: boolean;
}

/** Writes the questions of an exam that is stored already. Never fails: the exam says what went wrong. */
export async function writeQuestions(quiz: QuestionsToWrite): Promise<void> {
  const { isSectionQuiz, options, practiceExamId, scope, sectionId, source } = quiz;
  const learnPdfZibId = source._id;
  const expected = expectedCountOf(quiz);
  // Stored before the writing starts, since questions cite bullets by numbers that mean something
  // only together with this outline. Without an expected count that field is left as it is.
  await examStore.change(practiceExamId, learnPdfZibId, (exam) => ({
    ...exam,
    bulletKeysByNumber: bulletKeysByNumber(scope.outlineText),
    ...(expected && { expectedQuestionCount: expected }),
  }));
  const state = await learnPdfPageGetState(learnPdfZibId);
  // Used at two points: the text goes into the material for the writer, and in the coverage loop
  // the check judges the questions that came out good.
  const rules = await loadCourseRulesForQuiz(source);
  const material: WritingMaterial = {
    source,
    examDescription: examDescriptionOf(source),
    text: quiz.material.text,
    imageUrls: quiz.material.imageUrls,
    topicScopeInstruction: quiz.topicScopeInstruction,
    courseRules: rules?.promptText,
    bucket: quiz.bucket,
  };
  const skip = async (paths: readonly string[]) => {
    const section = isSectionQuiz ? await learnPdfPageGetSectionById(learnPdfZibId, sectionId) : undefined;
    // The paths are places in the outline that the quiz was made from, while the section is read
    // again here and may have changed. So the topics are looked up in its present outline before
    // they are skipped.
    const own = section ? pathsOfSameTopics(section.outlineText, scope.outlineText, paths) : [];
    if (own.length > 0) await skipTopics(learnPdfZibId, sectionId, own, "quiz");
  };
  await runPracticeExamGeneration({
    ...{ practiceExamId, learnPdfZibId },
    details: { generationPath: options.examStyle ? "exam_style" : "topic_coverage" },
    async generate(onQuestions) {
      if (options.examStyle) return writeInExamStyle(quiz, material, onQuestions);
      try {
        const result = await coverTopics(quiz, material, rules, onQuestions);
        await skip(result.topicsWithoutGoodQuestions);
        return result.questions;
      } catch (error) {
        // A run in which no question was good also knows its failed topics. They are skipped
        // first, then the error goes on so that the exam can say what went wrong.
        if (error instanceof QuizNoQuestionsError) await skip(error.topicsWithoutGoodQuestions);
        throw error;
      }
    },
    describeNoQuestions: ({ reason, summary }) =>
      describeQuizGenerationFailure(reason, summary, {
        ...{ isSectionQuiz, learnPdfZibId },
        sourceClassification: state?.classification,
      }),
  });
}

/** Nothing where the writer gets a number, as it does for the rest of a quiz. */
function expectedCountOf({ options, scope }: QuestionsToWrite): number | undefined {
  const { examStyle, questionCountMode = "full" } = options;
  if (examStyle || questionCountMode === "exact_number") return undefined;
  // Only full and extensive get here, the two keys of the estimate. For ten headings with two
  // bullets each that is 10 or 20.
  const count = estimateQuizQuestionCounts(scope)[questionCountMode];
  // A text without headings doesn't tell.
  return count > 1 ? count : undefined;
}

const examDescriptionOf = (source: ZibObject): string => `Source: ${sharedName(source)}`;

type OnQuestions = (questions: readonly GeneratedQuizQuestion[]) => void;

async function coverTopics(
  quiz: QuestionsToWrite,
  material: WritingMaterial,
  rules: CourseRulesForQuiz | undefined,
  onGoodQuestions: OnQuestions,
) {
  const { options, pagesByBullet, scope, sectionId, source } = quiz;
  const { textOfPages } = quiz.material;
  // Without course rules isOutsideCourse is undefined, and good questions then stand as the judge
  // left them.
  return generateQuestionsWithTopicCoverage({
    ...{ scope, options, onGoodQuestions },
    questionsAlreadyWritten: await learnPdfPageGetPracticeExamQuestionTextsForSection(source._id, sectionId),
    write: (pass, onQuestions) => generateQuizQuestionsByStyle(pass, options, material, onQuestions),
    classify: (questions) =>
      classifyQuizQuestionsQuality(questions, { ...material, sourceText: material.text, textOfPages, pagesByBullet }),
    isOutsideCourse: rules && ((questions) => rules.check(questions)),
    keepExhibits: exhibitKeeper(material.imageUrls),
  });
}

async function writeInExamStyle(
  { isPastExam, options, practiceExamId, scope, source }: QuestionsToWrite,
  material: WritingMaterial,
  onQuestions: OnQuestions,
): Promise<readonly GeneratedQuizQuestion[]> {
  const bullets = getBulletNumbersToCover(scope);
  // Checked here because this way doesn't go through the coverage loop, which has its own check
  // for an empty scope.
  if (bullets.size === 0) {
    throw new Error(
      translate("There are no topics left to quiz in this selection. Choose other topics and try again."),
    );
  }
  // The bullets to cover go into one numbered outline at once; there are no rounds here. The style
  // is sure to be set, as writeQuestions comes this way only with one.
  const job = {
    ...{ quizId: practiceExamId, style: options.examStyle!, options, material, isPastExam },
    numberedOutline: buildNumberedOutlineForBullets(scope.outlineText, bullets),
    exampleQuestions: await loadClassExampleQuestions(options.examExampleZibIds, options.examExampleText),
  };
  return writeExamStyleQuizQuestions(job, onQuestions, (pipelineRunId) => {
    // Not waited for: the run's id is put on the exam while the writing goes on.
    void examStore.change(practiceExamId, source._id, (exam) => ({ ...exam, pipelineRunId }));
  });
}

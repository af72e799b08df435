/*
 * Gets quiz questions written by AI, by one prompt for recall and by a pipeline for the other
 * styles. generateQuizQuestionsByStyle splits the wanted number between the two, runs them side by
 * side, fills what the pipeline left open with hard questions from the recall prompt, and mixes
 * the results. If either side fails, the whole call fails.
 */
import type { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { requestFromPipeline } from "#client/ai_calls/runs/pipeline_requests.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GeneratedQuizQuestion, QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { DEFAULT_QUESTION_COUNT } from "./quiz_options.ts";
import type { WritingPass } from "./topic_coverage.ts";
import { readAllQuestions, readQuestions, readWholeQuestions } from "./written_questions.ts";

type OnQuestions = (questions: readonly GeneratedQuizQuestion[]) => void;

export interface WritingMaterial {
  source: ZibObject;
  /** "Source: " and its title. */
  examDescription: string;
  /**
   * Only the recall prompt gets it, and only when the pass has withSource set. The pipeline works
   * from the outline alone.
   */
  text: string;
  /** The pages as pictures. A question refers to them by number, from 1. */
  imageUrls: readonly string[];
  topicScopeInstruction?: string;
  /** What the course leaves out. */
  courseRules?: string;
  bucket?: AiPromptBucket;
}

/** Questions in all the styles that are wanted, mixed. */
export async function generateQuizQuestionsByStyle(
  pass: WritingPass,
  options: QuizGenerationOptions,
  material: WritingMaterial,
  onQuestions: OnQuestions,
): Promise<readonly GeneratedQuizQuestion[]> {
  const { questionStyles = [] } = options;
  const styles = questionStyles.filter((style) => style !== "recall");
  // Only on this path does onQuestions hear of questions as they come. A mixed quiz is handed back
  // in one piece.
  if (styles.length === 0) return generateRecallExamQuestions(pass, options, material, onQuestions);

  const hasRecall = questionStyles.includes("recall");
  const share = hasRecall ? styles.length / questionStyles.length : 1;
  // Rounded up in favour of the styled questions: 10 questions in recall, application and case
  // give 7 styled and 3 recall. Of 1 question in recall and application, none is left for recall,
  // and that prompt is skipped.
  const styledCount = pass.count === undefined ? undefined : Math.ceil(pass.count * share);
  const recallCount = pass.count === undefined ? undefined : pass.count - styledCount!;
  const [written, recall] = await Promise.all([
    runPdfQuizApplicationPipeline(pass.outline, styles, styledCount ?? DEFAULT_QUESTION_COUNT, options, material),
    hasRecall && recallCount !== 0
      ? generateRecallExamQuestions(
          { ...pass, count: recallCount },
          { ...options, difficulty: "easy_recall" },
          material,
        )
      : [],
  ]);
  // Without a count, slice keeps all that were written, and the line below finds nothing missing.
  const styled = written.slice(0, styledCount);
  const missing = (styledCount ?? 0) - styled.length;
  if (missing > 0) {
    // The fill-in has to know the styled questions that did arrive, or it could write them again.
    // If 5 of 7 came, it is asked for 2 more.
    const alreadyWritten = [pass.questionsAlreadyWritten, ...styled.map(({ question }) => question)].join("\n").trim();
    const rest = { ...pass, count: missing, questionsAlreadyWritten: alreadyWritten, priorRejectedQuestions: "" };
    const withoutImages = { ...material, imageUrls: [] };
    styled.push(...(await generateRecallExamQuestions(rest, { ...options, difficulty: "hard_exam" }, withoutImages)));
  }
  const longest = Math.max(styled.length, recall.length);
  // Takes turns until the shorter list ends: styled A, B, C and recall X become A, X, B, C. The
  // gaps of the shorter list are undefined and are filtered out.
  return Array.from({ length: longest }, (_, n) => [styled[n], recall[n]])
    .flat()
    .filter((each) => each !== undefined);
}

/**
 * A pass without withSource sends neither text nor pictures, so the prompt has just the outline
 * and the description to go by.
 */
export async function generateRecallExamQuestions(
  pass: WritingPass,
  options: QuizGenerationOptions,
  { source, bucket, ...material }: WritingMaterial,
  onQuestions?: OnQuestions,
): Promise<GeneratedQuizQuestion[]> {
  const { output, wasCut } = await runAIPromptCallAsync({
    promptName: "make_practice_exam",
    promptVersion: 1,
    args: {
      outline: pass.outline,
      exam_description: material.examDescription,
      course_pdfs: pass.withSource ? material.text : "",
      imageUrls: pass.withSource ? material.imageUrls : [],
      questions_already_written: pass.questionsAlreadyWritten,
      prior_rejected_questions: pass.priorRejectedQuestions,
      topic_scope_instruction: material.topicScopeInstruction ?? "",
      course_rules: material.courseRules ?? "",
      question_types: options.questionTypes ?? ["multiple_choice"],
      difficulty_mode: options.difficulty ?? "easy_recall",
      coverage_mode: options.questionCountMode ?? "full",
      selected_question_count: pass.count,
      simple_english: options.simpleEnglish === true,
    },
    about: [source],
    aiArea: "LearnPdf",
    bucket,
    errorHandlers: silentAiErrors,
    onMessage: onQuestions && ((reply) => onQuestions(readWholeQuestions(reply.output))),
  });
  // A reply can be cut off before its end, so the reader is told whether this one was.
  return readAllQuestions(output, wasCut);
}

const APPLICATION_TIME_LIMIT_MS = 60_000;

/**
 * A private source throws before any request goes out. That also fails a mixed quiz whose recall
 * part could have been written.
 */
async function runPdfQuizApplicationPipeline(
  outline: string,
  styles: readonly string[],
  count: number,
  options: QuizGenerationOptions,
  { bucket = "global", examDescription, source }: WritingMaterial,
): Promise<GeneratedQuizQuestion[]> {
  // It goes no way on which this is asked.
  if (isAnyPrivate([source])) throw new Error(privatePdfRefusal());
  // The title is the first line of the description, at most 200 characters of it. Without a bucket
  // of its own, the request goes out under "global".
  const data = {
    ...{ zibId: source._id, title: examDescription.split("\n")[0]!.slice(0, 200), outline, styles, count, bucket },
    questionTypes: options.questionTypes ?? ["multiple_choice"],
    simpleEnglish: options.simpleEnglish === true,
    knowledgeBaseId: currentKnowledgeBaseId(),
    languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
  };
  const path = "/prompt_pipelines/interactive-learn/pdf-quiz-application";
  return readQuestions(await requestFromPipeline(path, { data, timeout: APPLICATION_TIME_LIMIT_MS }));
}

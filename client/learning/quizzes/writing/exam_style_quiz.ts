/*
 * Has a pipeline write an exam-style quiz and hands over the questions while they come in. A job
 * is first turned into a request that keeps to the pipeline's limits, then a run is started with
 * it; a run that exists already can be attached to by its id instead. Both ways end in `follow`,
 * which reports the questions so far and resolves with the full list. Failures of the run aren't
 * caught here and reach the caller.
 */
import { capAiInputText } from "#client/ai_calls/calls/input_texts.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import type {
  ExamStyle,
  GeneratedQuizQuestion,
  PresetExamStyle,
  QuestionSetStructure,
  QuizGenerationOptions,
} from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { promptOfExamFormat } from "./exam_catalog.ts";
import type { WritingMaterial } from "./question_writers.ts";
import { DEFAULT_QUESTION_COUNT, examStyleLabel } from "./quiz_options.ts";
import { readQuestions } from "./written_questions.ts";

/** What the pipeline takes, and nothing else. Lengths are in characters. */
export interface ExamStyleQuizRequest {
  knowledgeBaseId: string;
  quizId: string;
  examStyle: PresetExamStyle | "custom";
  /** 1 to 300. */
  styleName: string;
  /** At most 8000. */
  styleGuide: string;
  setStructure: QuestionSetStructure;
  /** Options of a multiple-choice question, 3 to 6. */
  optionCount: number;
  /** 1 to 90. */
  questionCount: number;
  /** At most 8000. */
  topicFocus: string;
  /** At most 6000. */
  questionFormats: string;
  /** At most 200,000. */
  numberedOutline: string;
  /** At most 260,000. */
  sourceText: string;
  /** At most 1000. */
  languageSpec: string;
  simpleEnglish?: true;
  /**
   * Set only for a past exam; otherwise the field is left out.
   */
  source?: "write" | "past_exam_as_is";
  /** At most 60,000. */
  exampleQuestions?: string;
  /** At most 4000. */
  courseRules?: string;
  courseRuleChecks?: { text: string; sourceQuestion: string; categoryId?: string }[];
}

const PIPELINE = "learn-pdf-exam-style-quiz";
/**
 * A preset fixes how its questions are grouped, while a custom style brings its own
 * `setStructure`.
 */
const structures: Record<PresetExamStyle, QuestionSetStructure> = {
  usmle_single: "single",
  mcat_passage_set: "passage_sets",
  case_set_unfolding: "case_sets",
};

export interface ExamStyleJob {
  quizId: string;
  style: ExamStyle;
  options: QuizGenerationOptions;
  material: WritingMaterial;
  numberedOutline: string;
  exampleQuestions?: string;
  /**
   * Asks for the largest number of questions, whatever count the options name.
   */
  isPastExam?: boolean;
  languageSpec: string;
  knowledgeBaseId: string;
}

/**
 * The upper limit of `questionCount` in the request: a choice of 120 is sent as 90.
 */
const MOST_QUESTIONS = 90;

/** A long book is cut, or its quiz would fail every time. */
function buildExamStyleRequest(job: ExamStyleJob): ExamStyleQuizRequest {
  const { material, options, style } = job;
  const isPreset = style.kind === "preset";
  // Without a chosen difficulty this stays empty and is filtered out of the guide below.
  const difficulty = options.examDifficulty && `Write questions that are ${options.examDifficulty} than in the exam.`;
  // A preset sends no guide of its own, so at most the sentence on difficulty is left. A custom
  // style puts its guide first and that sentence on a new line.
  const guide = [isPreset ? "" : (style.styleGuide ?? ""), difficulty ?? ""].filter(Boolean).join("\n");
  // Texts are cut rather than refused. A style name that is blank after trimming becomes "Exam",
  // because the pipeline wants at least one character. The MCAT preset gets 4 options, and the
  // other presets and custom styles get 5. Optional fields are spread in only when they have a
  // value, so that their keys are otherwise absent and not `undefined`.
  return {
    knowledgeBaseId: job.knowledgeBaseId,
    quizId: job.quizId,
    examStyle: isPreset ? style.preset : "custom",
    styleName: examStyleLabel(style).trim().slice(0, 300) || "Exam",
    styleGuide: guide.slice(0, 8000),
    setStructure: isPreset ? structures[style.preset] : style.setStructure,
    optionCount: isPreset && style.preset === "mcat_passage_set" ? 4 : 5,
    questionCount: job.isPastExam
      ? MOST_QUESTIONS
      : Math.min(MOST_QUESTIONS, options.selectedQuestionCount ?? DEFAULT_QUESTION_COUNT),
    topicFocus: (material.topicScopeInstruction ?? "").slice(0, 8000),
    questionFormats: (options.examQuestionFormats ?? []).map(promptOfExamFormat).join("\n").slice(0, 6000),
    numberedOutline: job.numberedOutline.slice(0, 200_000),
    sourceText: material.text.slice(0, 260_000),
    languageSpec: job.languageSpec.slice(0, 1000),
    ...(options.simpleEnglish && { simpleEnglish: true }),
    ...(job.isPastExam && { source: "past_exam_as_is" }),
    ...(job.exampleQuestions && { exampleQuestions: capAiInputText(job.exampleQuestions) }),
    ...(material.courseRules && { courseRules: material.courseRules.slice(0, 4000) }),
  };
}

/**
 * The two fields left out are filled in when the run starts, from the current knowledge base and
 * the language setting.
 */
type ToWrite = Omit<ExamStyleJob, "languageSpec" | "knowledgeBaseId">;
type OnQuestions = (questions: readonly GeneratedQuizQuestion[]) => void;

/** `onRun` gets the name of the run, with which it can be followed after a restart. */
export function writeExamStyleQuizQuestions(
  job: ToWrite,
  onQuestions: OnQuestions,
  onRun: (runId: string) => void,
): Promise<readonly GeneratedQuizQuestion[]> {
  // The language is read without tracking, or a computation that calls this would run again, and
  // start another run, when the setting changes.
  const request = buildExamStyleRequest({
    ...job,
    knowledgeBaseId: currentKnowledgeBaseId(),
    languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
  });
  const input = { ...request } as Record<string, unknown>;
  return follow(new PromptPipelineRunConnection(PIPELINE, { input, about: [job.material.source] }), onQuestions, onRun);
}

/**
 * There is no `onRun` here, as the caller has the id already.
 */
export function followExamStyleRun(runId: string, onQuestions: OnQuestions): Promise<readonly GeneratedQuizQuestion[]> {
  return follow(new PromptPipelineRunConnection(PIPELINE, { attachRunId: runId }), onQuestions);
}

async function follow(
  run: PromptPipelineRunConnection,
  onQuestions: OnQuestions,
  onRun?: (runId: string) => void,
): Promise<readonly GeneratedQuizQuestion[]> {
  // The callback can see the same id again, and `onRun` should hear of it once.
  let toldRun = "";
  const output = await run.runUntilDone(() => {
    const { output, runId } = run.store;
    if (runId && runId !== toldRun) onRun?.((toldRun = runId));
    // The output is unfinished at this point, so its shape is checked before use. `onQuestions`
    // gets the whole list so far, not just what is new: with three entries the first two are read,
    // with one the list is empty.
    const questions = (output as { questions?: unknown[] } | undefined)?.questions;
    // The last one may still be written.
    if (Array.isArray(questions)) onQuestions(readQuestions({ questions: questions.slice(0, -1) }));
  });
  // Now the last question is complete too, so nothing is cut off.
  return readQuestions(output);
}

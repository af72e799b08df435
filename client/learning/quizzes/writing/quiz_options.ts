import type {
  ExamStyle,
  PracticeExam,
  PresetExamStyle,
  QuizGenerationOptions,
  QuizQuestionType,
} from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { withoutUndefined } from "#client/runtime/values/records.ts";

/** How questions ask. "recall" is written by its own prompt, the others by a pipeline. */
export const questionStyles = [
  { id: "recall", label: () => translate("Recall") },
  { id: "application", label: () => translate("Application") },
  { id: "definition", label: () => translate("Definitions") },
  { id: "comparison", label: () => translate("Comparisons") },
  { id: "calculation", label: () => translate("Calculations") },
  { id: "case", label: () => translate("Cases") },
] as const;
/** Any text has them. Not every one has something to calculate, or a case. */
export const stylesOfAnyText = ["recall", "application", "definition", "comparison"] as const;

export const questionCounts = [5, 10, 15, 20, 25, 30] as const;
export const DEFAULT_QUESTION_COUNT = 10;
/** Where none was chosen, what the writer aims at. Nobody knows how many a file of questions has. */
export const wantedQuestionCount = (
  exam: Pick<PracticeExam, "expectedQuestionCount" | "fromQuestionPdf" | "generationOptions">,
): number =>
  exam.fromQuestionPdf
    ? Infinity
    : (exam.expectedQuestionCount ?? exam.generationOptions.selectedQuestionCount ?? DEFAULT_QUESTION_COUNT);
const LONGEST_EXAMPLE = 8000;

/** What `options` may carry beside the stored ones: they say what to do now. */
export interface QuizRequestOptions extends QuizGenerationOptions {
  /** A new quiz, also when one like it is not finished. */
  cacheBust?: boolean;
  /** Only these bullets of the outline. */
  focusBulletKeys?: readonly string[];
}

/** The one form in which options are stored and compared. What makes no sense falls back to the default. */
export function normalizeQuizGenerationOptions(given: QuizRequestOptions = {}): QuizGenerationOptions {
  const { examStyle, difficulty, coverage, questionCountMode, selectedQuestionCount } = given;
  const types = (["free_response", "multiple_choice"] as const).filter((type) => given.questionTypes?.includes(type));
  const styles = questionStyles.map(({ id }) => id).filter((id) => given.questionStyles?.includes(id));
  const isHard = oneOf(["easy_recall", "hard_exam"], difficulty)
    ? difficulty === "hard_exam"
    : (given as { difficulties?: readonly string[] }).difficulties?.includes("hard_exam");
  const exampleText = given.examExampleText?.trim().slice(0, LONGEST_EXAMPLE);
  return withoutUndefined({
    questionTypes: types.length > 0 ? types : (["multiple_choice"] satisfies QuizQuestionType[]),
    difficulty: isHard ? "hard_exam" : "easy_recall",
    questionStyles: filled(styles),
    examStyle,
    ...(examStyle && {
      examQuestionFormats: filled(given.examQuestionFormats),
      examDifficulty: oneOf(["easier", "harder"], given.examDifficulty) ? given.examDifficulty : undefined,
      examSkin: given.examSkin,
      examExampleZibIds: filled(given.examExampleZibIds),
      examExampleText: exampleText || undefined,
    }),
    simpleEnglish: given.simpleEnglish === true || undefined,
    excludePdfImages: given.excludePdfImages === true || undefined,
    questionCountMode: oneOf(["extensive", "exact_number"], questionCountMode) ? questionCountMode : "full",
    selectedQuestionCount: oneOf(questionCounts, selectedQuestionCount) ? selectedQuestionCount : undefined,
    coverage: coverage === "unfinished_only" ? "unfinished_only" : "all_topics",
    topicFocusText: given.topicFocusText?.trim() || undefined,
  });
}

/** Whether a quiz that is there is the one that is asked for. How its screen looks makes no other quiz of it. */
export function quizGenerationOptionsEqual(one: QuizRequestOptions, other: QuizRequestOptions): boolean {
  const keyOf = (options: QuizRequestOptions) => {
    const { examSkin, examStyle, ...compared } = normalizeQuizGenerationOptions(options);
    return JSON.stringify([Object.entries(compared).sort(), examStyle && examStyleKey(examStyle)]);
  };
  return keyOf(one) === keyOf(other);
}

export const examStyleKey = (style: ExamStyle): string =>
  style.kind === "preset" ? style.preset : `custom:${style.title}:${style.setStructure}`;

const presetLabels: Record<PresetExamStyle, () => string> = {
  usmle_single: () => translate("USMLE"),
  mcat_passage_set: () => translate("MCAT"),
  case_set_unfolding: () => translate("Unfolding cases"),
};

export const examStyleLabel = (style: ExamStyle): string =>
  style.kind === "preset" ? presetLabels[style.preset]() : style.title;

function oneOf<T>(values: readonly T[], value: unknown): value is T {
  return values.includes(value as T);
}

const filled = <T>(list: readonly T[] | undefined): T[] | undefined => (list?.length ? [...list] : undefined);

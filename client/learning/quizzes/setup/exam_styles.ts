import { z } from "zod";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  type ExamStyle,
  type QuizGenerationOptions,
  type QuizQuestionType,
  questionSetStructures,
} from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { runLearningPrompt } from "../../pipeline/learning_prompt.ts";
import { type ExamCatalogEntry, getDefaultExamQuestionFormats, getQuizExamCatalog } from "../writing/exam_catalog.ts";
import { examStyleLabel, type QuizRequestOptions, questionCounts } from "../writing/quiz_options.ts";

/** An exam whose manner a quiz can have. */
export interface QuizStyleChoice {
  key: string;
  label: string;
  style: ExamStyle;
  formats: readonly string[];
}

const MOST_SUGGESTED = 5;

export const choiceOfEntry = ({ formats, id, name, style }: ExamCatalogEntry): QuizStyleChoice => ({
  ...{ key: id, label: name(), style },
  formats: formats.slice(0, MOST_SUGGESTED),
});

const foundExams = z.object({
  exams: z.array(
    z.object({
      title: z.string().trim().min(1),
      understood: z.boolean().catch(false),
      styleGuide: z.string().catch(""),
      setStructure: z.enum(questionSetStructures).catch("single"),
    }),
  ),
});

/** What a model knows of exams with that name. */
export async function searchQuizExamStyles(source: ZibObject, query: string): Promise<QuizStyleChoice[]> {
  const args = { query, courseName: (await source.parentZibAsync())?.getKeyAsString() ?? "" };
  const { output } = await runLearningPrompt(source, { promptName: "search_quiz_exam_styles", promptVersion: 1, args });
  return foundExams.parse(parsePartialJson(output)).exams.map(({ setStructure, styleGuide, title }, index) => ({
    key: `found:${index}:${title}`,
    label: title,
    style: { kind: "custom", title, setStructure, styleGuide },
    formats: ["best_answer", "cause", "comparison"],
  }));
}

export interface QuizSetupSelection {
  /** Recall alone, or in the manner of a real exam. */
  kind: "recall" | "realistic";
  choice?: QuizStyleChoice;
  formats: readonly string[];
  questionTypes: readonly QuizQuestionType[];
  difficulty: "easier" | "exam" | "harder";
  questionCount: number;
  exampleText: string;
  simpleEnglish: boolean;
  focusText: string;
  focusBulletKeys?: readonly string[];
}

/** The nearest count that quizzes can have. */
export const allowedCount = (wanted: number): number =>
  [...questionCounts].sort((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0]!;

export function buildQuizOptionsFromStyle(selection: QuizSetupSelection): QuizRequestOptions {
  const { choice, difficulty, exampleText, kind, questionTypes } = selection;
  const shared: QuizRequestOptions = {
    questionTypes: [...questionTypes],
    questionCountMode: "exact_number",
    selectedQuestionCount: allowedCount(selection.questionCount),
    coverage: "all_topics",
    topicFocusText: selection.focusText.trim() || undefined,
    focusBulletKeys: selection.focusBulletKeys,
    simpleEnglish: selection.simpleEnglish || undefined,
  };
  if (kind === "recall" || !choice) {
    return { ...shared, difficulty: "easy_recall", questionStyles: ["recall"], excludePdfImages: true };
  }
  const exam: QuizGenerationOptions = {
    difficulty: "hard_exam",
    examStyle: choice.style,
    examQuestionFormats: [...selection.formats],
    examExampleText: exampleText.trim() || undefined,
    examDifficulty: difficulty === "exam" ? undefined : difficulty,
    examSkin: questionTypes.includes("free_response") ? undefined : { examId: choice.key },
  };
  return { ...shared, ...exam };
}

export function summarizeQuizSetupSelection({ choice, difficulty, kind, questionCount }: QuizSetupSelection): string {
  const count = translate("{{count, number}} questions", { count: allowedCount(questionCount) });
  if (kind === "recall" || !choice) return [translate("Recall"), count].join(" · ");
  const difficulties = {
    easier: translate("Easier difficulty"),
    exam: translate("Exam difficulty"),
    harder: translate("Harder difficulty"),
  };
  return [examStyleLabel(choice.style), count, difficulties[difficulty]].join(" · ");
}

export const firstSelection = (): QuizSetupSelection => {
  const [entry] = getQuizExamCatalog();
  return {
    kind: "recall",
    choice: choiceOfEntry(entry!),
    formats: getDefaultExamQuestionFormats(entry!),
    questionTypes: ["multiple_choice"],
    difficulty: "exam",
    questionCount: 10,
    exampleText: "",
    simpleEnglish: false,
    focusText: "",
  };
};

/*
 * Brings exams from four origins (the catalogue, a model's search, the course of the source, an
 * uploaded file) into one shape, QuizStyleChoice, and turns the chosen one into options for
 * writing a quiz. A set-up starts with firstSelection, takes another exam through withChoice, and
 * ends in buildQuizOptionsFromStyle, while summarizeQuizSetupSelection puts the same state into
 * one line. Replies of the model pass through the zod schemas before they are used.
 */
import { z } from "zod";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  type ExamStyle,
  type QuizGenerationOptions,
  type QuizQuestionType,
  questionSetStructures,
} from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { coursesOfSources } from "../../needs.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { hasOwnQuestions } from "../../plan/pipeline/source_profile.ts";
import { mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { type ExamCatalogEntry, getDefaultExamQuestionFormats, getQuizExamCatalog } from "../writing/exam_catalog.ts";
import { examStyleLabel, type QuizRequestOptions, questionCounts } from "../writing/quiz_options.ts";
import { examFiles } from "./needs.ts";

/** An exam whose manner a quiz can have. */
export interface QuizStyleChoice {
  /**
   * Tells exams apart: withChoice keeps the picked formats if the key is unchanged, and the key
   * also goes out as the examId of the skin. Examples are "class", "found:0:Finals" and
   * "example:Finals".
   */
  key: string;
  label: string;
  style: ExamStyle;
  /**
   * The order counts, because withChoice picks the first two.
   */
  formats: readonly string[];
  /** Of a former exam: questions that the new ones are to be like. */
  exampleText?: string;
  /** Sources with such questions. */
  exampleZibIds?: readonly string[];
}

const MOST_SUGGESTED = 5;

export const choiceOfEntry = ({ formats, id, name, style }: ExamCatalogEntry): QuizStyleChoice => ({
  ...{ key: id, label: name(), style },
  formats: formats.slice(0, MOST_SUGGESTED),
});

/**
 * A missing or unknown value here falls back and doesn't fail the reply, so just the exam's name
 * can make an entry invalid.
 */
const manner = {
  styleGuide: z.string().catch(""),
  setStructure: z.enum(questionSetStructures).catch("single"),
};
/**
 * One exam with a blank title fails the whole list. An empty list is valid and gives no choices.
 */
const foundExams = z.object({ exams: z.array(z.object({ title: z.string().trim().min(1), ...manner })) });
const examProfile = z.object({ examName: z.string().trim().min(1), ...manner });
/** Of exams that the catalogue doesn't know. */
const COMMON_FORMATS = ["best_answer", "cause", "comparison"];

/** What a model knows of exams with that name. */
export async function searchQuizExamStyles(source: ZibObject, query: string): Promise<QuizStyleChoice[]> {
  // Read without a dependency, so a later change to the course doesn't run a surrounding
  // computation, and with it the search, again.
  const course = Tracker.nonreactive(() => coursesOfSources().courseOf(source)?.folder);
  // This name is sent to the model, hence sharedName, which leaves out references to private
  // notes. Without a course the name is empty.
  const args = { query, courseName: course ? sharedName(course) : "" };
  const { output } = await runLearningPrompt(source, { promptName: "search_quiz_exam_styles", promptVersion: 1, args });
  const { data } = foundExams.safeParse(parsePartialJson(output));
  if (!data) throw new Error(translate("Could not search for that exam."));
  // The index keeps two found exams with the same title apart.
  return data.exams.map(({ title, ...style }, index) => ({
    key: `found:${index}:${title}`,
    label: title,
    style: { kind: "custom", title, ...style },
    formats: COMMON_FORMATS,
  }));
}

/** Reactive. Like the exams that lie in the course of the source. */
export function choiceOfClass(source: ZibObject): QuizStyleChoice | undefined {
  const files = coursesOfSources().courseOf(source)?.files ?? [];
  // The source can't be its own example, private files stay out, and the file's classification
  // must be one that has questions of its own.
  const exams = files.filter(
    (file) =>
      file._id !== source._id &&
      !isAnyPrivate([file]) &&
      hasOwnQuestions(mergeLearnPdfState(file._id, file)?.classification),
  );
  // With no exam to imitate there is no choice to offer, so callers must expect undefined.
  if (exams.length === 0) return undefined;
  const title = translate("My class’s style");
  return {
    ...{ key: "class", label: title, style: { kind: "custom", title, setStructure: "single" } },
    ...{ formats: COMMON_FORMATS, exampleZibIds: exams.map(({ _id }) => _id) },
  };
}

/**
 * 50 MiB, or 52,428,800 bytes. A file of exactly that size still passes.
 */
const LARGEST_EXAMPLE = 50 * 2 ** 20;
/**
 * Limits what the model profiles, not what is kept: of a text of 80,000 characters it gets the
 * first 59,999, while the choice carries all 80,000.
 */
const LONGEST_PROFILED_TEXT = 59_999;

/** A former exam as an example: its manner, and its text for the writer of the questions. */
export async function uploadQuizExampleExam(source: ZibObject, file: File): Promise<QuizStyleChoice> {
  // One message serves a file that is too large, one without text and a reply that can't be used.
  // The error is made at the throw, in the language of that moment.
  const unreadable = () => new Error(translate("Could not read this exam."));
  // The size is checked before reading, so that a huge file isn't loaded into memory.
  if (file.size > LARGEST_EXAMPLE) throw unreadable();
  const exampleText = (await examFiles().readText(file)).trim();
  if (!exampleText) throw unreadable();
  const args = { text: exampleText.slice(0, LONGEST_PROFILED_TEXT) };
  const { output } = await runLearningPrompt(source, {
    promptName: "profile_quiz_example_exam",
    promptVersion: 1,
    args,
  });
  const { data } = examProfile.safeParse(parsePartialJson(output));
  if (!data) throw unreadable();
  // The name is split off so that the rest holds just the style guide and the set structure, ready
  // to be spread into the style.
  const { examName: title, ...style } = data;
  return {
    ...{ key: `example:${title}`, label: title, style: { kind: "custom", title, ...style } },
    ...{ formats: COMMON_FORMATS, exampleText },
  };
}

/** The text of a former exam goes with it. What was picked for the same exam stays. */
export function withChoice(before: QuizSetupSelection, choice: QuizStyleChoice): QuizSetupSelection {
  // An empty list of formats doesn't count as a pick, so choosing the same exam again fills it
  // anew.
  const isSame = before.choice?.key === choice.key && before.formats.length > 0;
  const formats = isSame ? before.formats : choice.formats.slice(0, 2);
  // A text that came with the former exam is cleared when the new one has none, but a text that
  // came from elsewhere stays. The formats are compared as joined text, so a changed order counts
  // as an update too.
  return {
    ...before,
    choice,
    formats,
    areFormatsUpdated: formats.join() !== before.formats.join(),
    exampleText: choice.exampleText ?? (before.choice?.exampleText ? "" : before.exampleText),
  };
}

export interface QuizSetupSelection {
  /** Recall alone, or in the manner of a real exam. */
  kind: "recall" | "realistic";
  /**
   * Kept while the kind is "recall", though it has no effect then, so that a switch to "realistic"
   * finds an exam ready.
   */
  choice?: QuizStyleChoice;
  formats: readonly string[];
  /** By the choice of another exam, and not by the user. */
  areFormatsUpdated?: boolean;
  questionTypes: readonly QuizQuestionType[];
  difficulty: "easier" | "exam" | "harder";
  /**
   * As wanted. It is rounded to a permitted count when the options or the summary are made.
   */
  questionCount: number;
  exampleText: string;
  simpleEnglish: boolean;
  focusText: string;
  focusBulletKeys?: readonly string[];
}

/** The nearest count that quizzes can have. */
const allowedCount = (wanted: number): number =>
  [...questionCounts].sort((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0]!;

export function buildQuizOptionsFromStyle(selection: QuizSetupSelection): QuizRequestOptions {
  const { choice, difficulty, exampleText, kind, questionTypes } = selection;
  // Blank focus text and a false simpleEnglish become undefined. The count moves to the nearest
  // permitted one; if two are equally near, the one that stands first in questionCounts wins,
  // since the sort is stable.
  const shared: QuizRequestOptions = {
    questionTypes: [...questionTypes],
    questionCountMode: "exact_number",
    selectedQuestionCount: allowedCount(selection.questionCount),
    coverage: "all_topics",
    topicFocusText: selection.focusText.trim() || undefined,
    focusBulletKeys: selection.focusBulletKeys,
    simpleEnglish: selection.simpleEnglish || undefined,
  };
  // Recall leaves out the exam's style, formats and examples even if the selection still holds
  // them.
  if (kind === "recall" || !choice) {
    return { ...shared, difficulty: "easy_recall", questionStyles: ["recall"], excludePdfImages: true };
  }
  // The lists are copied, so the options don't share arrays with the selection. "exam" is the
  // normal difficulty and is left undefined; "easier" and "harder" are passed on. A quiz with free
  // responses gets no skin.
  const exam: QuizGenerationOptions = {
    difficulty: "hard_exam",
    examStyle: choice.style,
    examQuestionFormats: [...selection.formats],
    examExampleZibIds: choice.exampleZibIds && [...choice.exampleZibIds],
    examExampleText: exampleText.trim() || undefined,
    examDifficulty: difficulty === "exam" ? undefined : difficulty,
    examSkin: questionTypes.includes("free_response") ? undefined : { examId: choice.key },
  };
  return { ...shared, ...exam };
}

/**
 * Uses the same rounding and the same test for recall as buildQuizOptionsFromStyle, so the line
 * agrees with the quiz that is requested. Change them together.
 */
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

/**
 * Needs at least one entry in the catalogue, as the first one is taken without a check. The
 * formats are the entry's defaults and not the first two that withChoice would take.
 */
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

/*
 * Lists the exams a quiz can imitate and the kinds of questions they ask, with labels for the user
 * and prompts for the model. An exam names its question formats by id, and the lookups below turn
 * such an id into a label or a line of a prompt. An id without an entry isn't an error: it stands
 * for itself in both. Names and labels are functions, so they are translated when they are asked
 * for and not while the module loads.
 */
import type { ExamStyle } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";

/** Kinds of questions that exams ask. `prompt` tells a model what is meant. */
interface ExamQuestionFormat {
  /**
   * Has to be unique, since the map by id would keep only the last of two.
   */
  id: string;
  category: ExamFormatCategory;
  label(): string;
  prompt: string;
}

export const EXAM_QUESTION_FORMAT_CATEGORIES = ["general", "medicine", "science"] as const;
export type ExamFormatCategory = (typeof EXAM_QUESTION_FORMAT_CATEGORIES)[number];

/**
 * The `Record` type makes the compiler ask for a label as soon as a category is added.
 */
const categoryLabels: Record<ExamFormatCategory, () => string> = {
  general: () => translate("General"),
  medicine: () => translate("Medicine"),
  science: () => translate("Science"),
};
export const getExamQuestionFormatCategoryLabel = (category: ExamFormatCategory): string => categoryLabels[category]();

export const examQuestionFormats: readonly ExamQuestionFormat[] = [
  {
    id: "definition",
    category: "general",
    label: () => translate("Define a term"),
    prompt: "Ask what a term means.",
  },
  {
    id: "comparison",
    category: "general",
    label: () => translate("Compare"),
    prompt: "Ask how two things differ.",
  },
  {
    id: "cause",
    category: "general",
    label: () => translate("Explain why"),
    prompt: "Ask for the cause of something or for its effect.",
  },
  {
    id: "best_answer",
    category: "general",
    label: () => translate("Best answer"),
    prompt: "Offer several answers that are partly right, and ask for the best one.",
  },
  {
    id: "vignette",
    category: "medicine",
    label: () => translate("Patient case"),
    prompt: "Describe a patient in a short case, and ask for the diagnosis or its mechanism.",
  },
  {
    id: "next_step",
    category: "medicine",
    label: () => translate("Next step"),
    prompt: "Describe a patient, and ask what to do next.",
  },
  {
    id: "calculation",
    category: "science",
    label: () => translate("Calculate"),
    prompt: "Ask for a number that has to be calculated.",
  },
  {
    id: "experiment",
    category: "science",
    label: () => translate("Experiment"),
    prompt: "Describe an experiment and its data, and ask what follows from them.",
  },
  {
    id: "derivation",
    category: "science",
    label: () => translate("Derive"),
    prompt: "Ask for a formula, or for the step of a derivation.",
  },
];

const formatsById = new Map(examQuestionFormats.map((format) => [format.id, format]));
export const getExamQuestionFormatLabel = (id: string): string => formatsById.get(id)?.label() ?? id;
/**
 * One line of a list: "cause" gives "- Ask for the cause of something or for its effect.", and an
 * unknown "essay" gives "- essay".
 */
export const promptOfExamFormat = (id: string): string => `- ${formatsById.get(id)?.prompt ?? id}`;

export interface ExamCatalogEntry {
  id: string;
  name(): string;
  style: ExamStyle;
  /** The first are chosen when nobody says otherwise. */
  formats: readonly string[];
  /**
   * In seconds for one question, so 10 questions at 90 make 15 minutes.
   */
  secondsPerQuestion: number;
}

/**
 * How many formats, counted from the start of an entry's list, are chosen at first. The order in
 * `formats` therefore matters.
 */
const DEFAULT_FORMATS = 2;

/**
 * The compiler doesn't compare `formats` with the ids above. A misspelled one would show up as its
 * own label and go to the model as it is.
 */
export const getQuizExamCatalog = (): readonly ExamCatalogEntry[] => [
  {
    id: "usmle",
    name: () => translate("USMLE"),
    style: { kind: "preset", preset: "usmle_single" },
    formats: ["vignette", "next_step", "best_answer"],
    secondsPerQuestion: 90,
  },
  {
    id: "mcat",
    name: () => translate("MCAT"),
    style: { kind: "preset", preset: "mcat_passage_set" },
    formats: ["experiment", "cause", "calculation"],
    secondsPerQuestion: 95,
  },
  {
    id: "cases",
    name: () => translate("Unfolding cases"),
    style: { kind: "preset", preset: "case_set_unfolding" },
    formats: ["vignette", "next_step"],
    secondsPerQuestion: 90,
  },
];

/**
 * For "mcat" this is "experiment" and "cause", without "calculation". `slice` makes a new array,
 * so a caller may change it without touching the entry.
 */
export const getDefaultExamQuestionFormats = ({ formats }: ExamCatalogEntry): string[] =>
  formats.slice(0, DEFAULT_FORMATS);

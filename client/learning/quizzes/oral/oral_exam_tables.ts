/*
 * Holds the tables of choices for an oral exam, and carries a chosen setup into the query of an
 * address and back. The ids of modes, lengths and difficulties also make up their types, while a
 * format is a plain string that is looked up when needed. Ids that a table doesn't know fall back
 * to a default on reading. `toQuery` and `fromQuery` have to agree on the names of their keys; the
 * section is not among these and is passed to `fromQuery` separately.
 */
import { translate } from "#client/runtime/translate.ts";

/* What an oral exam can be like. `description`s go to the model, all else is for people. */

export const oralExamModes = [
  {
    id: "learn",
    // A function, so that the text is translated when it is shown and not when the module loads.
    title: () => translate("Practice"),
    detail: () => translate("With hints, and time to find the answer."),
  },
  { id: "exam", title: () => translate("Real exam"), detail: () => translate("No help until the grade.") },
] as const;
/**
 * `as const` keeps the ids literal, so this is "learn" or "exam", and a new row in the table
 * extends the type by itself.
 */
export type OralExamMode = (typeof oralExamModes)[number]["id"];

interface OralExamCriterion {
  id: string;
  label: string;
  description: string;
}

interface OralExamFormat {
  id: string;
  title(): string;
  detail(): string;
  description: string;
  /** Ids of exam question formats. */
  questionStyles: readonly string[];
  criteria: readonly OralExamCriterion[];
}

/**
 * `depth` and `accuracy` are shared by all four formats, so new wording here changes what each of
 * them is graded on.
 */
const depth = { id: "depth", label: "Depth", description: "Goes beyond the definition, to causes and limits." };
const accuracy = { id: "accuracy", label: "Accuracy", description: "What is said is right." };
const clarity = { id: "clarity", label: "Clarity", description: "Somebody who doesn't know it would follow." };

/**
 * The order matters: the first entry is the default format and also what `formatOf` falls back to.
 */
export const oralExamFormats: readonly OralExamFormat[] = [
  {
    id: "viva",
    title: () => translate("Viva"),
    detail: () => translate("Open questions that go deeper with each answer."),
    description: "A viva voce: open questions, each followed up to find how far the student's understanding goes.",
    questionStyles: ["definition", "cause"],
    criteria: [accuracy, depth, clarity],
  },
  {
    id: "osce",
    title: () => translate("Step-by-step cases"),
    detail: () => translate("A case that unfolds, one decision at a time."),
    description: "Cases that unfold step by step. The student says what to do next, and why.",
    questionStyles: ["vignette", "next_step"],
    criteria: [
      accuracy,
      { id: "reasoning", label: "Reasoning", description: "Decisions follow from findings." },
      depth,
    ],
  },
  {
    id: "socratic",
    title: () => translate("What-if scenarios"),
    detail: () => translate("What would change if something were different?"),
    description: "Socratic what-if questions: something is changed, and the student says what follows.",
    questionStyles: ["cause", "comparison"],
    criteria: [accuracy, depth, { id: "transfer", label: "Transfer", description: "Applies it to what is new." }],
  },
  {
    id: "derive",
    title: () => translate("Derive or explain"),
    detail: () => translate("Build the answer up from what you know."),
    description: "The student derives a result or explains a mechanism from the beginning, aloud.",
    questionStyles: ["derivation", "calculation"],
    criteria: [accuracy, { id: "steps", label: "Steps", description: "No step is missing." }, depth],
  },
];

/**
 * With `SECONDS_PER_QUESTION` at 240, "medium" suggests 5 × 240 = 1200 seconds, or 20 minutes.
 */
export const oralExamLengths = [
  { id: "short", label: () => translate("Short"), questionCount: 3 },
  { id: "medium", label: () => translate("Medium"), questionCount: 5 },
  { id: "long", label: () => translate("Long"), questionCount: 8 },
] as const;
export type OralExamLength = (typeof oralExamLengths)[number]["id"];

export const oralExamDifficulties = [
  { id: "easier", label: () => translate("Easier"), description: "Basic questions on the main points." },
  { id: "exam", label: () => translate("As in an exam"), description: "As hard as a university exam on this." },
  { id: "harder", label: () => translate("Harder"), description: "Demanding questions that connect topics." },
] as const;
export type OralExamDifficulty = (typeof oralExamDifficulties)[number]["id"];

/** What is suggested, not a limit: the examiner hears of it. */
export const SECONDS_PER_QUESTION = 240;

export interface OralExamSetup {
  mode: OralExamMode;
  /** An id of `oralExamFormats`. */
  format: string;
  /**
   * Starts as the styles of the format, but can be changed by hand, so the two need not match.
   */
  questionStyles: readonly string[];
  difficulty: OralExamDifficulty;
  length: OralExamLength;
  focus: string;
  focusBulletKeys?: readonly string[];
  /** Nothing for all of the material. */
  sectionId?: string;
}

/**
 * Builds a new object at each call. As a function it can also be given to `useState` as the
 * initial value.
 */
export const defaultOralExamSetup = (): OralExamSetup => ({
  mode: "learn",
  format: "viva",
  questionStyles: oralExamFormats[0]!.questionStyles,
  difficulty: "exam",
  length: "medium",
  focus: "",
});

/**
 * Needs nothing but the format, so it can be asked about one that is not in a setup yet.
 */
export const formatOf = ({ format }: Pick<OralExamSetup, "format">): OralExamFormat =>
  oralExamFormats.find(({ id }) => id === format) ?? oralExamFormats[0]!;

const LONGEST_FOCUS = 500;

/** As the address carries it. */
export function toQuery(setup: OralExamSetup): Record<string, string> {
  // Cut for the address only; the setup itself keeps the full text. An empty focus adds no key
  // below.
  const focus = setup.focus.trim().slice(0, LONGEST_FOCUS);
  // The default setup gives "definition,cause" as `styles`, and neither `focus` nor `bullets`.
  // Lists are joined with commas, so an id or key must not contain one.
  return {
    mode: setup.mode,
    format: setup.format,
    styles: setup.questionStyles.join(","),
    difficulty: setup.difficulty,
    length: setup.length,
    ...(focus && { focus }),
    ...(setup.focusBulletKeys?.length && { bullets: setup.focusBulletKeys.join(",") }),
  };
}

/** Nothing for an address without a set-up. */
export function fromQuery(query: Readonly<Record<string, string>>, sectionId?: string): OralExamSetup | undefined {
  // `toQuery` always writes a mode, so its absence marks an address without a setup.
  if (!query.mode) return undefined;
  const defaults = defaultOralExamSetup();
  // Returns the id from the table rather than the text of the query, which gives it the type `T`
  // without a cast. An unknown mode becomes "learn".
  const known = <T extends string>(list: readonly { id: T }[], id: string | undefined, otherwise: T): T =>
    list.find((each) => each.id === id)?.id ?? otherwise;
  // Splitting an empty text gives one empty string; the filter drops it, so that missing styles
  // become an empty list.
  const listOf = (text = "") => text.split(",").filter((each) => each);
  return {
    mode: known(oralExamModes, query.mode, defaults.mode),
    format: known(oralExamFormats, query.format, defaults.format),
    questionStyles: listOf(query.styles),
    difficulty: known(oralExamDifficulties, query.difficulty, defaults.difficulty),
    length: known(oralExamLengths, query.length, defaults.length),
    focus: query.focus ?? "",
    focusBulletKeys: query.bullets ? listOf(query.bullets) : undefined,
    sectionId,
  };
}

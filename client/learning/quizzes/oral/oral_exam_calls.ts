/*
 * Makes the AI calls of an oral exam: it writes the questions, decides each turn of the examiner,
 * links questions to outline bullets and grades the whole. The material is loaded first, and its
 * sources and sections then go into the later calls. A plan's questions gather their exchanges as
 * the exam goes on; each turn sends those of the current question, the grading those of all.
 * Replies are parsed as JSON and checked against a schema, so a caller gets either the full shape
 * or a rejected promise. Nothing is kept here between calls.
 */
import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { buildNumberedOutlineForLinking, stripPagesBulletsFromOutline } from "../../plan/outline/numbered_outline.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { outlineOfWantedTopics } from "../../plan/pipeline/key_topics.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { learnPdfPageGetSectionsInOrder, wantedSections } from "../../plan/state/plan_sections.ts";
import { bulletKeyOf } from "../../plan/state/topic_tree.ts";
import { findSource } from "../exam/exam_store.ts";
import { loadCourseRulesForQuiz } from "../writing/course_rules.ts";
import { promptOfExamFormat } from "../writing/exam_catalog.ts";
import { bulletKeysByNumber, keepBullets } from "../writing/quiz_outline.ts";
import { formatOf, type OralExamSetup, oralExamDifficulties, oralExamLengths } from "./oral_exam_tables.ts";

export interface OralExamMaterial {
  title: string;
  /**
   * At least one, by type, because the bullet mapping runs its prompt on the first source.
   */
  sources: readonly [ZibObject, ...ZibObject[]];
  sections: OralExamSection[];
}

export interface OralExamSection extends LearnPdfSection {
  sourceId: string;
}

/** What is asked about. Fails with words for the user. */
export async function loadOralExamMaterial(sourceIds: readonly string[]): Promise<OralExamMaterial> {
  // Filled in the order of the ids, one source after another, so titles and sections follow that
  // order. A single missing or private source fails the whole exam.
  const found: ZibObject[] = [];
  const sections: OralExamSection[] = [];
  for (const id of sourceIds) {
    const source = await findSource(id);
    if (!source) throw new Error(translate("This material is no longer available."));
    await source.getAncestorsAsync();
    if (isAnyPrivate([source])) throw new Error(privatePdfRefusal());
    found.push(source);
    const its = (await learnPdfPageGetSectionsInOrder(id)) ?? [];
    // The sections of all sources end up in one list, so each carries the id of the source it came
    // from.
    sections.push(...its.map((section) => ({ ...section, sourceId: id })));
  }
  // Taking the first one out gives the compiler its proof of a non-empty list. An empty list of
  // ids also ends in the error below, whereas a source without sections passes as long as another
  // one has some.
  const [first, ...others] = found;
  if (!first || sections.length === 0) {
    throw new Error(translate("This material has no study outline yet. Open it in Learn first, then try again."));
  }
  return { sections, sources: [first, ...others], title: found.map(sharedName).join(", ") };
}

/**
 * A missing or mistyped value becomes "" instead of failing the reply. The question itself has no
 * such fallback: one empty question rejects the whole plan.
 */
const text = z.string().catch("");
const plan = z.object({
  opening: text,
  questions: z.array(
    z.object({ topic: text, stem: text, question: z.string().min(1), keyPoints: z.array(z.string()) }),
  ),
});
export type OralExamPlan = z.infer<typeof plan>;

/**
 * An unknown decision makes the parse throw, since the exam could not go on without one. Hint and
 * explanation may be null or absent.
 */
const turn = z.object({
  decision: z.enum(["follow_up", "move_on"]),
  hint: z.string().nullish(),
  explanation: z.string().nullish(),
  say: text,
});
export type OralExamTurn = z.infer<typeof turn>;

const grade = z.object({
  band: z.enum(["distinction", "merit", "pass", "fail"]),
  score: z.number(),
  verdict: z.string(),
  criteria: z.array(z.object({ id: z.string(), score: z.number().int(), feedback: z.string() })),
  strengths: z.array(z.string()),
  weaknesses: z.array(z.object({ topic: z.string(), feedback: z.string() })),
  questions: z.array(
    z.object({ index: z.number().int(), verdict: z.enum(["strong", "partial", "weak"]), note: z.string() }),
  ),
});
export type OralExamGrade = z.infer<typeof grade>;

export interface OralExamExchange {
  role: "examiner" | "student";
  text: string;
  hint?: string;
  explanation?: string;
}

/** A planned question with what was said to it. */
export type AskedOralQuestion = OralExamPlan["questions"][number] & {
  /** Of the bullets that it is about. Nothing until it is known. */
  bulletKeys?: string[];
  followUps: number;
  done: boolean;
  exchanges: OralExamExchange[];
};

/**
 * Limits in characters, not tokens. Text is cut at its end, so later topics or later questions are
 * the ones that are lost.
 */
const LONGEST_MATERIAL = 80_000;
const LONGEST_EXAM = 100_000;
const LONGEST_OUTLINE = 60_000;

/**
 * A section chosen by id is taken as it is, without asking wantedSections; only an exam on
 * everything goes through that selection.
 */
const sectionsOf = (
  { sectionId }: Pick<OralExamSetup, "sectionId">,
  { sections }: Pick<OralExamMaterial, "sections">,
) => (sectionId ? sections.filter((section) => section.sectionId === sectionId) : wantedSections(sections));

/** The outline that is asked about, without what the student leaves out. */
export function outlineOf(
  setup: Pick<OralExamSetup, "focusBulletKeys" | "sectionId">,
  material: Pick<OralExamMaterial, "sections">,
): string[] {
  const outline = sectionsOf(setup, material).flatMap(outlineOfWantedTopics);
  // Bullets are compared by the key made from their text. Where no key matches, nothing is left
  // and the whole outline is used instead, so a stale choice never empties the exam.
  const chosen = new Set(setup.focusBulletKeys);
  const narrowed = keepBullets(outline, (text) => chosen.has(bulletKeyOf(text)));
  // The plan may have been made anew since they were chosen.
  return narrowed.length > 0 ? narrowed : outline;
}

export async function writeOralExamPlan(setup: OralExamSetup, material: OralExamMaterial): Promise<OralExamPlan> {
  const { difficulty, focus, length, questionStyles } = setup;
  // Page bullets go before the test for emptiness, so an outline of nothing but pages counts as
  // having no topics.
  const { outlineWithoutPages } = stripPagesBulletsFromOutline(outlineOf(setup, material).join("\n"));
  if (!outlineWithoutPages.trim()) {
    throw new Error(
      translate("There are no topics left to quiz in this selection. Choose other topics and try again."),
    );
  }
  // Each source may bring its own course rules. They pass through a Set below, so a rule shared by
  // two sources reaches the prompt once.
  const rules = await Promise.all(material.sources.map(loadCourseRulesForQuiz));
  const written = await ask("oral_exam_plan", plan, material, {
    materialTitle: material.title,
    format: formatOf(setup).description,
    questionStyles: questionStyles.map(promptOfExamFormat).join("\n") || "Any style that fits the format.",
    difficulty: descriptionOf(difficulty),
    questionCount: String(oralExamLengths.find(({ id }) => id === length)!.questionCount),
    focus: focus.trim() || "none",
    courseRules: [...new Set(rules.flatMap((each) => each?.promptText ?? []))].join("\n") || "none",
    material: outlineWithoutPages.slice(0, LONGEST_MATERIAL),
  });
  // The schema accepts an empty list of questions, so that case is caught here, with words for the
  // user.
  if (written.questions.length === 0) throw new Error(translate("No exam questions could be written."));
  return written;
}

const bulletMap = z.object({
  questions: z.array(z.object({ index: z.number().int(), bullets: z.array(z.number().int()) })),
});

/** For each question the keys of the bullets that it is about. */
export async function mapOralExamQuestionsToBullets(
  setup: OralExamSetup,
  questions: readonly AskedOralQuestion[],
  material: OralExamMaterial,
): Promise<string[][]> {
  // Topics may have been left out since the questions were written.
  const outlineText = sectionsOf(setup, material).flatMap((section) => section.outlineText);
  // The model answers with the numbers of this outline, and they are looked up in keys made from
  // the same outlineText. Both must be built from the same lines in the same order, or questions
  // would be linked to the wrong topics.
  const outline = buildNumberedOutlineForLinking(outlineText).slice(0, LONGEST_OUTLINE);
  const { output } = await runLearningPrompt(material.sources[0], {
    ...{ promptName: "oral_exam_map_bullets", promptVersion: 1, about: material.sources },
    args: {
      outline,
      questions: questions.map((question, n) => describeQuestion(question, n, "Key points:")).join("\n\n"),
    },
  });
  const map = bulletMap.parse(parsePartialJson(output));
  const keys = bulletKeysByNumber(outlineText);
  // Keeps the order and length of questions. A reply of index 2 with bullets 4 and 99 gives the
  // second question the key of bullet 4, and 99 is dropped if no bullet has it. A question that
  // the model left out gets an empty list.
  return questions.map((_, n) =>
    map.questions
      .filter(({ index }) => index === n + 1)
      .flatMap(({ bullets }) => bullets.flatMap((b) => keys[b] ?? [])),
  );
}

export interface ExaminerRequest {
  setup: OralExamSetup;
  questions: readonly AskedOralQuestion[];
  /** That is being asked. */
  index: number;
  timeIsUp: boolean;
  /** In learn mode: what the student wants instead of answering. */
  helpRequest?: "hint" | "explain";
}

/**
 * Sends the current question with its exchanges, but earlier ones without theirs, only as topics
 * and key points. For index 0 there are none, and the prompt says "none". The index must lie
 * within questions.
 */
export function askOralExaminer(request: ExaminerRequest, material: OralExamMaterial): Promise<OralExamTurn> {
  const { helpRequest, index, questions, setup, timeIsUp } = request;
  const question = questions[index]!;
  return ask("oral_exam_turn", turn, material, {
    format: formatOf(setup).description,
    difficulty: descriptionOf(setup.difficulty),
    mode: setup.mode,
    question: describeQuestion(question, index),
    exchanges: transcriptOf(question),
    earlierQuestions:
      questions
        .slice(0, index)
        .map((each, n) => describeQuestion(each, n))
        .join("\n\n") || "none",
    timeIsUp,
    isLastQuestion: index === questions.length - 1,
    helpRequest: helpRequest ?? "none",
  });
}

/**
 * Begins with a space because it is appended directly to the description of the difficulty.
 */
const LEARN_MODE_GRADING =
  " Learn mode (practice, not a real exam): the examiner gave hints and sometimes stated an idea for the student to explain back. Mark what the student can explain by the end, including after hints; needing hints lowers Depth a little but never to the bottom. Be generous with the band when they got there with help, and keep the feedback encouraging.";

export function gradeOralExam(
  setup: OralExamSetup,
  questions: readonly AskedOralQuestion[],
  material: OralExamMaterial,
): Promise<OralExamGrade> {
  const { criteria, description } = formatOf(setup);
  // The wording of each question is blanked, since the transcript holds what was said. A question
  // without exchanges still appears with its key points, and the filter saves it an empty line.
  return ask("oral_exam_grade", grade, material, {
    materialTitle: material.title,
    format: description,
    difficulty: descriptionOf(setup.difficulty) + (setup.mode === "learn" ? LEARN_MODE_GRADING : ""),
    criteria: criteria.map(({ description: meaning, id, label }) => `${id}: ${label} - ${meaning}`).join("\n"),
    exam: questions
      .map((question, index) =>
        [describeQuestion({ ...question, question: "" }, index), transcriptOf(question)]
          .filter((part) => part)
          .join("\n"),
      )
      .join("\n\n")
      .slice(0, LONGEST_EXAM),
  });
}

const descriptionOf = (difficulty: OralExamSetup["difficulty"]) =>
  oralExamDifficulties.find(({ id }) => id === difficulty)!.description;

/** Numbered from 1, as the model names them in its answer. Without its words where the examiner says them in what follows. */
function describeQuestion(
  { keyPoints, question, stem, topic }: AskedOralQuestion,
  index: number,
  heading = "Key points (hidden from the student):",
): string {
  // Index 0 becomes "Question 1". The mapping compares with n + 1 for the same reason, so the two
  // must change together.
  return [
    `## Question ${index + 1}: ${topic}`,
    ...(stem ? [`On screen: ${stem}`] : []),
    ...(question ? [`Asked: ${question}`] : []),
    heading,
    ...keyPoints.map((point) => `- ${point}`),
  ].join("\n");
}

/**
 * Only the spoken text goes in. Hints and explanations are separate fields of an exchange and are
 * not sent from here.
 */
const transcriptOf = ({ exchanges }: AskedOralQuestion): string =>
  exchanges.map(({ role, text: said }) => `${role === "examiner" ? "Examiner" : "Student"}: ${said}`).join("\n");

/**
 * The shared way for plan, turn and grade; the bullet mapping uses runLearningPrompt instead. The
 * language is added after the caller's arguments and read without reactivity, so no surrounding
 * computation comes to depend on it.
 */
async function ask<T>(
  promptName: string,
  schema: z.ZodType<T>,
  { sources }: OralExamMaterial,
  args: Record<string, unknown>,
): Promise<T> {
  const { output } = await runAIPromptCallAsync({
    ...{ promptName, promptVersion: 1, about: sources, aiArea: "LearnPdf" },
    args: { ...args, languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()) },
    // The page shows what went wrong, with a way to try again.
    errorHandlers: silentAiErrors,
  });
  return schema.parse(parsePartialJson(output));
}

/*
 * Two separate tasks are served here. For a whole video, the transcript is fetched by a procedure,
 * parsed into lines with levels, turned into an indented outline and handed with matching goals to
 * the step that writes questions; the caller supplies these steps. For a single question, a prompt
 * is run and its tagged reply is parsed strictly, so a reply in another form becomes an error and
 * not a wrong list of answers.
 */
import { extractTaggedSections } from "../replies/tagged_sections.ts";
import { silentAiErrors } from "./ai_call_error.ts";
import type { AiContext, RpcContext } from "./ai_context.ts";
import { getAiGenerationLanguage } from "./language_spec.ts";
import type { AboutNotes } from "./may_use_ai.ts";
import type { RpcReply } from "./procedures.ts";
import { runAIPromptCallAsync } from "./prompt_runner.ts";

/* What a tutor asks while somebody watches a video. The first two run where procedures run, `getAdditionalRightAnswers` anywhere. */

export type OutlineType = "normal" | "cheap" | "advanced";

/** A line of what a video says. */
export interface TranscriptLine {
  text: string;
  /** 0 at the top. */
  level: number;
  isImportant: boolean;
}

interface StudyGoals {
  goal: string;
  class_name: string | null;
  exam_name: string | null;
  what_to_learn: string;
}

interface TutorQuestionsRequest {
  outlineType: OutlineType;
  languageSpec: string;
  /** Leaves out questions that ask for the same. */
  checkRemoveDupes: boolean;
}

/** The steps that need a server of their own. */
export interface VideoTutorSteps<Section> {
  runProcedure(name: string, args: Record<string, unknown>, context: RpcContext): Promise<RpcReply>;
  parseTranscript(transcript: unknown, outlineType: OutlineType, language?: string): Promise<readonly TranscriptLine[]>;
  advancedGoals: StudyGoals;
  generateQuestions(
    request: Omit<TutorQuestionsRequest, "outlineType"> & {
      mode: OutlineType;
      importantOutline: string;
      parsedOutline: readonly TranscriptLine[];
      goals: StudyGoals;
    },
    aiContext: AiContext,
  ): Promise<Section[]>;
}

export async function getYoutubeTutorQuestionsOnServer<Section>(
  { videoId, ...request }: TutorQuestionsRequest & { videoId: string },
  aiContext: AiContext,
  context: RpcContext,
  steps: VideoTutorSteps<Section>,
): Promise<{ allSectionsTutorQuestions: Section[] }> {
  const { data } = await steps.runProcedure("getYoutubeTranscript", { videoId }, context);
  const parsedOutline = await steps.parseTranscript(data.transcript, request.outlineType, getAiGenerationLanguage());
  return makeTutorQuestionsForOutline({ ...request, parsedOutline }, aiContext, steps);
}

/**
 * Passes on the filtered outline as text together with all parsed lines, so the question step
 * still sees what was left out.
 */
async function makeTutorQuestionsForOutline<Section>(
  { outlineType, parsedOutline, ...request }: TutorQuestionsRequest & { parsedOutline: readonly TranscriptLine[] },
  aiContext: AiContext,
  { advancedGoals, generateQuestions }: Pick<VideoTutorSteps<Section>, "advancedGoals" | "generateQuestions">,
): Promise<{ allSectionsTutorQuestions: Section[] }> {
  // Only "advanced" drops unimportant lines; "normal" and "cheap" keep them all.
  const asked = parsedOutline.filter(({ isImportant }) => isImportant || outlineType !== "advanced");
  // Two spaces for each level: "Cells" at 0 and "They are small" at 1 become "- Cells" and, below
  // it, "  - They are small".
  const importantOutline = asked.map(({ level, text }) => `${"  ".repeat(level)}- ${text}`).join("\n");
  const goals = outlineType === "advanced" ? advancedGoals : usualGoals;
  const details = { ...request, mode: outlineType, importantOutline, parsedOutline, goals };
  return { allSectionsTutorQuestions: await generateQuestions(details, aiContext) };
}

const usualGoals: StudyGoals = {
  goal: "standardized_exam",
  class_name: null,
  exam_name: null,
  what_to_learn: "important",
};

const answerSections = ["BRAINSTORMING", "REASONING", "GOOD_ANSWERS"] as const;

/** Other words for a right answer, so that who uses them is not told to be wrong. */
export async function getAdditionalRightAnswers(request: {
  question: string;
  answer: string;
  aiContext?: AiContext;
  about: AboutNotes;
}): Promise<{ goodAnswers: string[] }> {
  const { question, answer, aiContext: context, about } = request;
  // The handlers only keep the failure quiet. The call still rejects, also when a note in `about`
  // is private, so callers must catch that.
  const { output } = await runAIPromptCallAsync({
    ...{ promptName: "interactive_tutor_get_additional_right_answers", promptVersion: 1 },
    ...{ args: { question, correct_answer: answer }, about, context },
    ...{ aiArea: "Chat", errorHandlers: silentAiErrors },
  });
  return { goodAnswers: parseAdditionalRightAnswers(output) };
}

/** Fails when the model has kept to another form. */
export function parseAdditionalRightAnswers(output: string): string[] {
  // Opening and closing tags both count, in any case: `</reasoning>` gives REASONING.
  const tags = [...output.matchAll(/<\s*\/?\s*([A-Za-z_]+)[^<>]*>/g)].map(([, name]) => name.toUpperCase());
  const other = tags.find((name) => !answerSections.some((known) => known === name));
  if (other) throw new Error(`The answer holds a section of its own: ${other}`);
  const { GOOD_ANSWERS = "" } = extractTaggedSections(output, answerSections);
  // Blank lines fall away and repeats keep their first place: "mitochondrion", " powerhouse",
  // "mitochondrion" give two answers. Without the section the list is empty.
  return [...new Set(GOOD_ANSWERS.split("\n").flatMap((line) => line.trim() || []))];
}

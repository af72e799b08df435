import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";

/*
 * Short answers of the tutor that need no whole turn of its agent. Failures reach the caller, and nobody else is told.
 */

interface QuickPrompt {
  /** Notes whose words stand in the arguments. */
  about: AboutNotes;
  /** All that has come so far. */
  onPartial?(text: string): void;
  signal?: AbortSignal;
}

export interface HintRequest {
  question: string;
  options?: readonly string[];
  correctAnswer?: string;
  explanation?: string;
  /** What the student has tried. */
  studentAttempt?: string;
  /** What was taught about it. */
  sourceText?: string;
  replyForm?: string;
}

/** A hint doesn't tell the answer. `shownHints`: those that the student has seen. */
export async function requestQuestionHint(
  { correctAnswer = "", explanation = "", options = [], question, ...asked }: HintRequest,
  shownHints: readonly string[],
  { onPartial, ...call }: QuickPrompt,
): Promise<string> {
  const { replyForm = "hint", sourceText = "", studentAttempt = "" } = asked;
  const args = {
    question: question.slice(0, LONGEST_ANSWER),
    options: options.join("\n").slice(0, LONGEST_ANSWER),
    correctAnswer: correctAnswer.slice(0, LONGEST_ANSWER),
    studentAttempt: studentAttempt.slice(0, LONGEST_ANSWER),
    explanation: explanation.slice(0, 3000),
    sourceText: sourceText.slice(0, 6000),
    shownHints: shownHints.join("\n").slice(-3000),
    replyForm,
  };
  const partial = (text: string) => isHintBegun(text) && onPartial?.(cleanHint(text));
  return cleanHint(await run("learn_interactive_question_hint", args, { ...call, onPartial: partial }));
}

const LONGEST_ANSWER = 4000;

/** Why an answer is right, for somebody who has given one. */
export const requestCheckExplanation = (args: Record<string, unknown>, call: QuickPrompt): Promise<string> =>
  run("learn_interactive_check_explanation", args, call);

export const requestExplainMore = (text: string, sourceText: string, call: QuickPrompt): Promise<string> =>
  run("learn_interactive_explain_more", { text: text.slice(0, 8000), sourceText: sourceText.slice(0, 6000) }, call);

async function run(promptName: string, args: Record<string, unknown>, call: QuickPrompt): Promise<string> {
  const { about, onPartial, signal } = call;
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const { output } = await runAIPromptCallAsync({
    ...{ promptName, promptVersion: 1, aiArea: "LearnPdf", errorHandlers: silentAiErrors },
    ...{ args: { ...args, languageSpec }, about, signal },
    onMessage: ({ output }) => onPartial?.(output.trim()),
  });
  return output.trim();
}

const LABEL = /^hint\s*:\s*/i;

/** Models like to begin with a label or a quotation mark, of which nothing is to be seen. */
const isHintBegun = (text: string): boolean => text.length >= 6 && !/^["“]/.test(text) && !LABEL.test(text);

/** Without label, and without quotation marks around the whole. */
const cleanHint = (text: string): string =>
  text
    .trim()
    .replace(LABEL, "")
    .replace(/^["“]([^"“”]*)["”]$/, "$1")
    .trim();

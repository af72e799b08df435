/*
 * Has flashcards or quiz questions written from a text by AI and hands on the reply while it
 * grows. A request goes one of three ways: the quiz prompt, the flashcard prompt, or a pipeline
 * run when one particular model is chosen. The two flashcard ways share the same arguments, while
 * the quiz builds its own, smaller set. Each way reports through `onOutput` and ends with the raw
 * output and a flag for a reply that was cut off, so cards are not parsed here.
 */
import { isCutOff } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import {
  AiModelId,
  type FeatureWithModelChoice,
  getModelSelectionForPrompt,
} from "#client/ai_calls/models/model_choice.ts";
import { PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { CardOptions } from "./card_options.ts";
import { countSourceSentences, getCardTargetRange, withNumberedSentences } from "./generated_cards.ts";

export interface CardsRequest {
  text: string;
  /**
   * Sent by the pipeline alone, cut to `LONGEST_TITLE`. The two prompts leave it out.
   */
  title: string;
  /** In the order of their numbers in the text. */
  imageUrls: readonly string[];
  options: CardOptions;
  /** The notes from which the text comes. */
  about: AboutNotes;
  signal: AbortSignal;
  /** Gets all that is written so far. */
  onOutput(output: string): void;
}

const AI_FLASHCARDS_PIPELINE_NAME = "ai-flashcards";
const LONGEST_TITLE = 1000;
const LONGEST_TEXT = 2_000_000;
const LONGEST_INSTRUCTIONS = 10_000;

/** Answers the whole reply, which `conceptGroupsOf` reads, and whether it ended too early. */
export function writeCards(request: CardsRequest): Promise<{ output: string; wasCut: boolean }> {
  // Quiz mode is tested first, so it wins even when the pipeline's model is chosen.
  if (request.options.genMode === "quiz") return runQuizPrompt(request);
  return request.options.model === AiModelId.KESSARO_FLASHCARDS ? runPipeline(request) : runPrompt(request);
}

const runPrompt = (request: CardsRequest) =>
  run(request, "generate_flashcards", AiFeature.MagicCopyPasteFlashcards, argumentsOf(request));

function runQuizPrompt(request: CardsRequest) {
  // The count stands before the user's own instructions, so the length limit can cut only their
  // end. With 5 questions the opening takes 19 characters, which leaves 9,981 for the rest.
  const { customInstructions, numberOfCardsToGenerateForQuiz: count } = request.options;
  return run(request, "generate_mcq_unified", AiFeature.QuizQuestionGeneration, {
    input: request.text.slice(0, LONGEST_TEXT),
    ...imagesOf(request),
    customInstructions: `Write ${count} questions. ${customInstructions}`.trim().slice(0, LONGEST_INSTRUCTIONS),
    languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
  });
}

async function run(
  { about, signal, onOutput }: CardsRequest,
  promptName: string,
  feature: FeatureWithModelChoice,
  args: Record<string, unknown>,
) {
  // The model is read nonreactively, so a computation that calls this does not run again when the
  // setting changes.
  const { output, wasCut } = await runAIPromptCallAsync({
    promptName,
    promptVersion: 1,
    args,
    modelType: Tracker.nonreactive(() => getModelSelectionForPrompt(promptName, feature)),
    aiArea: "BulkGenerateCards",
    about,
    // The dialog shows what went wrong, beside the cards that came.
    errorHandlers: silentAiErrors,
    signal,
    onMessage: (reply) => onOutput(reply.output),
  });
  return { output, wasCut };
}

/** Our own model checks its cards itself. */
async function runPipeline({ about, signal, onOutput, ...request }: CardsRequest) {
  // A signal that has already aborted fires no further event, so the listener below would miss it
  // and the run would start anyway.
  signal.throwIfAborted();
  const input = {
    generationId: crypto.randomUUID(),
    sectionTitle: request.title.slice(0, LONGEST_TITLE),
    args: argumentsOf(request),
    modelType: AiModelId.KESSARO_FLASHCARDS,
    checkAndRewrite: true,
  };
  const run = new PromptPipelineRunConnection(AI_FLASHCARDS_PIPELINE_NAME, { input, about });
  const cancel = () => void run.cancel();
  signal.addEventListener("abort", cancel, { once: true });
  let draft = "";
  // Passes a draft on only when it is a string that differs from the last one. The store may have
  // no output yet, or may change in other ways.
  const readDraft = () => {
    const { draft: written } = (run.store.output ?? {}) as { draft?: unknown };
    if (typeof written !== "string" || written === draft) return;
    draft = written;
    onOutput(draft);
  };
  try {
    await run.runUntilDone(readDraft);
    const { usage } = (run.store.output ?? {}) as { usage?: Parameters<typeof isCutOff>[0] };
    // `draft` is what `readDraft` saw last, so the answer equals the last text given to
    // `onOutput`.
    return { output: draft, wasCut: isCutOff(usage) };
  } catch (error) {
    // After an abort the caller gets the signal's own reason, not whatever error the cancelled run
    // ended with.
    signal.throwIfAborted();
    throw error;
  } finally {
    // Without this, a later abort of the same signal would cancel a run that is over.
    signal.removeEventListener("abort", cancel);
  }
}

/** Prompts without images look as they always have. */
const imagesOf = ({ imageUrls }: Pick<CardsRequest, "imageUrls">) => (imageUrls.length > 0 ? { imageUrls } : {});

function argumentsOf({ text, imageUrls, options }: Pick<CardsRequest, "imageUrls" | "text" | "options">) {
  const { customInstructions, levelOfDetail } = options;
  const kinds = {
    enableConcept: options.enableConcept,
    enableDescriptor: options.enableDescriptor,
    enableCloze: options.enableCloze,
    enableQuestionAnswer: options.enableQuestionAnswer,
    enableMultilineCard: options.enableMultilineCard,
  };
  // Sentences are counted in the plain text, before numbers are added and before it is cut. The
  // cut comes after the numbering, so the added numbers use up part of `LONGEST_TEXT`.
  const [minCardTarget, maxCardTarget] = getCardTargetRange(levelOfDetail, countSourceSentences(text));
  return {
    ...kinds,
    input: withNumberedSentences(text).slice(0, LONGEST_TEXT),
    ...imagesOf({ imageUrls }),
    levelOfDetail,
    minCardTarget,
    maxCardTarget,
    languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    includeCitations: true,
    customInstructions: customInstructions.slice(0, LONGEST_INSTRUCTIONS),
  };
}

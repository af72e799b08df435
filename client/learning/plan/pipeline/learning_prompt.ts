import { getPromptBucketForLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { type AiCallError, silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { type PromptCall, type PromptReply, runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

export type LearningPrompt = Pick<PromptCall, "promptName" | "promptVersion" | "args"> & Partial<PromptCall>;

/** A prompt about a source. Unless the caller says otherwise, nobody is told of a failure: it rejects with an `AiCallError`. */
export async function runLearningPrompt(source: ZibObject, prompt: LearningPrompt): Promise<PromptReply> {
  // The graph knows what stands above the source. Without it, right after the start, a private one would pass for any other.
  await source.getTinyGraphAsync();
  const bucket = getPromptBucketForLessonSource(source);
  return runAIPromptCallAsync({
    about: [source],
    aiArea: "LearnPdf",
    errorHandlers: silentAiErrors,
    bucket,
    ...prompt,
  });
}

/** Whether a model may get to see anything of the source. */
export async function mayLearnWithAi(source: ZibObject): Promise<boolean> {
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return false;
  await source.getTinyGraphAsync();
  return !isAnyPrivate([source]);
}

/** For views, which also notice when the source or something above it becomes private, or for a quiz on notes, when those do. */
export function isPrivateReactive(source: ZibObject): boolean {
  // The question below wakes nobody.
  for (const zib of [source, ...source.getSources()]) zib.getHasAncestorWithPrivatePowerup();
  return isAnyPrivate([source]);
}

export const isAiCallError = (error: unknown): error is AiCallError =>
  error instanceof Error && typeof (error as Partial<AiCallError>).type === "string";

/*
 * Streams an AI-written reason why a picked answer is wrong, and keeps finished ones in a map for
 * as long as the module lives. The map is looked at first, then the setting, and only then is the
 * model asked. Partial and final texts reach the caller through the same callback.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

/** By what was asked. Wrong options are looked at more than once. */
const explanations = new Map<string, string>();

/** Why the chosen option is wrong, while it is written. Nobody waits for it, so a failure shows nothing. */
export async function explainWrongMcqOption(
  args: { question: string; chosenOption: string; correctOption: string; explanation: string },
  source: ZibObject,
  onText: (text: string) => void,
  signal: AbortSignal,
): Promise<void> {
  // All four strings make up the key, so another wrong option of the same question is asked about
  // anew.
  const key = JSON.stringify(args);
  const known = explanations.get(key);
  if (known) return onText(known);
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return;
  const tell = (text: string) => {
    // Chunks can still arrive after an abort, when the caller may show something else by then.
    if (text !== "" && !signal.aborted) onText(text);
  };
  try {
    const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
    const { output } = await runAIPromptCallAsync({
      ...{ promptName: "learn_interactive_mcq_wrong_option_explanation", promptVersion: 1, aiArea: "LearnPdf" },
      ...{ args: { ...args, languageSpec }, about: [source], errorHandlers: silentAiErrors, signal },
      onMessage: (reply) => tell(reply.output.trim()),
    });
    const text = output.trim();
    // Only a complete, non-empty reply is kept, so a failed one is asked for again.
    if (text) explanations.set(key, text);
    tell(text);
  } catch (error) {
    if (!signal.aborted) failures().report(error, "MCQ wrong-option explanation failed");
  }
}

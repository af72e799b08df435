import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import {
  type AiCallError,
  type AiErrorHandlers,
  aiCallErrorTypes,
  showStandardAiErrorMessage,
} from "./ai_call_error.ts";

/** Completions also come by themselves. Only who pressed Tab for one is told that it failed; `shouldShow` says so at that moment. */
export function makeTabCompletionErrorHandlers(promptName: string, shouldShow: () => boolean): AiErrorHandlers {
  const handle = (error: AiCallError) => {
    if (error.type === "input-length") trackAiInputLengthError(error, promptName);
    if (shouldShow()) showStandardAiErrorMessage(error);
  };
  return Object.fromEntries(aiCallErrorTypes.map((type) => [type, handle]));
}

/** Lets the makers see how often texts are too long, and by how much. */
function trackAiInputLengthError({ tokens, maxInputTokens, error }: AiCallError, promptName: string): void {
  reportErrorToSentry(`[Tracking Collection] AI input too long for ${promptName}`, {
    level: "warning",
    tags: { promptName, aiErrorType: "input-length", sentryDisposition: "tracking" },
    extra: { inputEstimate: tokens, inputCap: maxInputTokens, serverMessage: error },
    fingerprint: ["ai-input-length", promptName],
  });
}

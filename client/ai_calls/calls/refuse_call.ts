import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { refuseWithoutBackend } from "#client/storage/backend/backend_request.ts";
import { type AiErrorTelling, dispatchAiCallError, makeAiCallError, toAiCallError } from "./ai_call_error.ts";
import { type AboutNotes, isAnyPrivate, privateNotesRefusal } from "./may_use_ai.ts";

/**
 * Before anything is sent. Features ask whether AI is on before they offer something, so a call that comes here with AI off is a
 * fault; one about a private note is not, and says nothing.
 */
export function refuseIfAiIsOff(call: AiErrorTelling & { about: AboutNotes }): void {
  try {
    refuseWithoutBackend();
  } catch (thrown) {
    const error = toAiCallError(thrown);
    dispatchAiCallError(error, call);
    throw error;
  }
  if (!Tracker.nonreactive(() => enableAIFeatures())) {
    reportErrorToSentry(
      `Attempted to make an AI call to ${call.promptName}, but AI features are disabled in your settings. Call was aborted, no data has been sent to an AI provider. Please contact Kessaro support if you see this message.`,
    );
    const error = makeAiCallError("ai-disabled", translate("You have disabled all AI features."));
    dispatchAiCallError(error, call);
    throw error;
  }
  if (!isAnyPrivate(call.about)) return;
  const error = makeAiCallError("feature-disabled", privateNotesRefusal());
  dispatchAiCallError(error, { ...call, errorHandlers: { "feature-disabled": null } });
  throw error;
}

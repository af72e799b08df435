import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { refuseWithoutBackend } from "#client/storage/backend/backend_request.ts";
import { type AiErrorTelling, dispatchAiCallError, makeAiCallError } from "./ai_call_error.ts";

/** Whether a feature may be offered for these notes. Reactive in the switches. */
export function mayUseAi(zibs: readonly ZibObject[], feature?: AiFeature): boolean {
  return enableAIFeatures(feature) && !isAnyPrivate(zibs);
}

/** What stands below a private note is given to no model. */
export function isAnyPrivate(zibs: readonly ZibObject[]): boolean {
  return Tracker.nonreactive(() => zibs.some((zib) => zib.getHasAncestorWithPrivatePowerup()));
}

/**
 * Before anything is sent. Features ask whether AI is on before they offer something, so a call that comes here with AI off is a
 * fault; one about a private note is not, and says nothing.
 */
export function refuseIfAiIsOff(call: AiErrorTelling & { about: readonly ZibObject[] }): void {
  refuseWithoutBackend();
  if (!Tracker.nonreactive(() => enableAIFeatures())) {
    reportErrorToSentry(
      `Attempted to make an AI call to ${call.promptName}, but AI features are disabled in your settings. Call was aborted, no data has been sent to an AI provider. Please contact Kessaro support if you see this message.`,
    );
    const error = makeAiCallError("ai-disabled", translate("You have disabled all AI features."));
    dispatchAiCallError(error, call);
    throw error;
  }
  if (!isAnyPrivate(call.about)) return;
  const error = makeAiCallError("feature-disabled", translate("Private notes are not given to AI."));
  dispatchAiCallError(error, { ...call, errorHandlers: { "feature-disabled": null } });
  throw error;
}

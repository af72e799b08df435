/*
 * Decides whether a quiz may be written and, where it refuses with a toast, says why. The checks
 * run in a fixed order and the first that fails ends it: a server, the AI setting, signing up,
 * then privacy. Privacy comes last because it has to wait for the graph of each source.
 */
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { noServerText } from "#client/storage/backend/backend_request.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { sendsToSignUp } from "../../reopen_after_sign_up.ts";

/** Whether questions about these notes may be asked of AI. The user hears why not. */
export async function mayWriteQuiz(sources: readonly ZibObject[]): Promise<boolean> {
  if (!backendBaseUrl) {
    toast.info(noServerText());
    return false;
  }
  // Read once, without making a surrounding computation depend on the setting.
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.QuizQuestionGeneration))) {
    const text = translate("Cannot generate quiz questions without enabling AI features");
    toast.info(text, getAiFeatureNoticeToastOptions(AiFeature.QuizQuestionGeneration));
    return false;
  }
  // Only the first source is passed on, while the privacy check looks at them all.
  if (sendsToSignUp(sources[0], "Quiz")) return false;
  // Only the graph knows what stands above.
  await Promise.all(sources.map((source) => source.getTinyGraphAsync()));
  if (!isAnyPrivate(sources)) return true;
  toast.info(privatePdfRefusal());
  return false;
}

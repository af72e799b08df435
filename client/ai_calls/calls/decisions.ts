import { z } from "zod";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callServerApi, idInPath, refuseWithoutBackend } from "#client/storage/backend/backend_request.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { type AiPromptBucket, stubQuery } from "./ai_call.ts";
import { toAiCallError } from "./ai_call_error.ts";
import { recordAiCall } from "./call_records.ts";
import { stubbedResponse } from "./call_stubs.ts";
import { type AboutNotes, isAnyPrivate, privateNotesRefusal, untilPrivacyIsKnown } from "./may_use_ai.ts";

export interface AiDecisionCall {
  promptName: string;
  /** The switch that governs it. */
  feature: AiFeature;
  args: Record<string, unknown>;
  /** The notes from which the texts and images come. When one of them is private, nothing is sent. */
  about: AboutNotes;
  /** As data URLs. */
  images?: readonly string[];
  bucket?: AiPromptBucket;
  signal?: AbortSignal;
}

const decisionReply = z.object({
  answers: z.record(
    z.string(),
    z.looseObject({
      /** How probable a yes is, from 0 to 1. */
      noul: z.number().min(0).max(1).optional(),
      /** One of several options. */
      choice: z.string().optional(),
      probabilities: z.record(z.string(), z.number()).optional(),
    }),
  ),
  debug: z
    .looseObject({
      model: z.string().optional(),
      reasoningSetting: z.string().optional(),
      fromCache: z.boolean().optional(),
    })
    .optional(),
});
export type AiDecisionReply = z.infer<typeof decisionReply>;

const TIME_LIMIT_MS = 80_000;

/**
 * Has AI answer small questions about something, each with a choice or a probability. A failure is told to nobody here: the caller
 * goes on without an answer, or hands the `AiCallError` to `dispatchAiCallError`.
 */
export async function runAIDecisionCallAsync(call: AiDecisionCall): Promise<AiDecisionReply> {
  const { promptName, args, signal } = call;
  try {
    refuseWithoutBackend();
    if (!Tracker.nonreactive(() => enableAIFeatures(call.feature))) {
      throw new DomainError(403, "feature-disabled", translate("AI decisions are disabled in AI settings."));
    }
    await untilPrivacyIsKnown(call.about);
    if (isAnyPrivate(call.about)) {
      throw new DomainError(403, "feature-disabled", privateNotesRefusal());
    }
    const record = recordAiCall({ promptName, payload: args, requestType: "decision" });
    const reply = decide(call);
    reply.then(
      ({ answers, debug }) => record({ response: answers, model: debug?.model ?? "", outcome: { status: "success" } }),
      (error) =>
        record({
          outcome: signal?.aborted
            ? { status: "aborted" }
            : { status: "error", error: toAiCallError(error), retried: false, handledByCaller: true },
        }),
    );
    return await reply;
  } catch (error) {
    signal?.throwIfAborted();
    throw error instanceof DomainError ? toAiCallError(error) : error;
  }
}

async function decide({ promptName, args, images, bucket, signal }: AiDecisionCall): Promise<AiDecisionReply> {
  const stub = stubbedResponse(promptName, args);
  if (stub !== undefined) return decisionReply.parse({ answers: JSON.parse(stub) });
  return callServerApi(`/ai/decisions/${idInPath(promptName)}${stubQuery()}`, {
    method: "POST",
    data: { ...args, images, bucket },
    schema: decisionReply,
    timeout: TIME_LIMIT_MS,
    omitRequestBodyFromDebugLog: Boolean(images?.length),
    signal,
  });
}

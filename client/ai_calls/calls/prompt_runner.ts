import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { idInPath } from "#client/storage/backend/backend_request.ts";
import { readEventStream } from "#client/storage/backend/event_stream.ts";
import { AiPromptBucket, type AiPromptRequest, type AiUsage, isCutOff, stubQuery } from "./ai_call.ts";
import {
  type AiCallError,
  type AiCallErrorType,
  dispatchAiCallError,
  isAiCallErrorHandledByCaller,
  silentAiErrors,
  toAiCallError,
} from "./ai_call_error.ts";
import type { AiContext } from "./ai_context.ts";
import { type AiCallDebugRecord, recordAiCall } from "./call_records.ts";
import { stubbedResponse } from "./call_stubs.ts";
import { untilPrivacyIsKnown } from "./may_use_ai.ts";
import { refuseIfAiIsOff } from "./refuse_call.ts";
import { waitForServerConnection } from "./server_connection.ts";

export interface PromptCall extends AiPromptRequest {
  /** Ends the call. It then rejects with the signal's reason, and nobody is told: that is no failure. */
  signal?: AbortSignal;
  /** Gets all text so far, each time that more has come. */
  onMessage?(reply: { output: string }): void;
  onUsage?(usage: AiUsage): void;
  /** For one attempt. */
  apiTimeoutMs?: number;
  numRetries?: number;
  /** Before another attempt, waits until the backend can be reached again, and tells the user so. */
  waitForConnectionBeforeRetry?: boolean;
  /** The backend keeps answers. This asks for a new one. */
  dontReadCache?: boolean;
  /** The model that an administrator has chosen for this call. */
  adminModelOverride?: string;
  /** Names the call in reports. */
  aiCallId?: string;
  /** Of the request that this call serves a part of. */
  context?: AiContext;
}

export interface PromptReply {
  output: string;
  /** What the model has thought before, where it tells that. */
  reasoning?: string;
  /** It ended at the model's limit. Then it must not take the place of anything. */
  wasCut: boolean;
  fromCache: boolean;
  usage?: AiUsage;
}

const RETRY_DELAYS_MS = [1000, 4000];
/** Where nothing has been answered since, it is worth another try. */
const LIMIT_TOLD_FOR_MS = 3 * 60_000;
const mayPass: AiCallErrorType[] = ["offline", "server-error", "provider-unavailable"];

/**
 * Runs a prompt of the backend and answers the whole text. A failure goes to `errorHandlers` first and then rejects the call, as
 * `AiCallError`.
 */
export async function runAIPromptCallAsync(call: PromptCall): Promise<PromptReply> {
  await untilPrivacyIsKnown(call.about);
  refuseIfAiIsOff(call);
  const { signal, numRetries = RETRY_DELAYS_MS.length, aiCallId = crypto.randomUUID() } = call;
  for (let aiCallAttempt = 1; ; aiCallAttempt++) {
    const identity = { aiCallId, aiCallAttempt };
    const progress = { output: "", thinking: "" };
    const record = recordAiCall({ promptName: call.promptName, payload: call.args, ...identity });
    const recordEnd = (changes: Partial<AiCallDebugRecord>) =>
      record({ response: progress.output, thinking: progress.thinking, ...changes });
    try {
      if (aiCallAttempt > 1) await waitForRetry(call, aiCallAttempt, record);
      const reply = await runOnce(call, identity, progress);
      const { fromCache, usage } = reply;
      recordEnd({ fromCache, usage, model: usage?.model ?? "", outcome: { status: "success" } });
      FastSession.isAIRateLimited.set(false);
      return reply;
    } catch (thrown) {
      if (signal?.aborted) recordEnd({ outcome: { status: "aborted" } });
      signal?.throwIfAborted();
      const error = toAiCallError(thrown);
      // Another answer does not continue this one, and some of it may be in use already.
      const mayRetry = progress.output === "" && mayPass.includes(error.type) && aiCallAttempt <= numRetries;
      const handledByCaller = isAiCallErrorHandledByCaller(call.errorHandlers ?? {}, error);
      recordEnd({ outcome: { status: "error", error, retried: mayRetry, handledByCaller } });
      if (!mayRetry) {
        if (error.type === "rate-limited") tellOfLimit();
        dispatchAiCallError(error, call, identity);
        throw error;
      }
    }
  }
}

const forgetLimit = new NamedTimer("aiRateLimit", () => FastSession.isAIRateLimited.set(false), LIMIT_TOLD_FOR_MS);

function tellOfLimit(): void {
  FastSession.isAIRateLimited.set(true);
  forgetLimit.startOrRestart();
}

async function waitForRetry(
  { signal, waitForConnectionBeforeRetry }: PromptCall,
  aiCallAttempt: number,
  record: (changes: Partial<AiCallDebugRecord>) => void,
): Promise<void> {
  const delay = RETRY_DELAYS_MS[aiCallAttempt - 2] ?? RETRY_DELAYS_MS.at(-1)!;
  const recordWait = () => record({ timestamp: currentTimeMs() + delay, outcome: { status: "waiting-to-retry" } });
  recordWait();
  if (waitForConnectionBeforeRetry && (await waitForServerConnection(signal))) recordWait();
  await sleep(delay, signal);
  record({ timestamp: currentTimeMs(), outcome: { status: "in-flight" } });
}

/** Asks once more, with another model, where that may help. */
export async function runAIPromptCallWithFallback(call: PromptCall): Promise<PromptReply> {
  try {
    return await runAIPromptCallAsync({ ...call, errorHandlers: silentAiErrors, onErrorHandled: undefined });
  } catch (error) {
    call.signal?.throwIfAborted();
    const { type, blockKind } = error as AiCallError;
    const mayHelp = ["timed-out", "provider-unavailable"].includes(type) || blockKind === "recitation";
    if (mayHelp) return runAIPromptCallAsync({ ...call, modelType: "fallback" });
    dispatchAiCallError(error as AiCallError, call);
    throw error;
  }
}

async function runOnce(
  call: PromptCall,
  identity: { aiCallId: string; aiCallAttempt: number },
  progress: { output: string; thinking: string },
): Promise<PromptReply> {
  const { promptName, promptVersion, args, modelType = "default", bucket = AiPromptBucket.GLOBAL } = call;
  const { dontReadCache, adminModelOverride, apiTimeoutMs } = call;
  const stub = stubbedResponse(promptName, args);
  if (stub !== undefined) {
    progress.output = stub;
    call.onMessage?.({ output: stub });
    return { output: stub, wasCut: false, fromCache: false, usage: { model: "stub" } };
  }
  const signals = [call.signal, apiTimeoutMs === undefined ? undefined : AbortSignal.timeout(apiTimeoutMs)];
  const done = await readEventStream(`/ai/prompts/${idInPath(promptName)}${stubQuery()}`, {
    data: { promptVersion, args, modelType, bucket, dontReadCache, adminModelOverride, ...identity },
    signal: AbortSignal.any(signals.filter((signal) => signal !== undefined)),
    onEvent({ t, text }) {
      if (typeof text !== "string" || text === "") return;
      if (t === "reasoning") progress.thinking += text;
      if (t !== "text") return;
      progress.output += text;
      call.onMessage?.({ output: progress.output });
    },
  });
  const usage = done.usage as AiUsage | undefined;
  if (usage) call.onUsage?.(usage);
  call.context?.addPromptCall(promptName, usage);
  const { output, thinking: reasoning } = progress;
  return { output, reasoning, wasCut: isCutOff(usage), fromCache: done.fromCache === true, usage };
}

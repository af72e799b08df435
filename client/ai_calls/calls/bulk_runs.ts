import { z } from "zod";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { type AiPromptRequest, type AiUsage, getAiStubEnvironment } from "./ai_call.ts";
import {
  type AiCallError,
  type AiCallErrorType,
  dispatchAiCallError,
  isAiCallErrorType,
  makeAiCallError,
  toAiCallError,
} from "./ai_call_error.ts";
import { untilPrivacyIsKnown } from "./may_use_ai.ts";
import { refuseIfAiIsOff } from "./refuse_call.ts";

export interface BulkAiCall extends AiPromptRequest {
  onUsage?(usage: AiUsage): void;
}

export interface BulkAiCallResult {
  response: string;
  reasoning?: string;
  usage?: AiUsage;
  costInMillicents: number;
}

interface QueuedCall {
  id: string;
  call: BulkAiCall;
  resolve(result: BulkAiCallResult): void;
  reject(error: AiCallError): void;
}

/** The calls of one prompt. One request is under way at a time; what comes meanwhile goes with the next. */
interface Batch {
  waiting: QueuedCall[];
  isUnderWay: boolean;
}

const TIME_LIMIT_MS = 600_000;
const batches = new Map<string, Batch>();
let lastNumber = 0;

const bulkResult = z.object({
  id: z.string(),
  response: z.string().optional(),
  reasoning: z.string().optional(),
  usage: z.looseObject({}).optional(),
  costInMillicents: z.number().optional().catch(undefined),
  error: z.looseObject({ type: z.string(), error: z.string() }).optional(),
});
type BulkResult = z.infer<typeof bulkResult>;

/** For many small calls at once, such as one for each card of a list: those of one prompt go in one request. */
export async function queueBulkAiCall(call: BulkAiCall): Promise<BulkAiCallResult> {
  await untilPrivacyIsKnown(call.about);
  refuseIfAiIsOff(call);
  const { promptName } = call;
  const batch = batches.get(promptName) ?? { waiting: [], isUnderWay: false };
  batches.set(promptName, batch);
  return new Promise((resolve, reject) => {
    batch.waiting.push({ id: `batch_${Date.now()}_${lastNumber++}`, call, resolve, reject });
    if (!batch.isUnderWay) void sendInTurn(batch);
  });
}

async function sendInTurn(batch: Batch): Promise<void> {
  batch.isUnderWay = true;
  while (batch.waiting.length > 0) {
    await waitOneTick();
    const calls = batch.waiting.splice(0);
    const answer = await ask(calls);
    for (const queued of calls) settle(queued, answer);
  }
  batch.isUnderWay = false;
}

/** `isTold`: the caller's handlers hear of it. Nobody can do anything about an answer that makes no sense. */
type BulkAnswer = BulkResult[] | { type: AiCallErrorType; error: string; isTold: boolean };

async function ask(calls: QueuedCall[]): Promise<BulkAnswer> {
  const stubEnvironment = getAiStubEnvironment();
  const stubs = { useStubs: stubEnvironment !== undefined, stubEnvironment };
  const data = {
    calls: calls.map(({ id, call: { promptName, args, promptVersion, modelType = "default", bucket } }) => ({
      ...{ id, promptName, args, promptVersion, modelType, bucket },
      ...stubs,
    })),
  };
  const nonsense = (error: string) => ({ type: "server-error", error, isTold: false }) as const;
  try {
    const reply = await callServerApi("/ai/bulk_run", { method: "POST", data, timeout: TIME_LIMIT_MS });
    if (!reply) return nonsense("Invalid response from server");
    if (typeof reply.error === "string") return nonsense(reply.error);
    const results = z.array(bulkResult).safeParse(reply.results);
    return results.success ? results.data : nonsense("Invalid response format from server");
  } catch (thrown) {
    const { type, error } = toAiCallError(thrown);
    return { type, error: `Network request failed: ${error || "Unknown network error"}`, isTold: true };
  }
}

/** The caller has its answer before its other functions run: one that throws must not keep the others from theirs. */
function settle({ id, call, resolve, reject }: QueuedCall, answer: BulkAnswer): void {
  const failed = Array.isArray(answer) ? undefined : answer;
  const result = Array.isArray(answer) ? answer.find((each) => each.id === id) : undefined;
  try {
    if (result && !result.error) {
      const { response = "", reasoning, usage, costInMillicents = 0 } = result;
      resolve({ response, reasoning, usage, costInMillicents: Math.max(0, costInMillicents) });
      if (usage) call.onUsage?.(usage);
      return;
    }
    const { type, error, ...details } = result?.error ??
      failed ?? { type: "server-error", error: "No response found for batch item" };
    // Each call gets one of its own, for its handlers may add to it.
    const failure = Object.assign(makeAiCallError(isAiCallErrorType(type) ? type : "server-error", error), details);
    reject(failure);
    if (result || failed?.isTold) dispatchAiCallError(failure, call);
  } catch (thrown) {
    captureException(thrown, { extra: { promptName: call.promptName } });
  }
}

import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { getDisabledAiFeatureMessage } from "#client/settings/ai_feature_tree.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { getAuthHeaders, joinServerUrl, requestFromBackend } from "#client/storage/backend/backend_request.ts";
import {
  getLongPollingRetryDelayMs,
  isLongPollingJobReply,
  LONG_POLLING_JOB_BUSY,
  waitForLongPollingJob,
} from "#client/storage/backend/long_polling_jobs.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { type AboutNotes, isAnyPrivate, privateNotesRefusal, untilPrivacyIsKnown } from "./may_use_ai.ts";

export interface RpcCall {
  name: string;
  /** The switch that governs it. */
  feature: AiFeature;
  body: Record<string, unknown>;
  /** The notes from which the texts in `body` come. When one of them is private, nothing is sent. */
  about: AboutNotes;
  signal?: AbortSignal;
}

export interface RpcReply {
  status: number;
  data: any;
}

const LONGEST_BUSY_MS = 600_000;

/** Runs a procedure of the backend and answers its result, also when that takes a job. Waits while the backend is busy. */
export async function runRpcCallAsCurrentUser(call: RpcCall): Promise<RpcReply> {
  const { name, body, signal } = call;
  await untilPrivacyIsKnown(call.about);
  if (isAnyPrivate(call.about)) {
    throw new DomainError(403, "feature-disabled", privateNotesRefusal());
  }
  const start = performance.now();
  for (let attempt = 0; ; attempt++) {
    // It may have been switched off while the backend was busy.
    refuseIfOff(call.feature);
    try {
      const options = {
        method: "POST",
        data: { name, body },
        signal,
        timeout: LONGEST_BUSY_MS,
        ...getAuthHeaders(),
      } as const;
      const { status, data } = await requestFromBackend(joinServerUrl("/rpc_call/run"), options);
      if (status !== 202 || !isLongPollingJobReply(data)) return { status, data };
      const state = { jobId: data.jobId, status: "running", progress: 0 } as const;
      return { status: 200, data: await waitForLongPollingJob(data.longPollingJob, state, { signal }) };
    } catch (error) {
      signal?.throwIfAborted();
      const isBusy = error instanceof DomainError && error.code === LONG_POLLING_JOB_BUSY;
      if (!isBusy || performance.now() - start >= LONGEST_BUSY_MS) throw error;
      await sleep(getLongPollingRetryDelayMs(attempt), signal);
    }
  }
}

function refuseIfOff(feature: AiFeature): void {
  if (Tracker.nonreactive(() => enableAIFeatures(feature))) return;
  const message = getDisabledAiFeatureMessage(feature);
  throw new DomainError({ statusCode: 403, code: "ai-disabled", message, ignoreSentry: true });
}

/** Whether the backend has reported a failure itself, and under which id. */
export function parseRpcServerCaptureInfo(
  value: unknown,
): { serverCaptureAttempted: boolean; reportId?: string } | undefined {
  const { serverCaptureAttempted, reportId } = (value ?? {}) as Record<string, unknown>;
  if (typeof serverCaptureAttempted !== "boolean") return undefined;
  const isId = serverCaptureAttempted && typeof reportId === "string" && /^[\da-f]{32}$/i.test(reportId);
  return isId ? { serverCaptureAttempted, reportId } : { serverCaptureAttempted };
}

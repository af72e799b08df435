/*
 * Carries requests to the backend that runs prompt pipelines, and reads the events it streams
 * back. Single requests go through `requestFromPipeline`, which sets a time limit, turns refusals
 * into `PipelineError` and checks the answer. Streams are read from a response that the caller has
 * already opened. If the connection drops or time runs out, the error of `fetch` passes through
 * unchanged, so the class of an error tells a refusal from a missing answer.
 */
import { z } from "zod";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import {
  getAuthHeaders,
  idInPath,
  joinServerUrl,
  refuseWithoutBackend,
} from "#client/storage/backend/backend_request.ts";
import { eventBatches, type StreamEvent } from "#client/storage/backend/event_stream.ts";
import { checkServerIdentifier } from "#client/storage/backend/server_identifier.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import type { DomainError } from "#libs/shared/domain_error.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";

const PROMPT_PIPELINE_ROUTE_PREFIX = "/prompt_pipelines";
/** The backend had to stop the run. It can go on. */
export const RUN_INTERRUPTED = "PROMPT_PIPELINE_RUN_INTERRUPTED";
const RUN_RESTARTED = "PROMPT_PIPELINE_RUN_RESTARTED";
const TIME_LIMIT_MS = 60_000;
/**
 * In characters. A body without a message of its own is quoted as it stands, and may be a whole
 * page.
 */
const LONGEST_MESSAGE = 1000;

/** The backend said no, or the run has failed there. Requests without an answer fail with other errors. */
export class PipelineError extends Error {
  override readonly name = "PipelineError";
  readonly code?: string;
  readonly status?: number;
  readonly type?: "out-of-ai-credits" | "needs-login";
  /** The same may succeed a little later. */
  readonly retryable?: true;
  /** The backend has reported it already. */
  readonly sentryReported: boolean;

  constructor(message: string, { code, status, sentryReported = false }: PipelineErrorFacts = {}) {
    super(message);
    this.code = code;
    this.status = status;
    this.sentryReported = sentryReported;
    // Credits come first: a 401 with the code "out-of-ai-credits" is still about credits, not
    // about the login.
    if (status === 402 || code === "out-of-ai-credits") this.type = "out-of-ai-credits";
    else if (status === 401) this.type = "needs-login";
    // Otherwise it stays undefined, never false. The code `RUN_INTERRUPTED` alone does not set it.
    if (status === 502 || status === 503 || code === RUN_RESTARTED) this.retryable = true;
  }
}

interface PipelineErrorFacts {
  code?: string;
  status?: number;
  sentryReported?: boolean;
}

/** The switch that governs a pipeline. */
export function getPromptPipelineFeature(pipelineId: string): AiFeature {
  // Every id not named in this function falls to `LearnPDF`, so a pipeline with another switch
  // needs a case here.
  if (pipelineId === "leech-card-rewrite") return AiFeature.StrugglingCardRewrites;
  if (pipelineId === "learn-pdf-exam-style-quiz") return AiFeature.QuizQuestionGeneration;
  return pipelineId === "ai-flashcards" ? AiFeature.MagicCopyPasteFlashcards : AiFeature.LearnPDF;
}

/**
 * Only the pipeline's id goes through `idInPath` here. Callers do the same for other ids among the
 * parts, as the status request does with the run's.
 */
export function pipelinePath(pipelineId: string, ...parts: string[]): string {
  return [PROMPT_PIPELINE_ROUTE_PREFIX, idInPath(pipelineId), ...parts].join("/");
}

export interface PipelineRequest {
  /** A picture as it is, everything else as JSON. */
  data?: unknown;
  /**
   * Spread last, so they win over the content type and the authentication headers of the same
   * spelling.
   */
  headers?: Record<string, string>;
  /**
   * Works together with the time limit: whichever comes first ends the request.
   */
  signal?: AbortSignal;
  timeout?: number;
}

/** One request and the answer's body. A refusal fails as `PipelineError`. */
export async function requestFromPipeline(
  path: string,
  { data = {}, headers, signal, timeout = TIME_LIMIT_MS }: PipelineRequest = {},
): Promise<unknown> {
  refuseWithoutBackend();
  const url = joinServerUrl(path);
  // `fetch` takes the content type of a Blob from the Blob itself, so the JSON header must be left
  // out for it.
  const isFile = data instanceof Blob;
  const response = await fetch(url, {
    method: "POST",
    headers: { ...(!isFile && { "content-type": "application/json" }), ...getAuthHeaders().headers, ...headers },
    body: isFile ? data : JSON.stringify(data),
    signal: AbortSignal.any([AbortSignal.timeout(timeout), ...(signal ? [signal] : [])]),
  });
  // Comes before the body is read, since it can be read only once and the error needs it for its
  // message.
  if (!response.ok) throw await toPipelineRequestError(response);
  const body = parseIfJson(await response.text());
  const answer = { status: response.status, headers: Object.fromEntries(response.headers), data: body };
  checkServerIdentifier(url, answer, `Request to ${url} failed.`);
  return body;
}

export async function toPipelineRequestError(response: Response): Promise<PipelineError> {
  const { status, statusText, headers } = response;
  const text = await response.text();
  const body = (parseIfJson(text) ?? {}) as { code?: unknown; message?: unknown; error?: unknown };
  // The first text that is not empty wins: {"message": "", "error": "Busy"} gives "Busy". An empty
  // body falls back to the status text, and then to a fixed sentence.
  const texts = [body.message, body.error, text].filter((given) => typeof given === "string" && given !== "");
  const given = (texts[0] as string | undefined)?.slice(0, LONGEST_MESSAGE);
  const message = given || statusText || translate("No server error message was provided.");
  return new PipelineError(
    translate("Lesson request failed (HTTP {{status, number}}): {{message}}", { status, message }),
    {
      status,
      code: typeof body.code === "string" ? body.code : undefined,
      sentryReported: headers.get("X-Interactive-Learn-Sentry-Reported") === "true",
    },
  );
}

/** What the event "failed" of a stream says. */
export function toPipelineFailure({ message, code, statusCode }: DomainError): PipelineError {
  // The status goes through the same rules as that of a refused request, so a failure with 503 is
  // retryable too.
  return new PipelineError(message, { code, status: statusCode });
}

/** Hands on the events of an answer while it comes. Those that came together are taken inside one call of `batch`. */
export async function readPromptPipelineFrames(
  response: Response,
  onEvent: (event: StreamEvent) => void,
  batch: (takeEvents: () => void) => void = (takeEvents) => takeEvents(),
): Promise<void> {
  if (!response.body) throw new Error(translate("The lesson stream response has no body."));
  const reader = response.body.getReader();
  try {
    const texts = {
      invalid: translate("The lesson stream received an invalid JSON event."),
      cut: translate("The lesson stream ended in the middle of an event."),
    };
    for await (const events of eventBatches(() => reader.read(), texts)) {
      // `batch` is not awaited and should run its function at once; events it put off could still
      // be outstanding when the reading has ended. An error thrown by `onEvent` inside it ends the
      // loop and stops the answer.
      batch(() => {
        for (const event of events) onEvent(event);
      });
    }
  } finally {
    // A reader that has enough stops the answer.
    await reader.cancel().catch(() => {});
  }
}

const runStatus = z.object({
  /** "running", "done" or another word for a failed run. */
  status: z.string(),
  interrupted: z.boolean(),
  inputsExpired: z.boolean(),
});

/**
 * Only a message equal to one of these is logged. For others the field stays undefined, so that
 * unforeseen text does not get into the log.
 */
const networkErrorMessages = [
  "Failed to fetch",
  "Load failed",
  "NetworkError when attempting to fetch resource.",
  "Network Error",
  "fetch failed",
];

export async function getPromptPipelineRunStatus(
  pipelineId: string,
  runId: string,
): Promise<z.infer<typeof runStatus>> {
  const startedAt = performance.now();
  // Taken before the request, because both may change while it runs, and the log sets them beside
  // the values at failure. Workers have no `document`, hence the optional access.
  const [onlineAtStart, visibilityAtStart] = [onlineFlag.triggered, globalThis.document?.visibilityState];
  try {
    return runStatus.parse(await requestFromPipeline(pipelinePath(pipelineId, "runs", idInPath(runId), "status")));
  } catch (error) {
    // Only these pipelines leave a log entry; the error goes on to the caller in either case.
    if (pipelineId.startsWith("interactive-learn")) {
      const message = error instanceof Error ? error.message : undefined;
      addPersistedLog("interactive_learn", "Lesson run status request failed", {
        pipelineId,
        runId,
        elapsedMs: Math.round(performance.now() - startedAt),
        requestStage: error instanceof PipelineError ? "error-response" : "fetch",
        errorName: error instanceof Error ? error.name.slice(0, 80) : typeof error,
        networkErrorMessage: networkErrorMessages.find((known) => known === message),
        onlineAtStart,
        onlineAtFailure: onlineFlag.triggered,
        visibilityAtStart,
        visibilityAtFailure: globalThis.document?.visibilityState,
      });
    }
    throw error;
  }
}

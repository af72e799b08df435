import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { toasts } from "#client/model/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { NO_BACKEND } from "#client/storage/backend/backend_request.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { AiArea } from "./ai_call.ts";

/** Every way in which a call can fail. The backend names most of them in its refusals. */
export const aiCallErrorTypes = [
  "rate-limited",
  "input-length",
  "server-error",
  "offline",
  "unknown",
  "timed-out",
  "outdated-client",
  "invalid-params",
  "needs-login",
  "ai-disabled",
  "feature-disabled",
  "deprecated",
  "provider-unavailable",
  "content-blocked",
  "out-of-ai-credits",
] as const;
export type AiCallErrorType = (typeof aiCallErrorTypes)[number];

/** Where the backend refused, it is the `DomainError` itself. */
export type AiCallError = Error & {
  type: AiCallErrorType;
  /** The message, as it came. */
  error: string;
  /** Keeps it out of the error reports. */
  ignoreSentry?: boolean;
  /** The caller did something else with a text that was too long. */
  recoveredByCaller?: boolean;
  /** Of "content-blocked". */
  blockReason?: string;
  blockKind?: string;
  /** Of "input-length": what the backend counted, and what it takes. */
  tokens?: number;
  maxInputTokens?: number;
};

/** What happens on a failure: nothing, the standard message, or something of the caller's. A kind that is absent shows the message. */
export type AiErrorHandlers = { [Type in AiCallErrorType]?: null | "message" | ((error: AiCallError) => void) };

/** For what runs by itself, or can do without an answer. */
export const silentAiErrors: AiErrorHandlers = Object.fromEntries(aiCallErrorTypes.map((type) => [type, null]));

/** What a failure is told with. Every call has these fields. */
export interface AiErrorTelling {
  promptName: string;
  errorHandlers?: AiErrorHandlers;
  /** Called after each failure, also after silent ones. */
  onErrorHandled?(error: AiCallError): void;
  aiArea?: AiArea;
  promptVersion?: number;
}

export interface AiCallIdentity {
  aiCallId: string;
  /** Counted from 1. */
  aiCallAttempt: number;
}

/** One step of a longer work has failed. */
export class AiPipelineError extends Error {
  override readonly name = "AiPipelineError";
  stoppedTrackingMessage?: string;

  constructor(
    message: string,
    /** `lastPromptNameToDelete`: whoever runs it again must drop the kept answer of this prompt, or it fails the same way. */
    readonly options: { lastPromptNameToDelete?: string } = {},
  ) {
    const { lastPromptNameToDelete: prompt } = options;
    const isNamed = !prompt || message.includes("<PromptToDelete>");
    super(isNamed ? message : `${message} <PromptToDelete>${prompt}</PromptToDelete>`);
  }
}

/** The call in which an error arose, for reports. */
const aiCallOfError = new WeakMap<object, AiCallIdentity>();

/** Prompts of the features around studying have other names in front than their area. */
const STUDY_PROMPT = /^(learn_|grade_lesson_|extract_class_todos$|extract_course_identity_from_syllabus$)/;

/** Does what the caller wants done about a failure. To be called once for each. */
export function dispatchAiCallError(error: AiCallError, call: AiErrorTelling, identity?: AiCallIdentity): void {
  const { promptName, errorHandlers = {}, aiArea } = call;
  if (identity) aiCallOfError.set(error, identity);
  const handler = errorHandlers[error.type];
  if (error.type === "content-blocked") {
    if (handler === undefined) reportUnexpectedBlock(error, call, identity);
    error.ignoreSentry = true;
  }
  if (aiArea === "LearnPdf" || STUDY_PROMPT.test(promptName)) {
    const call = { promptName, callId: identity?.aiCallId, callAttempt: identity?.aiCallAttempt };
    addPersistedLog("study_failures", "Study AI call failed", { ...call, type: error.type, error: error.error });
  }
  if (typeof handler === "function") {
    if (error.type === "input-length") error.recoveredByCaller = true;
    handler(error);
  } else if (handler !== null) showStandardAiErrorMessage(error);
  call.onErrorHandled?.(error);
}

export function isAiCallErrorHandledByCaller(handlers: AiErrorHandlers, error: AiCallError): boolean {
  return typeof handlers[error.type] === "function";
}

export function showStandardAiErrorMessage(error: AiCallError): void {
  // Several calls often fail for one reason, which need not be told several times.
  toasts().error(getStandardAiErrorMessage(error), { id: `ai-${error.type}` });
}

/** For callers that show it inside their own view. */
export function getStandardAiErrorMessage({ type, error }: AiCallError): string {
  switch (type) {
    case "rate-limited":
      return translate("There were too many AI requests. Please try again in a few minutes.");
    case "input-length":
      return translate("This text is too long for AI. Please try it with a shorter one.");
    case "offline":
      return translate("The server cannot be reached. Please check your internet connection.");
    case "timed-out":
      return translate("AI took too long to answer. Please try again.");
    case "outdated-client":
    case "deprecated":
      return translate("This version of Kessaro is too old for this. Please update it.");
    case "needs-login":
      return translate("Please sign in to use AI.");
    case "ai-disabled":
    case "feature-disabled":
      return error;
    case "provider-unavailable":
      return translate("The AI provider is not available at the moment. Please try again in a few minutes.");
    case "content-blocked":
      return translate("The AI provider refused to answer this.");
    case "out-of-ai-credits":
      return translate("You have no AI credits left.");
    case "invalid-params":
    case "server-error":
    case "unknown":
      return translate("AI could not answer. Please try again.");
  }
}

/** Whether the makers should hear of it: a view that shows the failure then offers to report it. */
export function isReportableAiCallError(error: AiCallError): boolean {
  return !error.recoveredByCaller && isReportableAiCallErrorType(error.type);
}

function isReportableAiCallErrorType(type: AiCallErrorType): boolean {
  return ["server-error", "timed-out", "unknown", "provider-unavailable", "input-length"].includes(type);
}

/** Makes one kind of failure of all that a request can throw. */
export function toAiCallError(thrown: unknown): AiCallError {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  if (isAiCallErrorType((error as AiCallError).type)) return error as AiCallError;
  const type = typeOf(error);
  const { blockReason, blockKind, tokens, maxInputTokens } = ((error as DomainError).extensions ??
    {}) as Partial<AiCallError>;
  const details = { blockReason, blockKind, tokens, maxInputTokens };
  const ignoreSentry = (error as DomainError).ignoreSentry || type === "ai-disabled" || type === "feature-disabled";
  return Object.assign(error, { ...details, type, error: error.message, ignoreSentry });
}

export function makeAiCallError(type: AiCallErrorType, message: string): AiCallError {
  return Object.assign(new Error(message), { type, error: message });
}

function typeOf(error: Error): AiCallErrorType {
  if (!(error instanceof DomainError)) return error.name === "TimeoutError" ? "timed-out" : "unknown";
  if (isAiCallErrorType(error.code)) return error.code;
  if (error.code === NO_BACKEND) return "ai-disabled";
  if (error.statusCode === 402) return "out-of-ai-credits";
  if (error.statusCode === 429) return "rate-limited";
  if (error.code === "ECONNABORTED") return "timed-out";
  return error.code === "ERR_NETWORK" ? "offline" : "server-error";
}

export function isAiCallErrorType(value: unknown): value is AiCallErrorType {
  return aiCallErrorTypes.includes(value as AiCallErrorType);
}

function reportUnexpectedBlock(error: AiCallError, call: AiErrorTelling, identity?: AiCallIdentity): void {
  const { promptName, promptVersion } = call;
  const { blockReason = "unknown", blockKind = "unknown" } = error;
  const text = `AI provider blocked the response (${blockReason}) for ${promptName}, and the caller has no content-blocked handler`;
  reportErrorToSentry(text, {
    tags: {
      prompt_name: promptName,
      block_kind: blockKind,
      block_reason: blockReason,
      ...(promptVersion !== undefined && { clientPromptVersion: String(promptVersion) }),
      ...reportTagsOf(identity),
    },
    fingerprint: ["provider_blocked_content", "error", promptName, blockReason],
  });
}

function reportTagsOf(identity: AiCallIdentity | undefined): Record<string, string> {
  return identity ? { aiCallId: identity.aiCallId, aiCallAttempt: String(identity.aiCallAttempt) } : {};
}

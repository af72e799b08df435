/*
 * Translates whatever was thrown into one text that can be shown. Checks run from the specific to
 * the general: a missing backend, an unreadable reply, a known type of AI failure, then the
 * error's own message and at last the fallback. The order matters, since several of these are also
 * plain `Error` objects and would otherwise show their raw message.
 */
import { z } from "zod";
import {
  type AiCallErrorType,
  getStandardAiErrorMessage,
  isAiCallErrorType,
  makeAiCallError,
  toAiCallError,
} from "#client/ai_calls/calls/ai_call_error.ts";
import { PipelineError } from "#client/ai_calls/runs/pipeline_requests.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { NO_BACKEND, noServerText } from "#client/storage/backend/backend_request.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { isAiCallError } from "./learning_prompt.ts";

const networkFailure = /failed to fetch|load failed|networkerror|network error|fetch failed/i;

export const privatePdfRefusal = (): string => translate("AI cannot use PDFs marked Super Private.");

/** What went wrong, for people. What only an engineer understands goes to the log. */
export function wordsForFailure(
  error: unknown,
  fallback = translate("AI could not answer. Please try again."),
): string {
  console.warn("Something about learning has failed", error);
  // Anything can be thrown, even undefined or null, which could not be taken apart without the
  // empty object.
  const { code, error: text, message } = (error ?? {}) as { code?: unknown; error?: unknown; message?: unknown };
  if (code === NO_BACKEND) return noServerText();
  if (error instanceof z.ZodError) {
    // Messages that a schema's own checks wrote are meant for people. One issue of another kind is
    // enough to hide them all behind the general sentence below.
    const own = error.issues.every((issue) => issue.code === "custom" && issue.message !== "");
    if (own) return [...new Set(error.issues.map((issue) => issue.message))].join("\n");
  }
  // `JSON.parse` throws a `SyntaxError` when a reply is no JSON.
  if (error instanceof z.ZodError || error instanceof SyntaxError) {
    return translate("The AI gave no answer that could be read.");
  }
  const type = typeOfFailure(error, code);
  if (type) return getStandardAiErrorMessage(makeAiCallError(type, messageOf(error)));
  if (error instanceof Error) return messageOf(error) || fallback;
  return [text, message].find((given): given is string => typeof given === "string" && given !== "") ?? fallback;
}

/** Nothing for an error that has its own words for people. */
function typeOfFailure(error: unknown, code: unknown): AiCallErrorType | undefined {
  if (isAiCallError(error)) return error.type;
  if (isAiCallErrorType(code)) return code;
  // Below 500, or without a status, the error has no type here and its own message is shown.
  if (error instanceof PipelineError) return (error.status ?? 0) >= 500 ? "server-error" : undefined;
  if (error instanceof DomainError) return toAiCallError(error).type;
  // `fetch` rejects with a `TypeError` when there is no connection, but so does faulty code, hence
  // the look at the message.
  if (error instanceof TypeError && networkFailure.test(error.message)) return "offline";
  return error instanceof Error && error.name === "TimeoutError" ? "timed-out" : undefined;
}

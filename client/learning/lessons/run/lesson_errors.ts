import { z } from "zod";
import { getStandardAiErrorMessage, makeAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { PipelineError } from "#client/ai_calls/runs/pipeline_requests.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { NO_BACKEND } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";

const networkFailure = /failed to fetch|load failed|networkerror|network error|fetch failed/i;

function isOutOfCreditsLessonError(error: unknown): boolean {
  return (error as { type?: unknown } | undefined)?.type === "out-of-ai-credits";
}

const hasCode = (error: unknown, code: string) => (error as { code?: unknown } | undefined)?.code === code;

/** What to show of a request for a lesson that has failed. */
export function getLessonErrorMessage(error: unknown): string {
  if (isOutOfCreditsLessonError(error)) return getStandardAiErrorMessage(makeAiCallError("out-of-ai-credits", ""));
  if (hasCode(error, NO_BACKEND)) return translate("This needs a server, and none is set up.");
  if (error instanceof TypeError && networkFailure.test(error.message)) {
    return translate(
      "Could not reach the Kessaro server ({{message}}). The connection may have dropped or the server may be restarting.",
      { message: error.message },
    );
  }
  if (error instanceof z.ZodError) {
    const own = error.issues.every(({ code, message }) => code === "custom" && message !== "");
    if (own) return [...new Set(error.issues.map(({ message }) => message))].join("\n");
  }
  if (error instanceof Error && error.message) return messageOf(error);
  const { error: text, message } = (error ?? {}) as { error?: unknown; message?: unknown };
  for (const given of [text, message]) if (typeof given === "string" && given !== "") return given;
  return translate("Could not complete this lesson request.");
}

/** `reason` says what needs the credits, such as "Making flashcards needs AI credits.". */
export function showLessonErrorToast(error: unknown, fallbackMessage: string, reason: string): void {
  if (isOutOfCreditsLessonError(error)) {
    toast.error(`${getLessonErrorMessage(error)} ${reason}`, { id: "out-of-ai-credits" });
  } else {
    const isTold = error instanceof PipelineError || error instanceof DomainError || error instanceof Error;
    toast.error(isTold ? getLessonErrorMessage(error) : fallbackMessage);
  }
}

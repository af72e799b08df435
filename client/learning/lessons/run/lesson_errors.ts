import { PipelineError } from "#client/ai_calls/runs/pipeline_requests.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { wordsForFailure } from "../../plan/pipeline/failure_words.ts";

function isOutOfCreditsLessonError(error: unknown): boolean {
  return (error as { type?: unknown } | undefined)?.type === "out-of-ai-credits";
}

/** What to show of a request for a lesson that has failed. */
export const getLessonErrorMessage = (error: unknown): string =>
  wordsForFailure(error, translate("Could not complete this lesson request."));

/** `reason` says what needs the credits, such as "Making flashcards needs AI credits.". */
export function showLessonErrorToast(error: unknown, fallbackMessage: string, reason: string): void {
  if (isOutOfCreditsLessonError(error)) {
    toast.error(`${getLessonErrorMessage(error)} ${reason}`, { id: "out-of-ai-credits" });
  } else {
    const isTold = error instanceof PipelineError || error instanceof DomainError || error instanceof Error;
    toast.error(isTold ? getLessonErrorMessage(error) : fallbackMessage);
  }
}

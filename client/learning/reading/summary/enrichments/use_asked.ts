import { useCallback, useEffect, useState } from "react";
import { type AiCallError, isAiCallErrorType, isReportableAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";

export interface Asked<Answer> {
  answer?: Answer;
  error?: unknown;
  askAgain(): void;
}

/**
 * Asks anew whenever the key is another one; without a key nothing is asked. What comes after that, or after the page has gone, is
 * dropped. These answers only add to a page: a failure is reported under `name`, and the page does without.
 */
export function useAsked<Answer>(
  name: string,
  key: string | undefined,
  ask: (signal: AbortSignal) => Promise<Answer>,
): Asked<Answer> {
  const [asked, setAsked] = useState<{ key?: string; answer?: Answer; error?: unknown }>({});
  const [attempt, setAttempt] = useState(0);
  const latestAsk = useLatestRef(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks the same again
  useEffect(() => {
    if (key === undefined) return;
    const { signal, abort } = abortable();
    setAsked({ key });
    latestAsk.current(signal).then(
      (answer) => {
        if (!signal.aborted) setAsked({ key, answer });
      },
      (error) => {
        if (signal.aborted) return;
        reportSummaryFailure(name, error);
        setAsked({ key, error });
      },
    );
    return abort;
  }, [name, key, attempt, latestAsk]);
  const askAgain = useCallback(() => setAttempt((before) => before + 1), []);
  const { answer, error } = asked.key === key ? asked : {};
  return { answer, error, askAgain };
}

function abortable(): { signal: AbortSignal; abort(): void } {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}

/** Without the texts that were read. That the network is away is no news. */
export function reportSummaryFailure(name: string, error: unknown): void {
  const { type } = (error ?? {}) as AiCallError;
  if (isAiCallErrorType(type) && !isReportableAiCallError(error as AiCallError)) return;
  console.error(name, error);
  reportErrorToSentry(name, { tags: { type: type ?? (error as Error)?.name } });
}

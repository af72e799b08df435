import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { isIgnoredError } from "#client/diagnostics/ignored_errors.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";

/** Where something has failed: on which page, and in what. */
export interface FailureContext {
  step: string;
  source: string;
}

/** A failure whose text is written for the person in front of it. What was behind it goes into the report. */
export class ToldFailure extends Error {
  readonly ignoreSentry: boolean;
  /** For the report. Never the name of a file or a text. */
  readonly facts?: Readonly<Record<string, unknown>>;

  constructor(
    message: string,
    {
      cause,
      facts,
      ignoreSentry = false,
    }: { cause?: unknown; facts?: Record<string, unknown>; ignoreSentry?: boolean } = {},
  ) {
    super(message, { cause });
    this.facts = facts;
    this.ignoreSentry = ignoreSentry;
  }
}

const reported = new WeakSet<object>();
const namedKinds = new Set(["TypeError", "RangeError", "SyntaxError", "AbortError"]);

/** Once for each failure, however often it is shown. `action`: what the person had tried about it, which counts each time. */
export function reportOnboardingFailure(context: FailureContext, failure: unknown, action?: "retry" | "skip"): void {
  const { cause, facts } = Object(failure) as Partial<ToldFailure>;
  const error = cause ?? failure;
  if (isIgnorableOnboardingError(error)) return;
  if (!action && Object(error) === error) {
    if (reported.has(error as object)) return;
    reported.add(error as object);
  }
  const { name } = Object(error) as Partial<Error>;
  const errorKind = name && namedKinds.has(name) ? name : "Error";
  reportErrorToSentry(
    action ? "Interactive onboarding recovery action failed" : "Interactive onboarding step failed",
    {
      tags: { ...context, errorKind, ...(action && { action }) },
      ...(facts && { extra: { ...facts } }),
      fingerprint: ["interactive-onboarding", context.source, context.step, action ?? "step"],
    },
    error,
  );
}

const networkCodes = new Set(["ERR_NETWORK", "ECONNABORTED", "ETIMEDOUT"]);
const networkTexts = new Set([
  "Failed to fetch",
  "Load failed",
  "Network Error",
  "NetworkError when attempting to fetch resource.",
]);

/** Shown like any other, but nothing that could be mended in the program. */
export function isIgnorableOnboardingError(error: unknown): boolean {
  const { code, name, sentryReported } = Object(error) as { code?: unknown; name?: string; sentryReported?: boolean };
  const message = messageOf(error);
  return (
    isIgnoredError(error) ||
    name === "AbortError" ||
    sentryReported === true ||
    networkCodes.has(String(code)) ||
    networkTexts.has(message) ||
    /^timeout of \d+ms exceeded$/.test(message)
  );
}

import { captureException } from "#client/diagnostics/error_reporter.ts";
import { isIgnoredError } from "#client/diagnostics/ignored_errors.ts";
import { debugReport } from "#client/diagnostics/needs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";
import { callServerApi } from "./backend_request.ts";
import { SignInStore } from "./sign_in.ts";

const PAUSE_MS = 30_000;
const KEPT_CHARACTERS = { first: 50_000, last: 240_000 };

let isPausing = false;

/**
 * Sends a failure to the backend, with the state of the program: one in half a minute, and only for somebody who is signed
 * in there. Never fails, so that what has gone wrong is dealt with undisturbed.
 */
export async function reportAppError(error: unknown, deviceId?: string, skipCapture = false): Promise<unknown> {
  try {
    if (isIgnoredError(error)) return undefined;
    if (!skipCapture) captureException(error);
    if (isPausing) return undefined;
    isPausing = true;
    setTimeout(() => {
      isPausing = false;
    }, PAUSE_MS);
    if (!backendBaseUrl || !SignInStore.get()) return undefined;
    return await sendProblem(error, deviceId);
  } catch (failure) {
    console.error("Failed to report problem", failure);
    return undefined;
  }
}

/** Answers what the backend says to it. */
export async function sendProblem(error: unknown, deviceId: string | undefined): Promise<unknown> {
  const { message, stack } = Object(error) as Partial<Error>;
  const jobs = await debugReport()
    .text()
    .catch((failure) => {
      console.warn("Failed to collect problem diagnostics", failure);
      return "";
    });
  const data = {
    error: redactDebugInfo(message ?? String(error)),
    stack: stack && JSON.stringify(redactDebugInfo(stack)),
    jobs: trimProblemDiagnostics(jobs),
    deviceId,
  };
  return callServerApi("/errors/log", { method: "POST", data });
}

/** The beginning says what runs, the end what happened last. */
export function trimProblemDiagnostics(text: string): string {
  const { first, last } = KEPT_CHARACTERS;
  const removed = text.length - first - last;
  if (removed <= 0) return text;
  return `${text.slice(0, first)}\n\n[... ${removed} characters trimmed ...]\n\n${text.slice(-last)}`;
}

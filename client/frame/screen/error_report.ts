/*
 * Reports an error that reached the screen, first to the error reporter and then, for a signed-in
 * user, to the backend together with the debug details.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";
import { debugDetails } from "./debug_details.ts";
import { messageOf } from "./error_kinds.ts";

const KEPT_CHARACTERS = { first: 50_000, last: 240_000 };

/** Answers the id under which the backend has filed it. Nothing is sent to one while nobody is signed in there. */
export async function reportScreenError(error: unknown): Promise<string | undefined> {
  // `Object` turns null and undefined into an empty object, so that taking the fields apart cannot
  // throw.
  const { databaseError, sentryReported } = Object(error);
  // Database errors and those already marked as reported are not captured again, but still go to
  // the backend.
  if (!databaseError && sentryReported !== true) captureException(error, { tags: { where: "screen" } });
  if (!backendBaseUrl || !SignInStore.get()) return undefined;
  const data = {
    error: redactDebugInfo(messageOf(error)),
    jobs: trimDebugInfoText(await debugDetails()),
    deviceId: await getDeviceId(),
  };
  return String(await callServerApi("/errors/log", { method: "POST", data }));
}

function trimDebugInfoText(text: string): string {
  const { first, last } = KEPT_CHARACTERS;
  // A text of 300,000 characters loses 10,000 from its middle; up to 290,000 it stays whole.
  const removed = text.length - first - last;
  if (removed <= 0) return text;
  return `${text.slice(0, first)}\n\n[... ${removed} characters trimmed ...]\n\n${text.slice(-last)}`;
}

import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { sendProblem } from "#client/storage/backend/problem_report.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/** Answers the id under which the backend has filed it. Nothing is sent to one while nobody is signed in there. */
export async function reportScreenError(error: unknown): Promise<string | undefined> {
  const { databaseError, sentryReported } = Object(error);
  if (!databaseError && sentryReported !== true) captureException(error, { tags: { where: "screen" } });
  if (!backendBaseUrl || !SignInStore.get()) return undefined;
  return String(await sendProblem(error, await getDeviceId()));
}

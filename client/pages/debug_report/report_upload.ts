/*
 * Sends a debug text to the backend and turns whatever comes back into one result value, so that
 * callers need no catch of their own. The text passes through redactDebugInfo before it goes out.
 * An answer with a url becomes a viewer address through viewerUrlOf; an error field or a thrown
 * error becomes a failure, the latter sorted by failureOf.
 */
import { callServerApi, NO_BACKEND } from "#client/storage/backend/backend_request.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { backendBaseUrl, webAppBaseUrl } from "#libs/shared/env.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";

const UPLOAD_LIMIT_MS = 10_000;

type UploadFailure = "server" | "network" | "auth" | "rate-limited" | "other";
export type UploadResult = { ok: true; viewerUrl: string } | { ok: false; failure: UploadFailure; reason: string };

export async function uploadDebugInfoAndGetResult(text: string): Promise<UploadResult> {
  const failed = (reason: string, failure: UploadFailure = "server") => ({ ok: false, failure, reason }) as const;
  try {
    const { error, url } = await callServerApi<{ error?: string; url?: string }>("/errors/upload_debug_info", {
      method: "POST",
      data: { info: redactDebugInfo(text) },
      timeout: UPLOAD_LIMIT_MS,
      omitRequestBodyFromDebugLog: true,
    });
    if (error) return failed(`Upload failed: ${error}`);
    return url ? { ok: true, viewerUrl: viewerUrlOf(url) } : failed("Upload response had no viewer URL.");
  } catch (error) {
    const reason = `Upload request failed: ${error instanceof Error ? error.message : error}`;
    return failed(reason, failureOf(error));
  }
}

/** The backend names a report by a path, whose rest is the report's id. Support reads it in the web application. */
export function viewerUrlOf(url: string, { backend = backendBaseUrl, application = webAppBaseUrl } = {}): string {
  // An empty backend becomes undefined, because an empty base would make even an absolute url fail
  // to parse.
  const address = URL.parse(url, backend || undefined);
  // With a backend set, "/abc" has the path "/abc" and so the id "abc"; a bare "/" leaves no id,
  // and the full address is returned instead.
  const logId = address?.pathname.slice(1);
  return logId && application
    ? `${application}/view_debug_log?logId=${encodeURIComponent(logId)}`
    : (address?.href ?? url);
}

export function failureOf(error: unknown): UploadFailure {
  if (!(error instanceof DomainError)) return "other";
  if (["ERR_NETWORK", "ECONNABORTED", "ETIMEDOUT", NO_BACKEND].includes(error.code)) return "network";
  const status = error.transportStatusCode ?? error.statusCode;
  if (status === 401 || status === 403) return "auth";
  if (status === 429) return "rate-limited";
  // 502 gives "server" and 404 "other"; a missing status compares as false, and gives "other" too.
  return status >= 500 ? "server" : "other";
}

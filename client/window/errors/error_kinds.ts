import { isUnauthorizedError } from "#client/storage/backend/failed_response.ts";
import { DomainError } from "#libs/shared/domain_error.ts";

/** The store closes itself with these words when a first download is complete; the page loads again by itself. */
const DOWNLOAD_MARKER = "Reloading after initial kb download";

/** Some failures only mean that the user belongs somewhere else. */
export function kindOfError(error: unknown): "download" | "notFound" | "unauthorized" | "other" {
  if (messageOf(error).includes(DOWNLOAD_MARKER)) return "download";
  if (error instanceof DomainError && error.statusCode === 404) return "notFound";
  return isUnauthorizedError(error) ? "unauthorized" : "other";
}

/** Anything can be thrown. */
export function messageOf(error: unknown): string {
  return String((error as { message?: unknown } | null | undefined)?.message || error);
}

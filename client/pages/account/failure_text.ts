import { translate } from "#client/runtime/translate.ts";
import { responseOf } from "#client/storage/backend/failed_response.ts";
import { DomainError } from "#libs/shared/domain_error.ts";

/** What the backend says about a refusal, in words for the person. */
export function failureText(error: unknown): string {
  if (error instanceof DomainError && error.message) return error.message;
  const { code = "", message } = (responseOf(error)?.data ?? {}) as { code?: string; message?: string };
  return message || translate("Server error - {{errorCode}}", { errorCode: code });
}

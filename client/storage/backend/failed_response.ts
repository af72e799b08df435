import { DomainError } from "#libs/shared/domain_error.ts";

export function isUnauthorizedError(error: unknown): boolean {
  return error instanceof DomainError ? error.statusCode === 401 : responseOf(error)?.status === 401;
}

/** The answer that an HTTP client's own error carries. */
export function responseOf(error: unknown): { status?: number; data?: { code?: string } } | undefined {
  return (error as { response?: object } | undefined | null)?.response;
}

import { DomainError } from "#libs/shared/domain_error.ts";
import { type RequestResponse, sendRequest } from "#libs/shared/http_request.ts";

interface PostOptions {
  headers?: Record<string, string>;
  timeout: number;
}

/** Asks the backend. Its refusals fail as `DomainError`, a lost connection as any other error. */
export async function makeDesktopPostRequest<T>(
  url: string,
  data: unknown,
  options: PostOptions,
): Promise<RequestResponse<T>> {
  const response = await sendRequest(url, { method: "POST", data, ...options });
  if (response.status >= 400) throw DomainError.fromJSON(response.data?.error);
  return response;
}

import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { type RequestOptions, type RequestResponse, sendRequest, TransportError } from "#libs/shared/http_request.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
import { responseOf } from "./failed_response.ts";
import { checkServerIdentifier } from "./server_identifier.ts";
import { SignInStore } from "./sign_in.ts";
import { sendRequestWithProgress, type UploadProgress } from "./upload_request.ts";

export interface BackendRequestOptions extends Partial<RequestOptions> {
  /** For bodies that hold passwords. */
  omitRequestBodyFromDebugLog?: boolean;
  /** For GET: the body stays text, and an answer counts whatever its status. */
  dontParseJSON?: boolean;
  onUploadProgress?(progress: UploadProgress): void;
}

const LOGGED_CHARACTERS = 100;

/** Asks the backend as the signed-in user and answers what it sends. */
export async function callServerApi<T = any>(path: string, options: BackendRequestOptions = {}): Promise<T> {
  const headers = { ...getAuthHeaders().headers, ...options.headers };
  return (await requestFromBackend<T>(joinServerUrl(path), { ...options, headers })).data;
}

/** Refusals of the backend, and requests without an answer, fail as `DomainError`. */
export async function requestFromBackend<T = any>(
  url: string,
  { omitRequestBodyFromDebugLog, dontParseJSON, onUploadProgress, ...given }: BackendRequestOptions = {},
): Promise<RequestResponse<T>> {
  const method = given.method ?? "GET";
  const isPlain = method === "GET" && dontParseJSON;
  const options: RequestOptions = { ...given, method, ...(isPlain && { responseType: "text" }) };
  let response: RequestResponse;
  try {
    response = await (onUploadProgress
      ? sendRequestWithProgress(url, options, onUploadProgress)
      : sendRequest(url, options));
  } catch (error) {
    throw error instanceof TransportError ? new DomainError(500, error.code, error.message) : error;
  }
  logRequest(method, response, omitRequestBodyFromDebugLog ? undefined : options.data);
  if (response.status >= 400 && !isPlain) {
    const error = DomainError.fromJSON(response.data?.error);
    error.transportStatusCode = response.status;
    throw error;
  }
  checkServerIdentifier(url, response, `Request to ${url} failed.`);
  return response;
}

export function getAuthHeaders(): { headers: Record<string, string> } {
  const token = SignInStore.get()?.token;
  return { headers: token ? { "x-auth-token": token } : {} };
}

export function joinServerUrl(path: string, base = backendBaseUrl): string {
  return `${base}${path.startsWith("/") ? "" : "/"}${path}`;
}

export function isHttpOrDomainError(error: unknown): boolean {
  return error instanceof DomainError || error instanceof TransportError || responseOf(error)?.data !== undefined;
}

export function hasDomainErrorCode(error: unknown): boolean {
  return error instanceof DomainError || Boolean(responseOf(error)?.data?.code);
}

function logRequest(method: string, { url, status, data }: RequestResponse, requestData: unknown): void {
  const text = typeof data === "string" ? data : (JSON.stringify(data) ?? "");
  addInMemoryLog("requests", `${method} ${url} ${status}`, {
    url,
    method,
    requestData,
    responseStatus: status,
    responseData: redactDebugText(text, LOGGED_CHARACTERS),
  });
}

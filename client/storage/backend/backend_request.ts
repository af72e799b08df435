import type { ZodType } from "zod";
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { translate } from "#client/runtime/translate.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { type RequestOptions, type RequestResponse, sendRequest, TransportError } from "#libs/shared/http_request.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
import { onlineFlag } from "../sync/online.ts";
import { responseOf } from "./failed_response.ts";
import { checkServerIdentifier } from "./server_identifier.ts";
import { SignInStore } from "./sign_in.ts";
import { sendRequestWithProgress, type UploadProgress } from "./upload_request.ts";

export interface BackendRequestOptions extends Partial<RequestOptions> {
  /** For bodies that hold passwords: not even their fields are named. */
  omitRequestBodyFromDebugLog?: boolean;
  /** For GET: the body stays text, and an answer counts whatever its status. */
  dontParseJSON?: boolean;
  onUploadProgress?(progress: UploadProgress): void;
}

export const NO_BACKEND = "no-backend";
const LOGGED_CHARACTERS = 100;
const MOST_FIELDS = 20;
const TIME_LIMIT_MS = 60_000;

export const noServerText = (): string => translate("This needs a server, and none is set up.");

/** Whether asking it for something makes sense now. Reactive. What needs it is not offered otherwise. */
export function isBackendInReach(): boolean {
  return backendBaseUrl !== "" && onlineFlag.getReactive();
}

/**
 * Asks the backend as the signed-in user and answers what it sends. An answer that does not fit the schema is a failure, like a
 * refusal.
 */
export async function callServerApi<T = any>(
  path: string,
  { schema, ...options }: BackendRequestOptions & { schema?: ZodType<T> } = {},
): Promise<T> {
  const headers = { ...getAuthHeaders().headers, ...options.headers };
  const { data } = await requestFromBackend(joinServerUrl(path), { ...options, headers });
  const checked = schema?.safeParse(data);
  if (checked?.error) throw new DomainError(500, "server-error", `Unexpected answer to ${path}: ${checked.error}`);
  return checked ? checked.data : data;
}

/** Refusals of the backend, and requests without an answer, fail as `DomainError`. Without `timeout` there is a minute for it. */
export async function requestFromBackend<T = any>(
  url: string,
  { omitRequestBodyFromDebugLog, dontParseJSON, onUploadProgress, ...given }: BackendRequestOptions = {},
): Promise<RequestResponse<T>> {
  refuseWithoutBackend();
  const method = given.method ?? "GET";
  const isPlain = method === "GET" && dontParseJSON;
  const timeout = onUploadProgress ? undefined : TIME_LIMIT_MS;
  const options: RequestOptions = { timeout, ...given, method, ...(isPlain && { responseType: "text" }) };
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

/** Whether a file lies where the backend keeps those of its users. Another host may have an address that begins the same. */
export function isUserFileUrl(url: string): boolean {
  if (!backendBaseUrl || !URL.canParse(url)) return false;
  const [given, base] = [new URL(url), new URL(joinServerUrl("/user_files/"))];
  return given.origin === base.origin && given.pathname.startsWith(base.pathname);
}

/** An id as one part of a path. Ids come from links that any web page can open, and must not lead to another call. */
export function idInPath(id: string): string {
  if (["", ".", ".."].includes(id)) throw new DomainError(400, "VALIDATION_ERROR", `"${id}" is no id`);
  return encodeURIComponent(id);
}

/** An empty base address would lead to the page's own server, which answers everything with a page. */
export function refuseWithoutBackend(): void {
  if (backendBaseUrl) return;
  const message = noServerText();
  throw new DomainError({ statusCode: 503, code: NO_BACKEND, message, ignoreSentry: true });
}

export function isHttpOrDomainError(error: unknown): boolean {
  return error instanceof DomainError || error instanceof TransportError || responseOf(error)?.data !== undefined;
}

export function hasDomainErrorCode(error: unknown): boolean {
  return error instanceof DomainError || Boolean(responseOf(error)?.data?.code);
}

/** Debug reports show it to whoever helps. What was sent and what came may be the user's notes: only its fields are named. */
function logRequest(method: string, { url, status, data }: RequestResponse, requestData: unknown): void {
  addInMemoryLog("requests", `${method} ${url} ${status}`, {
    url,
    method,
    requestFields: fieldsOf(requestData),
    responseStatus: status,
    responseFields: fieldsOf(data),
    refusal: status >= 400 ? redactDebugText(JSON.stringify(data) ?? "", LOGGED_CHARACTERS) : undefined,
  });
}

const fieldsOf = (data: unknown): string[] | undefined =>
  data !== null && typeof data === "object" && !Array.isArray(data)
    ? Object.keys(data).slice(0, MOST_FIELDS)
    : undefined;

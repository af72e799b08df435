export type HTTPMethod = "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | "HEAD";

export type HttpResponseType = "arraybuffer" | "blob" | "json" | "text" | "document";

export interface RequestOptions {
  method: HTTPMethod;
  params?: Record<string, string | string[]>;
  /** The body: files and forms as they are, everything else as JSON. */
  data?: unknown;
  headers?: Record<string, string>;
  /** Default: JSON, or text when it is none. */
  responseType?: HttpResponseType;
  /** In milliseconds, for the whole answer. Without one the request may take as long as it likes. */
  timeout?: number;
  signal?: AbortSignal;
  /** Also sends the cookies of another origin. */
  withCredentials?: boolean;
}

export interface RequestResponse<T = any> {
  status: number;
  data: T;
  /** As it was asked for. */
  url: string;
  headers: Record<string, string>;
}

/** No answer came. */
export class TransportError extends Error {
  override readonly name = "TransportError";

  constructor(
    message: string,
    readonly code: "ERR_NETWORK" | "ECONNABORTED" | "ERR_CANCELED",
  ) {
    super(message);
  }
}

/** One request. Every answer counts, whatever its status; without one it fails with a `TransportError`. */
export async function sendRequest<T = any>(url: string, options: RequestOptions): Promise<RequestResponse<T>> {
  const { method, params = {}, data, headers, timeout, signal, withCredentials } = options;
  const timeLimit = timeout === undefined ? undefined : AbortSignal.timeout(timeout);
  const signals = [signal, timeLimit].filter((given) => given !== undefined);
  try {
    const { body, type } = encodeBody(data);
    const response = await fetch(withParams(url, params), {
      method,
      headers: { ...type, ...headers },
      body,
      signal: AbortSignal.any(signals),
      ...(withCredentials && { credentials: "include" }),
    });
    return {
      url,
      status: response.status,
      headers: Object.fromEntries(response.headers),
      data: (await readBody(response, options.responseType)) as T,
    };
  } catch (error) {
    if (signal?.aborted) throw new TransportError("Request aborted", "ERR_CANCELED");
    if (timeLimit?.aborted) throw new TransportError(`timeout of ${timeout}ms exceeded`, "ECONNABORTED");
    throw new TransportError(error instanceof Error ? describe(error) : String(error), "ERR_NETWORK");
  }
}

/** The browser names the type of files and forms itself. */
export function encodeBody(data: unknown): { body?: string | Blob | FormData; type?: Record<string, string> } {
  if (data === undefined) return {};
  if (data instanceof Blob || data instanceof FormData) return { body: data };
  return { body: JSON.stringify(data), type: { "content-type": "application/json" } };
}

export function withParams(url: string, params: Record<string, string | string[]>): string {
  const query = new URLSearchParams(
    Object.entries(params).flatMap(([name, value]) => [value].flat().map((one) => [name, one])),
  ).toString();
  return query ? `${url}${url.includes("?") ? "&" : "?"}${query}` : url;
}

async function readBody(response: Response, type: HttpResponseType | undefined): Promise<unknown> {
  if (type === "arraybuffer") return response.arrayBuffer();
  if (type === "blob") return response.blob();
  const text = await response.text();
  if (type === "document") return new DOMParser().parseFromString(text, "text/html");
  return type === "text" ? text : parseIfJson(text);
}

export function parseIfJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Node hides the reason in the cause. */
function describe(error: Error): string {
  return error.cause instanceof Error && error.cause.message
    ? `${error.message}: ${error.cause.message}`
    : error.message;
}

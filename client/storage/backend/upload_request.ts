/*
 * Sends one HTTP request through `XMLHttpRequest` and passes on how many bytes of the body have
 * left. Shared helpers turn the options into address, headers and body. The end events then settle
 * a single promise: an answer of whatever status resolves it, while a lost connection, a timeout
 * or an abort rejects it with a `TransportError` whose code tells the three apart.
 */
import {
  encodeBody,
  parseIfJson,
  type RequestOptions,
  type RequestResponse,
  TransportError,
  withParams,
} from "#libs/shared/http_request.ts";

export interface UploadProgress {
  /** Bytes that have left. */
  loaded: number;
  /**
   * Zero when the length is unknown, so check before dividing by it.
   */
  total: number;
}

/** Like `sendRequest`, and tells how far a large body has come. Only browsers can, and only in their older way of asking. */
export function sendRequestWithProgress<T = any>(
  url: string,
  options: RequestOptions,
  onUploadProgress: (progress: UploadProgress) => void,
): Promise<RequestResponse<T>> {
  const { method, params = {}, data, headers, timeout, signal, withCredentials = false, responseType } = options;
  const request = new XMLHttpRequest();
  request.open(method, withParams(url, params));
  const { body, type } = encodeBody(data);
  // The caller's headers come last and replace those of the body under the same spelling.
  for (const [name, value] of Object.entries({ ...type, ...headers })) request.setRequestHeader(name, value);
  request.withCredentials = withCredentials;
  request.timeout = timeout ?? 0;
  // As text, JSON that is none can still be read.
  request.responseType = responseType === undefined || responseType === "json" ? "text" : responseType;
  // Set before `send`; a listener here also makes the browser send a preflight to another origin.
  request.upload.onprogress = ({ loaded, total }) => onUploadProgress({ loaded, total });
  return new Promise((resolve, reject) => {
    request.onload = () =>
      resolve({
        url,
        status: request.status,
        headers: parseHeaders(request.getAllResponseHeaders()),
        data:
          request.responseType === "text" && responseType !== "text" ? parseIfJson(request.response) : request.response,
      });
    request.onerror = () => reject(new TransportError("Failed to fetch", "ERR_NETWORK"));
    request.ontimeout = () => reject(new TransportError(`timeout of ${timeout}ms exceeded`, "ECONNABORTED"));
    request.onabort = () => reject(new TransportError("Request aborted", "ERR_CANCELED"));
    const abort = () => request.abort();
    signal?.addEventListener("abort", abort, { once: true });
    request.onloadend = () => signal?.removeEventListener("abort", abort);
    request.send(body);
    // A signal that was already aborted fires no event any more. Aborting before `send` would fire
    // none on the request either, and the promise would stay open.
    if (signal?.aborted) abort();
  });
}

/**
 * Splits at the first colon only: `date: 10:30` gives `10:30` under `date`.
 */
function parseHeaders(text: string): Record<string, string> {
  const lines = text.trim().split("\r\n");
  return Object.fromEntries(lines.map((line) => [line.split(":", 1)[0], line.slice(line.indexOf(":") + 1).trim()]));
}

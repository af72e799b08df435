import { DomainError } from "#libs/shared/domain_error.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { onlineFlag } from "../sync/online.ts";
import { getAuthHeaders, joinServerUrl, refuseWithoutBackend } from "./backend_request.ts";
import { inPlaceForLongRequest } from "./request_places.ts";
import { checkServerIdentifier } from "./server_identifier.ts";

/** `t` names its kind. Of the others, "done" and "failed" end every stream. */
export type StreamEvent = { t: string } & Record<string, any>;

export interface StreamCall {
  data?: unknown;
  headers?: Record<string, string>;
  /** Closes the stream. The call then rejects with the signal's reason, which is no failure to tell of. */
  signal?: AbortSignal;
  /** Gets all events but the one that ends the stream. */
  onEvent(event: StreamEvent): void;
  /** Runs what takes the events that came together, so that they can be one change. */
  batch?(takeEvents: () => void): void;
  /** What a refusal rejects with, in place of a `DomainError`. */
  failureOf?(response: Response): Promise<unknown>;
}

/** The answer came, but not all of it, or something else came in its place. */
export const BROKEN_STREAM = "ERR_STREAM";
/** The backend gives a sign of life every 15 seconds. */
const LONGEST_SILENCE_MS = 60_000;

/**
 * Asks the backend and takes its answer while it grows. Resolves with the event "done": only that makes an answer whole. A stream
 * that ends without it fails as `DomainError` with the code `BROKEN_STREAM`, without network "ERR_NETWORK", and after a minute of
 * silence "ECONNABORTED".
 */
export async function readEventStream(path: string, call: StreamCall): Promise<StreamEvent> {
  refuseWithoutBackend();
  call.signal?.throwIfAborted();
  return inPlaceForLongRequest(() => readAnswer(joinServerUrl(path), call), call.signal);
}

async function readAnswer(url: string, call: StreamCall): Promise<StreamEvent> {
  const { data = {}, signal, onEvent, batch = (takeEvents) => takeEvents() } = call;
  const connection = new AbortController();
  const abort = () => connection.abort(signal!.reason);
  signal?.addEventListener("abort", abort);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const waitForBytes = () => {
    clearTimeout(timer);
    const silence = new DomainError(500, "ECONNABORTED", "The answer stopped coming.");
    timer = setTimeout(() => connection.abort(silence), LONGEST_SILENCE_MS);
  };
  /** The browser's own errors say little, and differ between browsers. */
  const failAs = (code: string) => (error: unknown) => {
    throw connection.signal.aborted ? connection.signal.reason : new DomainError(500, code, String(error));
  };
  try {
    waitForBytes();
    const response = await fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json", ...getAuthHeaders().headers, ...call.headers },
      body: JSON.stringify(data),
      signal: connection.signal,
    }).catch(failAs("ERR_NETWORK"));
    if (!response.ok) throw await (call.failureOf ?? refusalOf)(response);
    const headers = Object.fromEntries(response.headers);
    checkServerIdentifier(url, { status: response.status, headers, data: "" }, `Stream of ${url} failed.`);
    if (!headers["content-type"]?.startsWith("text/event-stream")) throw broken("The answer is no stream.");
    const reader = response.body!.getReader();
    const read = () => {
      waitForBytes();
      return reader.read().catch(failAs(onlineFlag.triggered ? BROKEN_STREAM : "ERR_NETWORK"));
    };
    for await (const events of eventBatches(read)) {
      const end = events.find(({ t }) => t === "done" || t === "failed");
      const before = end ? events.slice(0, events.indexOf(end)) : events;
      if (before.length > 0) batch(() => before.forEach((event) => void onEvent(event)));
      if (end?.t === "failed") throw DomainError.fromJSON(end.error);
      if (end) return end;
    }
    throw broken("The answer ended before it was whole.");
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
    // Also after a failure of the caller, so that the backend stops.
    connection.abort();
  }
}

/**
 * The events of a stream, those together that came together. Events are separated by an empty line, and "data: " stands before
 * the JSON of each. All other lines are signs of life.
 */
export async function* eventBatches(
  read: () => Promise<{ value?: Uint8Array; done: boolean }>,
  texts = { invalid: "The answer holds an event that cannot be read.", cut: "The answer ended within an event." },
): AsyncGenerator<StreamEvent[]> {
  const decoder = new TextDecoder();
  let text = "";
  while (true) {
    const { value, done } = await read();
    const searched = Math.max(text.length - 1, 0);
    text += decoder.decode(value, { stream: !done });
    // A large event comes in many pieces, and is searched once.
    if (text.indexOf("\n\n", searched) >= 0) {
      const end = text.lastIndexOf("\n\n");
      const events: StreamEvent[] = [];
      for (const line of text.slice(0, end).split("\n")) {
        if (!line.startsWith("data: ")) continue;
        const event = parseIfJson(line.slice("data: ".length));
        if (typeof event !== "object" || event === null) {
          if (events.length > 0) yield events;
          throw broken(texts.invalid);
        }
        events.push(event as StreamEvent);
      }
      text = text.slice(end + 2);
      if (events.length > 0) yield events;
    }
    if (!done) continue;
    if (text.trim() !== "") throw broken(texts.cut);
    return;
  }
}

async function refusalOf(response: Response): Promise<DomainError> {
  const body = parseIfJson(await response.text()) as { error?: unknown } | null;
  const error = DomainError.fromJSON(body?.error);
  error.transportStatusCode = response.status;
  return error;
}

const broken = (message: string) => new DomainError(500, BROKEN_STREAM, message);

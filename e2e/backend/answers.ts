import type { IncomingHttpHeaders } from "node:http";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import type { SignedInUser } from "#client/storage/backend/sign_in.ts";

/** What somebody asks of the stand-in. */
export interface Call {
  method: string;
  path: string;
  /** What stands in the path where its entry has ":name". */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  /** Nothing when the call needs no sign-in and had none. */
  userId?: string;
  /** What the account may do is here as the stand-in knows it, whatever the device says. */
  user?: SignedInUser;
  /** The JSON of the body, or nothing. */
  body: any;
  bytes: Buffer;
  cameAt: number;
  /** When the client had its answer, or went away before. */
  endedAt?: number;
  wasLeft?: boolean;
  /** The code of a refusal. */
  refused?: string;
}

export type Answer =
  | { body: unknown; status?: number; headers?: Record<string, string> }
  | { refuse: string; message?: string; extensions?: Record<string, unknown> }
  | { events: Iterable<StreamEvent> | AsyncIterable<StreamEvent> };

/**
 * What the stand-in answers, by path: "/files/:route" for POST, "GET /files/:route" for others. A path that ends with "*" has all
 * below it.
 */
export interface Answers {
  [path: string]: (call: Call) => Answer | Promise<Answer>;
}

/** How an answer goes wrong. `after`: so many pieces of a stream come before. */
export type Disturbance = { times?: number } & (
  | { kind: "slow"; ms: number }
  | { kind: "silent"; after?: number }
  | { kind: "refuse"; code: string; after?: number; extensions?: Record<string, unknown> }
  | { kind: "nonsense"; what: "html" | "text" | "empty" | "cut" }
  | { kind: "end"; how: "clean" | "inside" | "broken"; after?: number }
  /** The work is done, and nobody hears of it. */
  | { kind: "loseAnswer" }
  /** A proxy answers. */
  | { kind: "stranger" }
  /** The text ends at the model's limit. */
  | { kind: "capped" }
);

const statusByCode: Record<string, number> = {
  "invalid-params": 400,
  VALIDATION_ERROR: 400,
  "needs-login": 401,
  UNAUTHORIZED: 401,
  "out-of-ai-credits": 402,
  OUT_OF_AI_CREDITS: 402,
  "ai-disabled": 403,
  "feature-disabled": 403,
  FORBIDDEN: 403,
  NOT_FOUND: 404,
  LONG_POLLING_JOB_NOT_FOUND: 404,
  LONG_POLLING_JOB_BUSY: 409,
  deprecated: 410,
  "input-length": 413,
  "content-blocked": 422,
  "outdated-client": 426,
  "rate-limited": 429,
  AI_CREDITS_BUSY: 429,
  "provider-unavailable": 503,
  PROMPT_PIPELINE_RUN_INTERRUPTED: 503,
  PROMPT_PIPELINE_RUN_RESTARTED: 503,
  "timed-out": 504,
  LONG_POLLING_JOB_TIMED_OUT: 504,
};

export function refusal(code: string, message = code, extensions: Record<string, unknown> = {}) {
  const statusCode = statusByCode[code] ?? 500;
  return { statusCode, body: { error: { statusCode, code, message, extensions }, code, message } };
}

/** A text as a model writes it, word by word. */
export function* textEvents(text: string, done: Record<string, unknown> = {}): Generator<StreamEvent> {
  for (const [piece] of text.matchAll(/\s*\S+\s*$|\s*\S+/g)) yield { t: "text", text: piece };
  yield { t: "done", usage: { model: "stand-in", finishReason: "stop" }, fromCache: false, ...done };
}

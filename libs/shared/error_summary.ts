/*
 * Makes two reduced forms of an error. The summary drops the message and keeps a listed name and
 * the places read from the stack. The copy is a new error whose texts have passed through
 * redaction, with its causes treated the same way. Neither changes the error it was given.
 */
import { redactDebugText } from "./redaction.ts";
import { parseStackFrame } from "./stack_frames.ts";

/** Where an error came from, in words that cannot hold anything private. */
export interface ErrorOrigin {
  kind: "error" | "other" | "unreadable";
  name: string;
  /** Up to eight lines of file:line:column. */
  locations: string;
}

const KNOWN_ERROR_NAMES = new Set([
  "Error",
  "TypeError",
  "RangeError",
  "ReferenceError",
  "SyntaxError",
  "URIError",
  "EvalError",
  "DOMException",
  "AbortError",
  "QuotaExceededError",
  "UnknownError",
  "InvalidStateError",
  "NotFoundError",
  "DataError",
  "ConstraintError",
  "NotReadableError",
  "TransactionInactiveError",
  "ReadOnlyError",
  "TimeoutError",
  "VersionError",
  "NetworkError",
  "DataCloneError",
  "QueryRunError",
  "SQLiteError",
]);

const MAX_STACK_LENGTH = 16_384;
const FRAME_START = /^\s*(?:at\s|global code@|[^\s@]*@)/;

/** Never throws, whatever it is given. */
export function summarizeErrorOrigin(value?: unknown): ErrorOrigin {
  const origin: ErrorOrigin = { kind: "other", name: value === undefined ? "not-supplied" : "unknown", locations: "" };
  try {
    if (!(value instanceof Error)) return origin;
    origin.kind = "error";
    // An error's name can be any text, so one outside the list stays "unknown" while the kind
    // still says "error".
    if (KNOWN_ERROR_NAMES.has(value.name)) origin.name = value.name;
    if (typeof value.stack === "string") origin.locations = readLocations(value.stack).join("\n");
  } catch {
    // A getter or proxy can throw on being read. A name found before that is kept.
    origin.kind = "unreadable";
  }
  return origin;
}

function readLocations(stack: string): string[] {
  return stack
    .slice(0, MAX_STACK_LENGTH)
    .split("\n")
    .flatMap((line) => {
      // A line without such a start, like "TypeError: x", gives nothing and does not count towards
      // the eight.
      const start = FRAME_START.exec(line)?.[0];
      // An address with a query or a fragment may say more than where the code stands.
      if (start === undefined || /[?#]/.test(line.slice(start.length))) return [];
      const frame = parseStackFrame(line);
      return frame ? [`${frame.fileName}:${frame.line}:${frame.column}`] : [];
    })
    .slice(0, 8);
}

const MAX_CAUSES = 4;

/** A copy without secrets, causes included. */
export function sanitizeErrorForReport(value: unknown, seen = new Set<unknown>()): Error {
  if (!(value instanceof Error)) {
    return new Error(typeof value === "string" ? redactDebugText(value) : "Non-Error recording failure");
  }
  seen.add(value);
  const copy = new Error(redactDebugText(value.message));
  copy.name = redactDebugText(value.name);
  if (typeof value.stack === "string") copy.stack = redactDebugText(value.stack, 10_000);
  // `seen` already holds this error, so the outermost tests 1 <= 4 and the fifth 5 <= 4: at most
  // four causes are copied. A cause seen before is left out, which ends a loop.
  if (value.cause !== undefined && value.cause !== null && seen.size <= MAX_CAUSES && !seen.has(value.cause)) {
    copy.cause = sanitizeErrorForReport(value.cause, seen);
  }
  return copy;
}

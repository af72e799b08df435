export const HEAVY_WORKER_NAME = "heavy-worker";
/** The worker with the databases, where no SQLite server runs. */
export const DATABASE_WORKER_NAME = "crazy-sql";

/** What windows and shared workers say to each other: the names are part of the protocol. */
export type LinkMessage =
  | { type: "init" }
  | { type: "initialized" }
  | { type: "handleCommand"; data: CommandCall }
  | CommandReply
  | { type: "heartbeat" }
  | { type: "tabClosed" }
  | { type: "workerLog"; data: WorkerLogEntry }
  | { type: "errorHappened" | "unhandledPromise"; data: SentError }
  | { type: "gotUnknownMessage"; data: unknown };

export interface CommandCall {
  id: string;
  command: string;
  args: unknown[];
}

export type CommandReply =
  | { type: "commandHandled"; data: { id: string; command: string; res: unknown } }
  | { type: "commandRaisedException"; data: { id: string; command?: string } & SentError };

export type SentError =
  { type: "error"; error: { message: string; name: string; stack?: string } } | { type: "unknown"; error: string };

/** An error that the worker has written to its console. */
export interface WorkerLogEntry {
  message: string;
  error?: SentError;
  optionalParams: string[];
  reporterFrames?: { fileName: string; line: number; column: number }[];
}

export function toSentError(error: unknown): SentError {
  if (!(error instanceof Error)) return { type: "unknown", error: toText(error) };
  const { message, name, stack } = error;
  return { type: "error", error: { message, name, stack } };
}

export function fromSentError(sent: SentError): Error {
  if (sent.type !== "error") return new Error(String(sent.error));
  // Some errors have a name or a stack that cannot be assigned to.
  const fields = Object.entries(sent.error).map(([field, value]) => [
    field,
    { value, writable: true, configurable: true },
  ]);
  return Object.defineProperties(new Error(sent.error.message), Object.fromEntries(fields));
}

/** Never throws. */
export function toText(value: unknown): string {
  if (typeof value === "string") return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

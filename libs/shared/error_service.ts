import { redactDebugText, safeStringifyForLog } from "./redaction.ts";
import { parseStackFrames } from "./stack_frames.ts";

/** What a caller may say about a failure. Reports with the same fingerprint are grouped together. */
export interface CaptureContext {
  extra?: Record<string, unknown>;
  tags?: Record<string, string | boolean>;
  level?: "fatal" | "error" | "warning" | "info";
  fingerprint?: string[];
}

export interface ErrorEvent extends CaptureContext {
  event_id: string;
  /** In seconds. */
  timestamp: number;
  environment: string;
  release: string;
  user: { id?: string };
  tags: Record<string, string | boolean>;
  extra: Record<string, unknown>;
  /** The failure, then what has caused it. */
  exception: { values: ExceptionValue[] };
}

export interface ExceptionValue {
  type: string;
  value: string;
  ignoreSentry?: boolean;
  mechanism?: { type: string; handled?: boolean; synthetic?: boolean };
  stacktrace?: { frames: { filename: string; lineno: number; colno: number }[] };
}

export interface ErrorServiceOptions {
  /** `https://KEY@HOST/PROJECT`. Without one nothing leaves the computer. */
  dsn: string;
  release: string;
  /** Read anew for each report. `userId` names the reported user too. */
  tags?: Record<string, string>;
  /** Sees every event before it is sent; answers false to drop it, and may add to it. */
  beforeSend?(event: ErrorEvent, error: unknown): Promise<boolean>;
}

const MAX_TEXT_LENGTH = 8192;

/** Sends failures to an error-reporting service: no requests, no headers, no variables, only cleaned texts. */
export class ErrorService {
  private readonly endpoint?: string;

  constructor(private readonly options: ErrorServiceOptions) {
    const [, key, host, project] = /^https:\/\/([0-9a-f]{32})@([^/]+)\/(\d+)$/.exec(options.dsn) ?? [];
    if (key) this.endpoint = `https://${host}/api/${project}/envelope/?sentry_version=7&sentry_key=${key}`;
  }

  /** Answers the event's id at once; sending goes on behind. */
  captureException(error: unknown, context: CaptureContext = {}, mechanism?: ExceptionValue["mechanism"]): string {
    const event: ErrorEvent = {
      level: "error",
      ...context,
      event_id: crypto.randomUUID().replaceAll("-", ""),
      timestamp: Date.now() / 1000,
      environment: "production",
      release: this.options.release,
      user: { id: this.options.tags?.userId },
      tags: { ...this.options.tags, ...context.tags },
      extra: { ...context.extra },
      exception: {
        values: [toExceptionValue(error, mechanism), ...causesOf(error).map((cause) => toExceptionValue(cause))],
      },
    };
    // There is nobody left to report that to.
    if (this.endpoint) void this.send(event, error).catch(() => {});
    return event.event_id;
  }

  private async send(event: ErrorEvent, error: unknown): Promise<void> {
    if ((await this.options.beforeSend?.(event, error)) === false) return;
    for (const exception of event.exception.values) exception.value = redactDebugText(exception.value, MAX_TEXT_LENGTH);
    event.extra = JSON.parse(safeStringifyForLog(event.extra) ?? "{}");
    // The service wants the failure itself last.
    event.exception.values.reverse();
    const lines = [{ event_id: event.event_id }, { type: "event" }, event].map((part) => JSON.stringify(part));
    await fetch(this.endpoint!, { method: "POST", body: lines.join("\n"), credentials: "omit" });
  }
}

const MAX_CAUSES = 5;

function causesOf(error: unknown): Error[] {
  const causes: Error[] = [];
  for (let last = error; last instanceof Error && last.cause instanceof Error; last = last.cause) {
    if (causes.push(last.cause) === MAX_CAUSES) break;
  }
  return causes;
}

function toExceptionValue(error: unknown, mechanism?: ExceptionValue["mechanism"]): ExceptionValue {
  if (!(error instanceof Error)) return { type: "Error", value: String(error), mechanism };
  // The service wants the innermost frame last.
  const frames = parseStackFrames(error.stack)?.reverse();
  return {
    type: error.name,
    value: error.message,
    ignoreSentry: (error as { ignoreSentry?: boolean }).ignoreSentry,
    mechanism,
    stacktrace: frames && {
      frames: frames.map(({ fileName, line, column }) => ({ filename: fileName, lineno: line, colno: column })),
    },
  };
}

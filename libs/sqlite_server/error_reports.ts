import { redactDebugText } from "#libs/shared/redaction.ts";

const MAX_VALUE_LENGTH = 8192;

interface ReportDetails {
  tags?: Record<string, string | undefined>;
  extra?: Record<string, unknown>;
}

/**
 * Reports of failures, for whoever looks into them. They go to the log; there is no service that collects them. They never hold the values of a
 * query: those are the user's notes.
 */
export class ErrorReports {
  private readonly tags: Record<string, string | undefined> = {};

  /** Every later report carries the tag. */
  setTag(name: string, value: string | undefined): void {
    this.tags[name] = value;
  }

  capture(error: unknown, { tags, extra }: ReportDetails = {}): void {
    const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
    const details = JSON.stringify({ tags: { ...this.tags, ...tags }, extra });
    console.error("Error report:", redactDebugText(text, MAX_VALUE_LENGTH), redactDebugText(details, MAX_VALUE_LENGTH));
  }
}

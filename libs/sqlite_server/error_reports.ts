import { type CaptureContext, ErrorService } from "#libs/shared/error_service.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
import { NOTES_IN_USE } from "#libs/shared/sqlite_wire.ts";

const MAX_VALUE_LENGTH = 8192;

/** Failures that say something of the computer and nothing of the server. */
const ignoredMessages = ["database or disk is full", "write EPIPE", NOTES_IN_USE];

interface ReportDetails {
  tags?: Record<string, string | undefined>;
  extra?: Record<string, unknown>;
}

/**
 * Reports of failures, for whoever looks into them: in the log, and where an error-report service is configured, there too.
 * They never hold the values of a query: those are the user's notes.
 */
export class ErrorReports {
  private readonly tags: Record<string, string> = {};
  private readonly service: ErrorService;

  constructor(appVersion: string) {
    this.service = new ErrorService({
      dsn: launchFacts.errorReportDsn,
      release: appVersion,
      tags: this.tags,
      beforeSend: async ({ exception }) =>
        !exception.values.some(({ value }) => ignoredMessages.some((message) => value.includes(message))),
    });
    this.setTag("version", appVersion);
  }

  /** Every later report carries the tag. */
  setTag(name: string, value: string | undefined): void {
    if (value === undefined) delete this.tags[name];
    else this.tags[name] = value;
  }

  capture(error: unknown, { tags = {}, extra }: ReportDetails = {}): void {
    const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
    const details = JSON.stringify({ tags: { ...this.tags, ...tags }, extra });
    console.error("Error report:", redactDebugText(text, MAX_VALUE_LENGTH), redactDebugText(details, MAX_VALUE_LENGTH));
    const given = Object.entries(tags).filter(([, value]) => value !== undefined);
    this.service.captureException(error, { extra, tags: Object.fromEntries(given) as CaptureContext["tags"] });
  }
}

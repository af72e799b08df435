import { AppVersion } from "#libs/shared/app_version.ts";
import { type CaptureContext, ErrorService } from "#libs/shared/error_service.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";

/** Messages of failures that come from the computer or its network and tell nothing about the application. */
const ignoredMessages = [
  "ERR_INTERNET_DISCONNECTED",
  "ERR_NETWORK_CHANGED",
  "ERR_NETWORK_IO_SUSPENDED",
  "Script failed to execute",
  "powershell.exe",
  "Simulated Exception",
  "EXCEPTION_ACCESS_VIOLATION_READ",
  "Failed to open: The system",
  "write EPIPE",
  "Cannot update while running on a read-only volume",
  "'GPU' process exited",
  "Invalid URL",
  "URI malformed",
  "null byte is not allowed in input",
];

const tags: Record<string, string> = {};

const service = new ErrorService({
  dsn: launchFacts.errorReportDsn,
  release: AppVersion,
  tags,
  beforeSend: async ({ exception }) =>
    !exception.values.some(({ value }) => ignoredMessages.some((message) => value.includes(message))),
});

const serviceWithoutScope = new ErrorService({ dsn: launchFacts.errorReportDsn, release: AppVersion });

/** Every later report carries the tag. */
export function setErrorReportTag(name: string, value: string | undefined): void {
  if (value === undefined) delete tags[name];
  else tags[name] = value;
}

export interface ReportContext extends CaptureContext {
  /** It names neither the user nor this run. */
  withoutScope?: boolean;
}

/** Sent nowhere unless an error-report service is configured. Answers the report's id. */
export function reportError(error: unknown, { withoutScope, ...context }: ReportContext = {}): string {
  return (withoutScope ? serviceWithoutScope : service).captureException(error, context);
}

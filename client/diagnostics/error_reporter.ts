import { failures } from "#client/runtime/needs.ts";
import { SourceRevision } from "#libs/shared/app_version.ts";
import { Env } from "#libs/shared/env.ts";
import { type CaptureContext, type ErrorEvent, ErrorService } from "#libs/shared/error_service.ts";
import { sanitizeErrorForReport } from "#libs/shared/error_summary.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";
import { provide } from "#libs/shared/service.ts";
import { addInMemoryLog } from "./in_memory_log.ts";
import { reportedAccount, reportedState } from "./needs.ts";
import { getReleaseName } from "./release_name.ts";

type Reporter = (message: string, context?: CaptureContext, cause?: unknown) => unknown;

let reporter: Reporter | undefined;
const pendingReports: Parameters<Reporter>[] = [];
let errorService: ErrorService | undefined;

/**
 * Reports in words of our own what should not have happened, and what has caused it. A failure that speaks for itself goes to
 * `failures().report`, which leaves out the known and harmless ones. Never throws; what is reported before the set-up is sent after it.
 */
export function reportErrorToSentry(message: string, context?: CaptureContext, cause?: unknown): unknown {
  if (reporter) return reporter(message, context, cause);
  pendingReports.push([message, context, cause]);
}

export function setErrorReporter(installed: Reporter): void {
  reporter = installed;
  for (const report of pendingReports.splice(0)) installed(...report);
}

/** Reports what must be heard of even when its message is on the list of ignored ones. Answers the report's id. */
export function reportCriticalError(message: string, cause: unknown, context: CaptureContext = {}): string | undefined {
  const error = new Error(`[Critical] ${redactDebugText(message)}`, { cause: sanitizeErrorForReport(cause) });
  return captureException(error, { ...context, level: "error", tags: { ...context.tags, critical: "true" } });
}

function isCriticalReport(event: Pick<ErrorEvent, "tags">): boolean {
  return event.tags.critical === "true" || event.tags.critical === true;
}

/** Every captured failure is also kept in the in-memory log "errors", for debug reports. */
export function captureException(
  error: unknown,
  context?: CaptureContext,
  mechanism?: { type: string; handled: boolean },
): string | undefined {
  addInMemoryLog("errors", String(error), { error, ...context });
  return errorService?.captureException(error, context, mechanism);
}

/** Called once by each page and worker when it starts, as soon as the account is known. */
export function setUpErrorReports(): void {
  const { userId } = reportedAccount();
  if (!Env.app.isAutomatedRun) {
    errorService = new ErrorService({
      dsn: launchFacts.errorReportDsn,
      release: SourceRevision,
      tags: {
        userId: userId() ?? "guest",
        version: getReleaseName(),
        electronSessionId: launchFacts.desktopSessionId,
      },
      beforeSend: prepareEvent,
    });
  }
  Object.assign(globalThis, { sentryRelease: SourceRevision });
  setErrorReporter((message, context, cause) => captureException(new Error(message, { cause }), context));
  provide(failures, {
    report(error, where) {
      console.error(`[${where}]`, error);
      captureException(error, { tags: { where } });
    },
  });
  globalThis.addEventListener("error", (event) => {
    captureException(event.error ?? event.message, undefined, { type: "onerror", handled: false });
  });
  globalThis.addEventListener("unhandledrejection", (event) => {
    captureException(event.reason, undefined, { type: "onunhandledrejection", handled: false });
  });
}

/** Drops what nobody wants to hear of, and adds what runs at this moment. */
async function prepareEvent(event: ErrorEvent, error: unknown): Promise<boolean> {
  const [exception] = event.exception.values;
  const { isIgnoredError } = await import("./ignored_errors.ts");
  if (!isCriticalReport(event) && isIgnoredError(error, exception)) return false;
  // A promise that was rejected without a reason tells nothing.
  if (exception?.mechanism?.type === "onunhandledrejection" && error === undefined) return false;
  if (!(await reportedState().canSendErrorReport())) return false;
  event.extra.activeJobs = reportedState().activeJobs();
  return true;
}

import { getErrorMetadata } from "#client/diagnostics/error_metadata.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { setDatabaseError } from "./database_error.ts";
import { JobTracker } from "./job_tracker.ts";
import { MessageError } from "./message_error.ts";
import { QueryRunError } from "./query_run_error.ts";

export interface JobOptions {
  /** Pass a failure on untouched: no log, no report, no database error. */
  errorHandling?: "propagate";
  /** For work whose failure must not stop the store. */
  dontSetDatabaseErrors?: boolean;
  /** Also keep the job's start, steps and end in the persisted log "jobs". */
  persistDebugInfo?: boolean;
}

export type SetDebugState = (state: unknown) => void;
export type Job<T> = (setDebugState: SetDebugState) => T | Promise<T>;

/**
 * Runs a named job. Unless the options say otherwise, a failure puts this window or worker into the database-error state,
 * which ends all writing until a reload: give `dontSetDatabaseErrors` to work that may fail harmlessly.
 */
export function runJob<T>(category: string, name: string, job: Job<T>): Promise<T>;
export function runJob<T>(category: string, name: string, options: JobOptions, job: Job<T>): Promise<T>;
export async function runJob<T>(
  category: string,
  name: string,
  optionsOrJob: JobOptions | Job<T>,
  jobAfterOptions?: Job<T>,
): Promise<T> {
  const [options, job] =
    typeof optionsOrJob === "function" ? [{} as JobOptions, optionsOrJob] : [optionsOrJob, jobAfterOptions!];
  const tracker = new JobTracker(category, name);
  const log = (message: string) => {
    if (options.persistDebugInfo) addPersistedLog("jobs", message, { category, job: tracker.nameAndState() });
  };
  tracker.start();
  log("started");
  try {
    const result = await job((state) => {
      tracker.setDebugState(state);
      log("step");
    });
    log("finished");
    return result;
  } catch (failure) {
    log("failed");
    if (options.errorHandling === "propagate") throw failure;
    report(failure);
    throw options.dontSetDatabaseErrors || failure instanceof MessageError ? failure : stopWriting(name, failure);
  } finally {
    tracker.stop();
  }
}

function report(failure: unknown): void {
  const preparedDatabaseBatch = getErrorMetadata(failure);
  console.error(failure, ...(preparedDatabaseBatch ? [{ preparedDatabaseBatch }] : []));
  captureException(failure);
  // Loaded then, since the connection to a backend runs jobs itself.
  if (backendBaseUrl)
    void import("../backend/problem_report.ts").then(({ reportAppError }) => reportAppError(failure, undefined, true));
}

/** Sets the database error and answers what the job's caller gets. */
function stopWriting(jobName: string, failure: unknown): unknown {
  const prefix = `Transaction failed: ${jobName}. `;
  if (typeof failure === "string") {
    setDatabaseError(failure);
    return new Error(prefix + failure);
  }
  if (failure instanceof Error) {
    try {
      failure.message = prefix + failure.message;
    } catch {
      // Some errors of the platform refuse a new message.
    }
    setDatabaseError(failure.message, failure instanceof QueryRunError ? failure.dbName : undefined, failure);
  }
  return failure;
}

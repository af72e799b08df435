/*
 * An entry from a worker goes to the console and the in-memory log first and then, unless it is
 * ignorable, to the error reporter as a new error.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { fromSentError, type WorkerLogEntry } from "./linker_messages.ts";

const MAX_FRAMES = 8;

/** Reports an error that a worker has written to its console, which nobody sees. */
export async function reportWorkerError(
  workerName: string,
  { message, error, optionalParams, reporterFrames }: WorkerLogEntry,
): Promise<void> {
  console.error(`[${workerName}]`, message, ...optionalParams);
  addInMemoryLog("recent_worker_errors", message, { source: "worker_log", workerName, optionalParams });
  const original = error && fromSentError(error);
  const { isIgnorableWorkerError } = await import("./ignorable_worker_error.ts");
  // Message, rebuilt error and parameters are judged together; what is ignored here has already
  // been logged above.
  if (isIgnorableWorkerError([message, original, ...optionalParams])) return;
  const reported = new Error(`[Heavy Worker Error] ${message}`);
  // Without this the stack would lead to this function instead of the place in the worker.
  if (original?.stack) reported.stack = original.stack;
  captureException(reported, {
    extra: {
      source: "worker_log",
      workerName,
      optionalParams,
      workerErrorName: original?.name,
      workerConsoleReporterFrames: reporterFrames?.slice(0, MAX_FRAMES),
    },
  });
}

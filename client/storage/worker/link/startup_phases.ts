/*
 * Each phase of the start is kept as a performance mark and also written to the in-memory and the
 * persisted log. When a start fails, the marks are read back from the page's performance timeline
 * and sent along with the error, so no list of phases is held here. The only state is a flag that
 * lets one report through for each load of the page.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";

const PREFIX = "heavy-worker:";
const MAX_PHASES = 20;
const MAX_PHASE_LENGTH = 83;

let hasReportedFailure = false;

/** Notes how far the start of the heavy worker has come, for reports of starts that fail. */
export function markStartupPhase(phase: string): void {
  performance.mark(PREFIX + phase);
  const data = { pageElapsedMs: Math.round(performance.now()), isSharedWorker: true, isWeb: false };
  addInMemoryLog("heavy_worker_startup", phase, data);
  addPersistedLog("heavy_worker_startup", phase, data);
}

/** Only the first failure of a page is reported. */
export function reportStartupFailure(error: Error, missedHeartbeats: number): void {
  console.error("Failed to start heavy worker!", error);
  // Later failures still reach the console, but neither the log nor the reporter.
  if (hasReportedFailure) return;
  hasReportedFailure = true;
  const message = `[Heavy Worker Startup Failure] ${error.message}`;
  addInMemoryLog("recent_worker_errors", `🚨 ${message}`);
  captureException(new Error(message, { cause: error }), {
    extra: {
      startupTimeline: getStartupTimeline(),
      isSharedWorker: true,
      startupOnline: navigator.onLine,
      startupVisibility: document.visibilityState,
      startupMissedHeartbeats: missedHeartbeats,
    },
  });
}

function getStartupTimeline() {
  const marks = performance.getEntriesByType("mark").filter(({ name }) => name.startsWith(PREFIX));
  // The newest marks are kept: of 25, the first 5 are dropped.
  return marks.slice(-MAX_PHASES).map((mark) => {
    // Marks made by markStartupPhase have no detail, so workerElapsedMs is undefined and the field
    // is left out: spreading false adds nothing.
    const { workerElapsedMs } = (mark as PerformanceMark).detail ?? {};
    return {
      phase: mark.name.slice(PREFIX.length, PREFIX.length + MAX_PHASE_LENGTH),
      pageElapsedMs: Math.round(mark.startTime),
      ...(Number.isFinite(workerElapsedMs) && { workerElapsedMs: Math.round(workerElapsedMs) }),
    };
  });
}

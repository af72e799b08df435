/*
 * Builds the heavy worker's part of a debug report, and apart from that the figures on how long
 * its work took. The sections are gathered side by side, then joined and redacted as one text. The
 * consumer section walks through every graph that has started loading and every topic, and reads
 * the start point of each pair.
 */
import { inMemoryLogsSection } from "#client/diagnostics/debug_report/log_sections.ts";
import { joinDebugSections, makeSlowSection } from "#client/diagnostics/debug_report/report_format.ts";
import { getRunningTimersDebugList } from "#client/runtime/waiting/named_timer.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";
import { getTimeSavingToDatabaseStore } from "../documents/saves_counter.ts";
import { getDatabaseErrorText } from "../jobs/database_error.ts";
import { debugJobsAsString, getActiveJobs__SLOW__ } from "../jobs/job_tracker.ts";
import { getConsumerStartPoint, getConsumerTopics, sortedTimePerConsumer } from "../locks/consumer_runner.ts";
import { lockDebugInfo } from "../locks/lock_report.ts";
import { getNumOngoingWriteGuarantees } from "../locks/write_guarantee.ts";
import { getTimePerSyncPhase } from "../sync/collection_sync.ts";
import { getTinyGraphCacheDebugState } from "../tinygraph/tiny_graph_cache.ts";
import { TabSyncedSession } from "./tab_synced_session.ts";

/** In the heavy worker: what it does at this moment, as a part of a window's debug report. */
export async function heavyWorkerReport(): Promise<string> {
  // Promise.all keeps the order of this list whichever section is ready first. A section that
  // rejects would take the whole report with it.
  const sections = await Promise.all([
    makeSlowSection("WORKER_JOBS", () => debugJobsAsString(getActiveJobs__SLOW__(Date.now())) || "None"),
    makeSlowSection("WORKER_STATE", () => [
      `Active Writes: ${getNumOngoingWriteGuarantees()}`,
      `DB Error: ${getDatabaseErrorText() || "none"}`,
      `Running timers: ${getRunningTimersDebugList().join(", ") || "none"}`,
      `Graphs: ${getTinyGraphCacheDebugState().startedLoading.join(", ")}`,
    ]),
    makeSlowSection("CONSUMERS", consumers),
    makeSlowSection("WORKER_LOCKS", lockDebugInfo),
    inMemoryLogsSection(),
  ]);
  // Redacted after joining, so that the logs and start points are covered too.
  return redactDebugInfo(joinDebugSections(sections));
}

/** In the heavy worker, where changes are stored, exchanged and worked on: how long that took since it started. */
export const readWorkTimes = () => ({
  saving: getTimeSavingToDatabaseStore(),
  syncPhases: getTimePerSyncPhase(),
  consumers: sortedTimePerConsumer(),
});

/** How far each has come in what is written. */
async function consumers(): Promise<string[]> {
  const { progress, numZibToConsume } = TabSyncedSession.runningConsumers;
  // Either value may be unset, and then counts as 0.
  const lines = [`Consumers: ${progress.get() ?? 0} / ${numZibToConsume.get() ?? 0}`];
  for (const owner of getTinyGraphCacheDebugState().startedLoading) {
    for (const topic of getConsumerTopics()) {
      // Awaited one by one, so the lines stay in order: two graphs and three topics give six lines
      // below the first.
      lines.push(`${topic} - ${JSON.stringify(await getConsumerStartPoint(owner, topic))}`);
    }
  }
  return lines;
}

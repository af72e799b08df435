/*
 * Builds the whole debug report as one string. The list of sections fixes their order, and
 * debugInfo waits for all of them, joins them, redacts the result and sets the warnings and the
 * contents on top. Sections about one knowledge base get its owner through a closure, while the
 * others are passed as plain functions that read the state of the window or its workers.
 * debugInfoAfter puts a failure above the same report, and jobsDebugInfo serves both the section
 * on jobs and the copying of jobs alone.
 */
import { readEditorDebugSnapshots } from "#client/diagnostics/debug_report/editor_snapshots.ts";
import {
  desktopDebugLogSection,
  inMemoryLogsSection,
  persistedLogsSection,
} from "#client/diagnostics/debug_report/log_sections.ts";
import {
  getContents,
  getWarnings,
  joinDebugSections,
  makeDebugSection,
  makeSlowSection,
} from "#client/diagnostics/debug_report/report_format.ts";
import { getQueueDebugInfo } from "#client/queue/practice/open_practices.ts";
import { getRunningTimersDebugList } from "#client/runtime/waiting/named_timer.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { debugJobsAsString, getActiveJobs__SLOW__ } from "#client/storage/jobs/job_tracker.ts";
import { lockDebugInfo } from "#client/storage/locks/lock_report.ts";
import { getRecentWrites } from "#client/storage/locks/write_guarantee.ts";
import { redactDebugInfo, redactDebugText } from "#libs/shared/redaction.ts";
import { aiCommands, gamepads, lessons, upgrading, uploads } from "./activity_sections.ts";
import { collectionsState, graphCacheState, graphState } from "./data_sections.ts";
import { environment, overview, routing } from "./environment_sections.ts";
import { browserLocks, databases, heavyWorkerReport, heavyWorkerState, writes } from "./worker_sections.ts";

/** In the order of the report. They are read side by side, so that one that hangs costs no more than its own answer. */
const sections = (owner: string) => [
  makeSlowSection("ENVIRONMENT", () => environment(owner)),
  makeSlowSection("STATUS_OVERVIEW", overview),
  makeSlowSection("ACTIVE_JOBS", () => ["Active jobs:", jobsDebugInfo()]),
  makeSlowSection("GAMEPAD", gamepads),
  makeSlowSection("IN_PROGRESS_AI_COMMANDS", aiCommands),
  makeSlowSection("INTERACTIVE_LEARN_RUNTIME", lessons),
  makeSlowSection("UPLOADS", uploads),
  makeSlowSection("RECENT_WRITES", () => ["Recent writes:", [...getRecentWrites()]]),
  makeSlowSection("SQLITE_WORKER_STATE", databases),
  makeSlowSection("UPGRADING", () => upgrading(owner)),
  makeSlowSection("LOCK_DEBUG", lockDebugInfo),
  makeSlowSection("RUNNING_TIMERS", () => getRunningTimersDebugList().join("\n") || "None"),
  makeSlowSection("WEB_LOCKS", browserLocks),
  makeSlowSection("CLIENT_STATE", writes),
  makeSlowSection("EDITOR_GEOMETRY", () => JSON.stringify(readEditorDebugSnapshots())),
  makeSlowSection("QUEUE_CONTROLLER", getQueueDebugInfo),
  makeSlowSection("TINY_GRAPH", () => graphState(owner)),
  makeSlowSection("TINY_GRAPH_CACHE", graphCacheState),
  makeSlowSection("COLLECTIONS", () => collectionsState(owner)),
  makeSlowSection("ROUTING", routing),
  makeSlowSection("HEAVY_WORKER", heavyWorkerState),
  makeSlowSection("HEAVY_WORKER_DEBUG_INFO", heavyWorkerReport),
  desktopDebugLogSection(),
  persistedLogsSection(),
  inMemoryLogsSection(),
];

/** How the program is at this moment, for whoever helps: without a word of the user's notes, and within seconds. */
export async function debugInfo(owner = currentKnowledgeBaseId()): Promise<string> {
  // Promise.all returns the answers in the order of the list, whichever comes first. The redaction
  // runs over the joined body, so a new section is covered without doing anything for it.
  const body = redactDebugInfo(joinDebugSections(await Promise.all(sections(owner))));
  // Warnings and contents are drawn from the finished body, which is why they are made after it
  // although they stand above it. They see only text that has been redacted.
  return joinDebugSections([getWarnings(body), getContents(body), body]);
}

/** The same, below what has just failed. */
export async function debugInfoAfter(error: unknown): Promise<string> {
  // Object() turns even null into something that can be destructured. A thrown string has no
  // stack, so String(error) is shown in its place.
  const { stack } = Object(error) as Partial<Error>;
  // This section is added outside debugInfo, whose redaction does not reach it, so it is redacted
  // by itself.
  return joinDebugSections([makeDebugSection("FAILURE", redactDebugText(stack ?? String(error))), await debugInfo()]);
}

/**
 * Takes the jobs as they are at the moment of the call and waits for nothing.
 */
export function jobsDebugInfo(): string {
  return debugJobsAsString(getActiveJobs__SLOW__(Date.now()));
}

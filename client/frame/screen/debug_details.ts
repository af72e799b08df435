/*
 * Gathers one plain text for a support report from the error, the state of jobs and queue, and the
 * logs. The parts are read one after the other and joined by line breaks, and empty ones are
 * dropped.
 */
import { getAllInMemoryLogs } from "#client/diagnostics/in_memory_log.ts";
import type { LogEntry } from "#client/diagnostics/log_ring.ts";
import { reportedState } from "#client/diagnostics/needs.ts";
import { getAllPersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import { getQueueDebugInfo } from "#client/queue/open_practices.ts";
import { ipcGetDesktopDebugLogs } from "#client/runtime/desktop_host.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { redactDebugInfo, redactDebugText } from "#libs/shared/redaction.ts";

const LONGEST_STACK = 5000;
const LATEST_LINES = 200;

/** For a report to whoever helps: what happened lately, without the text of any note. */
export async function debugDetails(error?: unknown): Promise<string> {
  // Without an error this is an empty string. A thrown value that is no `Error` is turned into
  // text.
  const stack = error instanceof Error ? (error.stack ?? String(error)) : String(error ?? "");
  const parts = [
    `Kessaro ${AppVersion}`,
    redactDebugText(stack, LONGEST_STACK),
    reportedState().activeJobs(),
    getQueueDebugInfo(),
    ...(await getAllInMemoryLogs()).map(toLine),
    ...(await getAllPersistedLogs()).map(toLine),
    await logOfMainProcess(),
  ];
  return parts.filter(Boolean).join("\n");
}

function toLine({ timestamp, namespace, message }: LogEntry): string {
  return `${new Date(timestamp).toISOString()} ${namespace}: ${message}`;
}

async function logOfMainProcess(): Promise<string> {
  const text = await ipcGetDesktopDebugLogs().catch((error) => `The log of the main process cannot be read: ${error}`);
  // The trailing line break goes first, or it would count as one of the 200 lines kept from the
  // end.
  return redactDebugInfo(text.trimEnd().split("\n").slice(-LATEST_LINES).join("\n"));
}

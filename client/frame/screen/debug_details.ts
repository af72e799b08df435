import { getAllInMemoryLogs } from "#client/diagnostics/in_memory_log.ts";
import { reportedState } from "#client/diagnostics/needs.ts";
import { getQueueDebugInfo } from "#client/queue/open_practices.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { redactDebugText } from "#libs/shared/redaction.ts";

const LONGEST_STACK = 5000;

/** For a report to whoever helps: what happened lately, without the text of any note. */
export async function debugDetails(error?: unknown): Promise<string> {
  const stack = error instanceof Error ? (error.stack ?? String(error)) : String(error ?? "");
  const logs = (await getAllInMemoryLogs()).map(({ namespace, message }) => `${namespace}: ${message}`);
  const parts = [
    `Kessaro ${AppVersion}`,
    redactDebugText(stack, LONGEST_STACK),
    reportedState().activeJobs(),
    getQueueDebugInfo(),
    ...logs,
  ];
  return parts.filter(Boolean).join("\n");
}

/*
 * Turns three kinds of log, persisted, in-memory and desktop, into the tagged text sections of a
 * debug report. Each source is awaited through orTimeout, so one that hangs yields a timeout line
 * instead of holding up the rest. Entries of the first two are grouped by namespace in the same
 * way, while the desktop text is cut to its latest lines and stripped of file names. The wording
 * of the timeout, failure and drop lines matters: getWarnings finds them by pattern.
 */
import { ipcGetDesktopDebugLogs } from "#client/runtime/window/desktop_host.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";
import { getAllInMemoryLogs, getInMemoryLogDropInfo, type LogDropInfo } from "../in_memory_log.ts";
import { getLogCapacityPerNamespace, type LogEntry } from "../log_ring.ts";
import { getAllPersistedLogs } from "../persisted_logs.ts";
import { joinDebugSections, makeDebugSection, orTimeout, TIMEOUT } from "./report_format.ts";

const LATEST_LINES = 200;
/** A single long message would fill the lines of all others with blanks. */
const WIDEST_MESSAGE = 80;

export async function persistedLogsSection(): Promise<string> {
  const entries = await orTimeout(getAllPersistedLogs());
  const section = (text: string) => makeDebugSection("PERSISTED_LOGS", text);
  // TIMEOUT is itself a string with a length, so it has to be ruled out before the length check
  // below.
  if (entries === TIMEOUT) return section("Persisted logs: timeout");
  if (entries.length === 0) return section("Persisted logs: (empty)");
  return section(
    `Capacity: ${getLogCapacityPerNamespace()} entries per namespace.\nsync_activity:* retains completed operations with data; sync.error has a separate ring. Empty polls remain in the comprehensive log.\n${formatLogEntriesByNamespace(entries)}`,
  );
}

export async function inMemoryLogsSection(): Promise<string> {
  // Both reads wait side by side, so two that hang cost one time limit, not two.
  const [entries, dropped] = await Promise.all([orTimeout(getAllInMemoryLogs()), orTimeout(getInMemoryLogDropInfo())]);
  const section = (text: string) => makeDebugSection("IN_MEMORY_LOGS", text);
  if (entries === TIMEOUT) return section("In-memory logs: timeout");
  const logs = entries.length > 0 ? formatLogEntriesByNamespace(entries) : "In-memory logs: (empty)";
  return section(`${logs}\n${formatRingStatus(dropped)}`);
}

/** The log of the main process. */
export async function desktopDebugLogSection(): Promise<string> {
  return makeDebugSection("DESKTOP_DEBUG_LOG", await readDesktopLog());
}

/**
 * A failed read becomes a line of text here, because orTimeout covers only slowness and passes a
 * rejection on.
 */
async function readDesktopLog(): Promise<string> {
  try {
    const text = await orTimeout(ipcGetDesktopDebugLogs());
    if (text === TIMEOUT) return "Desktop debug log: timeout";
    return latestLines(text);
  } catch (error) {
    return `Failed to read desktop debug log: ${error instanceof Error ? error.message : error}`;
  }
}

/** What the user has saved or chosen, and files that notes name: their names may say as much as the notes. */
const namedFile = /(?<=download file: \w+|Refused a local file:|\] +(?:Rename|showOpenDialog)) .*/;

export function latestLines(text: string): string {
  // Without this check blank text would still split into one empty line and be announced as a
  // recent line.
  if (!text.trim()) return "Desktop debug log: (empty)";
  // The trim keeps a final line break from counting as a line: "a\r\nb\n" gives two.
  const latest = text.trimEnd().split(/\r?\n/).slice(-LATEST_LINES);
  const lines = latest.map((line) => line.replace(namedFile, ""));
  return [`Showing ${lines.length} most recent lines from debug.log`, ...lines].join("\n");
}

/** One section for each namespace, the newest entries first. */
export function formatLogEntriesByNamespace(entries: readonly LogEntry[]): string {
  const namespaces = [...new Set(entries.map(({ namespace }) => namespace))];
  return joinDebugSections(
    namespaces.map((namespace) => {
      const group = entries.filter((entry) => entry.namespace === namespace);
      // The sort is stable, so reversing first puts the entry added last on top when timestamps
      // are equal.
      const newestFirst = group.toReversed().sort((a, b) => b.timestamp - a.timestamp);
      // Only messages with data set the column: "old" and "later" give 5, and padding to 6 puts
      // both data at the same place.
      const width = Math.min(
        Math.max(0, ...group.map(({ json, message }) => (json ? message.length : 0))),
        WIDEST_MESSAGE,
      );
      const lines = newestFirst.map(({ timestamp, message, json }) => {
        const data = json ? `${message.padEnd(width + 1)}${redactDebugInfo(json, message)}` : message;
        return `[${localTime(timestamp)}]: ${data}`;
      });
      return makeDebugSection(namespace, lines.join("\n"));
    }),
  );
}

export function formatRingStatus(dropped: LogDropInfo | typeof TIMEOUT): string {
  if (dropped === TIMEOUT) return "In-memory ring buffer status: timeout";
  const { totalDropped, ringBufferSize, droppedByNamespace } = dropped;
  if (totalDropped === 0) return "In-memory logs: no logs dropped due to ring buffer capacity.";
  const byNamespace = droppedByNamespace.map((entry) => `${entry.namespace}: ${entry.dropped}`).join(", ");
  // The closing sentence is left out when no namespace is listed.
  return `WARNING: In-memory logs dropped because ring buffer exceeded capacity (${ringBufferSize}). Dropped logs: ${totalDropped}.${byNamespace && ` Dropped by namespace: ${byNamespace}.`}`;
}

/** "2026-01-31 23:59:59.123", where this computer is. */
function localTime(timestamp: number): string {
  // toISOString prints UTC, so the time is shifted first: two hours east of UTC the offset is
  // -120, which adds 120 minutes. The slice then removes the "Z", which would no longer be true.
  const local = new Date(timestamp - new Date(timestamp).getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, -1).replace("T", " ");
}

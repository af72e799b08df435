/*
 * Keeps the latest log entries of this page or worker as text, in one LogRing for each namespace.
 * An entry is redacted and cut before it is stored, so later changes to the caller's data do not
 * reach it. Readers get the entries of all rings as one sorted list.
 */
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { Env } from "#libs/shared/env.ts";
import { redactDebugInfo, safeStringifyForLog } from "#libs/shared/redaction.ts";
import { getLogCapacityPerNamespace, type LogEntry, LogRing } from "./log_ring.ts";

/**
 * The mark for cut text comes on top of this length.
 */
const MAX_JSON_LENGTH = 5000;
const ringsByNamespace = new LazyKeyedMap<string, LogRing>(() => new LogRing());

/** Remembers what happened lately, until this page or worker ends. */
export function addInMemoryLog(name: string, message: string, data?: unknown): void {
  const entry = makeLogEntry(name, message, data);
  ringsByNamespace.get(entry.namespace).add(entry);
}

export function makeLogEntry(name: string, message: string, data: unknown): LogEntry {
  const json = safeStringifyForLog(data, message) ?? "";
  return {
    namespace: `${Env.isWorker ? "worker" : "app"}:${name}`,
    message: redactDebugInfo(message),
    json: json.length > MAX_JSON_LENGTH ? `${json.slice(0, MAX_JSON_LENGTH)}❌TRUNCATED❌` : json,
    timestamp: Date.now(),
  };
}

/** By namespace, oldest first. */
export async function getAllInMemoryLogs(): Promise<LogEntry[]> {
  // flatMap builds a new array, so sorting in place leaves the rings' own arrays alone.
  return sortLogEntries([...ringsByNamespace.entries()].flatMap(([, ring]) => ring.read()));
}

export function sortLogEntries(entries: LogEntry[]): LogEntry[] {
  return entries.sort((a, b) => a.namespace.localeCompare(b.namespace) || a.timestamp - b.timestamp);
}

export interface LogDropInfo {
  totalDropped: number;
  droppedByNamespace: { namespace: string; dropped: number }[];
  ringBufferSize: number;
}

export async function getInMemoryLogDropInfo(): Promise<LogDropInfo> {
  // Namespaces that have lost nothing are left out, which does not change the total.
  const droppedByNamespace = [...ringsByNamespace.entries()]
    .map(([namespace, { dropped }]) => ({ namespace, dropped }))
    .filter(({ dropped }) => dropped > 0);
  return {
    totalDropped: droppedByNamespace.reduce((sum, { dropped }) => sum + dropped, 0),
    droppedByNamespace,
    ringBufferSize: getLogCapacityPerNamespace(),
  };
}

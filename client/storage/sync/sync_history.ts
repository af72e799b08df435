import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";

/** Every step of the exchange with the backend leaves an entry, so that a report can tell why something did not arrive. */
export function addSyncHistoryLog(
  collectionName: string,
  owner: KnowledgeBaseId,
  message: string,
  data: Record<string, unknown>,
): void {
  addPersistedLog(`sync_history_${collectionName}_${owner}`, message, copyOf(data));
}

/** For what concerns no single collection. */
export function addToSyncHistoryGeneral(message: string, data: Record<string, unknown>): void {
  addPersistedLog("sync_history_general", message, copyOf(data));
}

function copyOf(data: Record<string, unknown>): unknown {
  try {
    return JSON.parse(JSON.stringify(data));
  } catch {
    return { status: data.status };
  }
}

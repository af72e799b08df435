import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import type { SyncResponse } from "./sync_protocol.ts";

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

/** What moved something, and what went wrong. Rings of their own keep both longer than all the exchanges without news. */
export function addSyncOutcomeLog(collectionName: string, sent: number, response: SyncResponse): void {
  if (response.status === "canceledOnReFocus") return;
  if (response.status !== "success") {
    const error = "error" in response ? response.error : undefined;
    addPersistedLog("sync.error", response.status, { collectionName, sent, error });
    return;
  }
  const received = response.data.updateDifs.length;
  if (sent + received > 0) addPersistedLog(`sync_activity:${collectionName}`, "exchanged", { sent, received });
}

function copyOf(data: Record<string, unknown>): unknown {
  try {
    return JSON.parse(JSON.stringify(data));
  } catch {
    return { status: data.status };
  }
}

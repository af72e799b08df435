import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { onlineFlag } from "./online.ts";
import { addSyncHistoryLog } from "./sync_history.ts";
import { type SyncCallBody, type SyncResponse, THROTTLED } from "./sync_protocol.ts";

/** How long the backend may take. It may have taken the documents all the same. */
const EXCHANGE_LIMIT_MS = 60_000;

export interface SyncTransport {
  /** Answers what the backend says. Fails when no answer came. */
  send(body: SyncCallBody, signal: AbortSignal): Promise<SyncResponse>;
  readonly isConnected: boolean;
}

interface PendingExchange {
  end(response: SyncResponse): void;
}

/** The exchanges that are under way, at most one for each collection. Each ends exactly once, whatever happens to the connection. */
export class SyncClient {
  private readonly pendingByCollection = new Map<string, PendingExchange>();

  constructor(private readonly transport: SyncTransport) {}

  exchange(owner: KnowledgeBaseId, body: SyncCallBody): Promise<SyncResponse> {
    const { collectionName } = body;
    const key = `${owner} ${collectionName}`;
    if (this.pendingByCollection.has(key)) throw new Error(`Already sending a sync for ${key}`);
    const startedAt = currentTimeMs();
    const abort = new AbortController();
    return new Promise((resolve) => {
      const end = (response: SyncResponse) => {
        if (this.pendingByCollection.get(key) !== pending) return;
        this.pendingByCollection.delete(key);
        clearTimeout(timer);
        abort.abort();
        const result = this.lateErrorAsTimeout(response, startedAt);
        addSyncHistoryLog(collectionName, owner, result.status, { time: currentTimeMs(), ...summaryOf(result) });
        resolve(result);
      };
      const pending = { end };
      const timer = setTimeout(() => end({ status: "timeout", disconnected: false }), EXCHANGE_LIMIT_MS);
      this.pendingByCollection.set(key, pending);
      this.transport
        .send(body, abort.signal)
        .catch((error): SyncResponse => ({ status: "error", error: messageOf(error) }))
        .then(end);
    });
  }

  /** The user is looking: better to ask anew than to wait for an old answer. */
  cancelAllCurrentSyncOnReFocus(): void {
    this.endAll({ status: "canceledOnReFocus" });
  }

  connectionWasLost(): void {
    this.endAll({ status: "timeout", disconnected: true });
  }

  private endAll(response: SyncResponse): void {
    for (const pending of [...this.pendingByCollection.values()]) pending.end(response);
  }

  /** A computer that slept through the limit finds a broken connection when it wakes. */
  private lateErrorAsTimeout(response: SyncResponse, startedAt: number): SyncResponse {
    if (response.status !== "error" || response.error === THROTTLED) return response;
    if (currentTimeMs() - startedAt < EXCHANGE_LIMIT_MS) return response;
    const disconnected = !onlineFlag.triggered || !this.transport.isConnected;
    return { status: "timeout", error: response.error, disconnected };
  }
}

function summaryOf(response: SyncResponse): Record<string, unknown> {
  return response.status === "success" ? { received: response.data.updateDifs.length } : response;
}

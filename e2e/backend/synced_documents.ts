import { dequal } from "dequal";
import { type DocumentState, mergeStates } from "#client/storage/documents/merging/document_merge.ts";
import type { ServerBatch, SyncRequest } from "#client/storage/sync/sync_protocol.ts";

interface Stored {
  state: DocumentState;
  /** When it last changed here. Devices ask for what is later than what they have. */
  changedAt: number;
}

/** The documents of one collection of one knowledge base, as the backend has them. */
export class SyncedDocuments {
  readonly storedById = new Map<string, Stored>();
  private lastTime = 0;

  /** Merges what the device sends and answers what it does not have yet. */
  exchange({ a }: SyncRequest, largestBatch: number): ServerBatch {
    const [, , lastServerTime, , lastServerPaginationId, , sent, , maxDocuments] = a;
    const known = this.takeAll(sent);
    const now = this.lastTime;
    const isNew = ([id, { changedAt }]: [string, Stored]) =>
      changedAt > lastServerTime ||
      (changedAt === lastServerTime && typeof lastServerPaginationId === "string" && id > lastServerPaginationId);
    const waiting = [...this.storedById]
      .filter((entry) => isNew(entry) && !(entry[1].changedAt === now && known.has(entry[0])))
      .sort(([idA, a], [idB, b]) => a.changedAt - b.changedAt || (idA < idB ? -1 : 1));
    const batch = waiting.slice(0, Math.min(maxDocuments, largestBatch));
    const updateDifs = batch.map(([, { state }]) => state);
    if (batch.length === waiting.length) return { updateDifs, lastServerTime: now };
    const [lastId, last] = batch.at(-1)!;
    return { updateDifs, lastServerTime: last.changedAt, lastServerPaginationId: lastId };
  }

  /** Answers the ids of those that the device has as they now stand here. */
  takeAll(sent: DocumentState[]): Set<string> {
    const now = this.nextTime();
    return new Set(sent.filter((state) => this.take(state, now)).map(({ doc }) => doc._id));
  }

  /** Answers whether the device now has the document as it stands here. */
  private take(sent: DocumentState, now: number): boolean {
    const stored = this.storedById.get(sent.doc._id);
    const state = stored ? mergeStates(stored.state, sent) : sent;
    const isKnown = dequal(state, sent);
    // An exchange that is repeated changes nothing, and so wakes nobody. A device that is behind must hear of it.
    if (!isKnown || !dequal(state, stored?.state)) this.storedById.set(sent.doc._id, { state, changedAt: now });
    return isKnown;
  }

  private nextTime(): number {
    this.lastTime = Math.max(Date.now(), this.lastTime + 1);
    return this.lastTime;
  }
}

import type { DocumentState } from "../documents/merging/document_merge.ts";
import type { SyncData } from "../documents/stored/sync_data.ts";

/**
 * What travels between the heavy worker and the backend. One exchange carries documents of one collection in both
 * directions. The backend merges what it gets by the rules of `document_merge.ts`, so an exchange may be repeated when its
 * answer was lost. It answers what has changed since the place that the request names, and what it has in another state than
 * the one that was just sent.
 */

export const SYNC_PATH = "/sync";
export const COUNT_NOTES_PATH = "/initial_login_download/get_num_zib";
export const WEBSOCKET_PATH = "/websocket";
/** The backend answers at most so many documents, and the next exchange continues. */
export const MAX_DOCUMENTS_FROM_SERVER = 10_000;
export const THROTTLED = "Throttled.";
/** Likewise: something between here and the backend answers in its place. */
export const BLOCKED = "Blocked.";
/** The backend no longer speaks this version. */
export const NEED_TO_UPGRADE_SYNC_CODE_RESPONSE = "NEED_TO_UPGRADE_SYNC_CODE_RESPONSE";

const FORMAT_VERSION = 19;
const MERGE_RULES_VERSION = 1;

/** Its places are fixed: older backends read them too. */
export interface SyncRequest {
  a: [
    formatVersion: number,
    owner: string,
    lastServerTime: number,
    lastServerFullBatchDoneTime: number,
    lastServerPaginationId: string | undefined,
    minDeletedDocsTime: number,
    documents: DocumentState[],
    /** Names the exchange in the logs of both sides. */
    syncRequestId: string,
    maxDocumentsFromServer: number,
    isLoggingOut: boolean,
    mergeRulesVersion: number,
    one: number,
  ];
}

export function makeSyncRequest(
  owner: string,
  syncData: SyncData,
  documents: DocumentState[],
  syncRequestId: string,
  isLoggingOut: boolean,
): SyncRequest {
  const { lastServerTime, lastServerFullBatchDoneTime, lastServerPaginationId, minDeletedDocsTime } = syncData;
  return {
    a: [
      FORMAT_VERSION,
      owner,
      lastServerTime,
      lastServerFullBatchDoneTime,
      lastServerPaginationId,
      minDeletedDocsTime,
      documents,
      syncRequestId,
      MAX_DOCUMENTS_FROM_SERVER,
      isLoggingOut,
      MERGE_RULES_VERSION,
      1,
    ],
  };
}

/** What has changed since the place that the request named, and the place to go on from. */
export interface ServerBatch {
  updateDifs: DocumentState[];
  lastServerTime: number;
  /** Set while more is waiting: within `lastServerTime`, the last id that came. */
  lastServerPaginationId?: string;
}

/** The body of an exchange over HTTP. */
export interface SyncCallBody {
  syncRequestId: string;
  collectionName: string;
  request: SyncRequest;
}

export type SyncResponse =
  | { status: "success"; data: ServerBatch }
  /** Nobody knows whether the backend took the documents. */
  | { status: "timeout"; disconnected: boolean; error?: string | null }
  | { status: "error"; error: string | null }
  | { status: "canceledOnReFocus" }
  /** The backend refuses a document that belongs to somebody else. */
  | { status: "deleteStolenItem"; itemId: string }
  | { status: "tooLarge" };

/** Messages over the websocket have a kind of one letter. */
export const ClientMessageKind = { SyncInfo: "s" } as const;
export const ServerMessageKind = { TriggerSync: "t" } as const;

/** Who is connected and which knowledge bases it wants to hear of. */
export interface SyncInfoMessage {
  kind: typeof ClientMessageKind.SyncInfo;
  token: string;
  rooms: string[];
}

/** Another device has sent something. */
export interface TriggerSyncMessage {
  kind: typeof ServerMessageKind.TriggerSync;
  room: string;
}

/** How far one collection has come in exchanging its documents with the backend. The cursors never go back. */
export interface SyncData {
  /** The collection's name. */
  _id: string;
  /** Edits after this time still have to be sent. */
  lastSync: number;
  /** Within `lastSync`, the last id that was sent, when an upload ended inside one time value. */
  lastSyncPaginationId?: string;
  lastSyncFullBatchDoneTime: number;
  lastServerTime: number;
  /** Above 0 once a first download is complete. */
  lastServerFullBatchDoneTime: number;
  lastServerPaginationId?: string;
  minDeletedDocsTime: number;
  /** The last download was a full batch: more is waiting. */
  lastServerBatchFull: boolean;
  isApplyingStagedChanges: boolean;
  hasStagedChangesToApply: boolean;
  /** Missing in old records, where it counts as true. */
  finishedApplyingFirstChangeBatch?: boolean;
  lastSyncKessaroVersion?: string;
}

export function hasFinishedApplyingFirstChangeBatch(data: SyncData): boolean {
  return data.finishedApplyingFirstChangeBatch ?? true;
}

import { P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER } from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { timeOfField } from "../documents/merging/edit_times.ts";
import type { ServerSyncModule } from "../documents/stored/server_sync_module.ts";
import { hasFinishedApplyingFirstChangeBatch, type SyncData } from "../documents/stored/sync_data.ts";
import { generateId } from "../ids/document_id.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { MessageError } from "../jobs/message_error.ts";
import { runJob } from "../jobs/run_job.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import { getKeyValueStoreValue, setKeyValueStoreValue } from "../local_store/key_value_store.ts";
import { getExclusiveWriteLockConsumerTimestamp } from "../locks/exclusive_moment.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { StagedChanges } from "./staged_changes.ts";
import { SyncBackoff } from "./sync_backoff.ts";
import type { SyncClient } from "./sync_client.ts";
import { addSyncHistoryLog, addSyncOutcomeLog } from "./sync_history.ts";
import {
  BLOCKED,
  MAX_DOCUMENTS_FROM_SERVER,
  makeSyncRequest,
  type ServerBatch,
  type SyncResponse,
  THROTTLED,
} from "./sync_protocol.ts";
import { countUnsent, readUpload, type Upload, withBareRemovals } from "./uploads.ts";

const ON_EDIT_DELAY_MS = 2000;
const FIRST_UPLOAD_LIMIT = 2000;
const LARGEST_UPLOAD = 10_000;
/** Those of two uploads: each document has two texts. */
const MOST_KEPT_TIMES = 4 * LARGEST_UPLOAD;
const LONGEST_WAIT_FOR_CLOCK_MS = 600_000;
/** What lies further ahead is no difference between two clocks: one of them has the wrong day. */
const MOST_TIME_AHEAD_MS = 43_200_000;
const FROM_THE_FUTURE = "The backend's time lies in the future";

export interface CatchUpOptions {
  /** Fetches only: what was edited here waits. */
  dontSendDiffsOnlyFetch: boolean;
}

const timePerPhase = new Map<string, number>();

/** How many milliseconds the exchanges of all collections spent in each phase, the longest first. */
export const getTimePerSyncPhase = (): [phase: string, milliseconds: number][] =>
  [...timePerPhase].sort(([, a], [, b]) => b - a);

/** Every edit until then has reached this thread. It lies after all that were made before the call. */
export async function latestCompleteMoment(): Promise<number> {
  // Only whole milliseconds are complete: the present one has to end first.
  await sleep(2);
  return (await getExclusiveWriteLockConsumerTimestamp()) - 1;
}

/** The exchange of one collection with the backend. It runs where the local store is owned. */
export class CollectionSync implements ServerSyncModule {
  /** One catch-up at a time. */
  private readonly catchUpLock: WaitableFlag;
  private readonly afterEditFlag: WaitableFlag;
  private readonly staged: StagedChanges;
  private readonly backoff = new SyncBackoff();
  private readonly onEditTimer = new NamedTimer("triggerSyncTimer", () => this.onEdit(), ON_EDIT_DELAY_MS);
  private uploadDocCountLimit = FIRST_UPLOAD_LIMIT;
  /** The last upload was too large although it had one document only. */
  private wasSingleItemTooLarge = false;
  /**
   * After an exchange that failed: others may have written since. What is sent before that is here takes the place of their
   * texts unseen.
   */
  private fetchesFirst = false;
  /**
   * When the texts were written that were sent since everything was here. They may come back, also after a restart, and are
   * nobody else's.
   */
  private sentTextTimes?: Set<number>;
  private clockTimer?: ReturnType<typeof setTimeout>;
  private phase = { name: "", since: 0 };
  private readonly displayId: string;
  private readonly sentTextsKey: string;

  constructor(
    readonly collection: ClientCollection,
    private readonly client: SyncClient,
    /** Asks for a catch-up soon after the user has changed something. */
    private readonly onEdit: () => void,
  ) {
    const { collectionName, owner } = collection;
    this.displayId = `${owner}:${collectionName}`;
    this.sentTextsKey = `sentTextTimes.${collectionName}`;
    this.catchUpLock = new WaitableFlag(`ensureServerSyncedUpToCurrentTimestampFlag.${collectionName}`);
    this.afterEditFlag = new WaitableFlag(`isCurrentlySyncingFlag.${collectionName}_${owner}`);
    this.staged = new StagedChanges(collection);
  }

  noteEdit(): void {
    TabSyncedSession.haveUnsyncedInformation(this.displayId).set(true);
    this.onEditTimer.startIfNotRunning();
  }

  /** Runs exchanges until everything up to that time was sent and nothing more is waiting there. */
  async ensureServerSyncedUpToCurrentTimestamp(time: number, options: CatchUpOptions): Promise<void> {
    await this.catchUpLock.withLock(async () => {
      const { owner, syncState } = this.collection;
      await syncState.ensureLoaded();
      await this.staged.createTable();
      this.sentTextTimes ??= new Set(JSON.parse((await getKeyValueStoreValue(owner, this.sentTextsKey)) ?? "[]"));
      // What came before the last restart goes in before anything new is sent.
      await this.applyStagedChanges();
      const { lastSync } = this.syncData;
      let hasFetched = false;
      while (!this.isOver() && !(options.dontSendDiffsOnlyFetch ? hasFetched : this.hasSentUpTo(time) && hasFetched)) {
        const dontSendDiffsOnlyFetch = options.dontSendDiffsOnlyFetch || this.fetchesFirst;
        const response = await this.exchange(time, { dontSendDiffsOnlyFetch });
        // Whoever signs out waits for what is sent, not for what others have written.
        const hasAll = !this.syncData.lastServerBatchFull || TabSyncedSession.loggingOut.getNonReactive();
        hasFetched = response.status === "success" && hasAll;
        if (hasFetched) this.fetchesFirst = false;
        if (hasFetched) this.sentTextTimes.clear();
      }
      if (hasFetched && !this.syncData.lastServerBatchFull) await this.collection.settleReceived(lastSync);
      if (hasFetched) TabSyncedSession.lastSyncedTime(this.displayId).set(currentTimeMs());
      await this.showWhatIsUnsent();
      this.waitForClockIfBehind();
    });
  }

  /** However many edits are made while an exchange hangs, one more follows it. */
  syncAfterEdit(): Promise<void> {
    const name = `sync.${this.collection.collectionName}.${this.collection.owner}`;
    return this.afterEditFlag.runOneSimultaneously(() =>
      runJob(JobCategory.SYNC, name, { dontSetDatabaseErrors: true }, async () => {
        const time = await latestCompleteMoment();
        await this.ensureServerSyncedUpToCurrentTimestamp(time, { dontSendDiffsOnlyFetch: false });
      }),
    );
  }

  /** The user has come back or the connection has: nobody should wait any longer. */
  stopWaiting(): void {
    this.backoff.stopWaiting();
  }

  async haveUnsyncedInformation(): Promise<boolean> {
    await this.collection.syncState.ensureLoaded();
    return (await countUnsent(this.collection, this.syncData)) > 0;
  }

  // What takes part in the flush

  numItemsToSave(): number {
    return this.staged.numItemsToSave;
  }

  numItemsToSaveThisBatch(): number {
    return this.staged.numItemsToSaveThisBatch;
  }

  prepareBatch(): void {
    this.staged.prepareBatch();
  }

  addBatchToTransaction(add: (item: TransactionItem) => void): void {
    this.staged.addBatchToTransaction(add);
  }

  cleanupAfterTransactionCommits(): void {
    this.staged.afterCommit();
  }

  // One exchange

  private get syncData(): SyncData {
    return this.collection.syncDataInMemory!;
  }

  private isOver(): boolean {
    const { collection } = this;
    return collection.closed || collection.database.deleted || TabSyncedSession.needToUpgradeSyncing.getNonReactive();
  }

  private hasSentUpTo(time: number): boolean {
    const { lastSync, lastSyncPaginationId } = this.syncData;
    return lastSync > time || (lastSync === time && !lastSyncPaginationId);
  }

  private async exchange(time: number, { dontSendDiffsOnlyFetch }: CatchUpOptions): Promise<SyncResponse> {
    const { collectionName, owner } = this.collection;
    const upload = dontSendDiffsOnlyFetch ? this.emptyUpload() : await this.readNextUpload(time);
    await this.noteSentTexts(upload);
    const syncRequestId = generateId();
    const isLoggingOut = TabSyncedSession.loggingOut.getNonReactive();
    const request = makeSyncRequest(owner, this.syncData, upload.documents, syncRequestId, isLoggingOut);
    this.log("computeAndSendDiffsToServer3", {
      dontSendDiffsOnlyFetch,
      ...cursorsOf(this.syncData),
      newLastSyncTime: upload.reached.lastSync,
      hasNewLastSyncPaginationId: upload.reached.lastSyncPaginationId !== undefined,
      diffsForServerBatchLength: upload.documents.length,
      deleteDocsForServerLength: upload.documents.filter(({ removedAt }) => removedAt !== undefined).length,
    });
    this.log("send", { syncRequestId, numDocsRequested: MAX_DOCUMENTS_FROM_SERVER });
    this.setSyncState("ul.Sending diffs");
    const response = this.refuseFuture(await this.client.exchange(owner, { syncRequestId, collectionName, request }));
    addSyncOutcomeLog(collectionName, upload.documents.length, response);
    await this.handleSyncResponse(response, upload);
    if (["timeout", "error", "canceledOnReFocus"].includes(response.status)) this.fetchesFirst = true;
    return response;
  }

  private async noteSentTexts({ documents }: Upload): Promise<void> {
    const { options, owner } = this.collection;
    const { sharedTexts = [] } = options;
    if (documents.length === 0 || sharedTexts.length === 0) return;
    for (const { doc } of documents) for (const field of sharedTexts) this.sentTextTimes!.add(timeOfField(doc, field));
    // After a restart it is about uploads without an answer, which are the last ones. The first upload of all notes has a million times.
    const latest = [...this.sentTextTimes!].slice(-MOST_KEPT_TIMES);
    await setKeyValueStoreValue(owner, this.sentTextsKey, JSON.stringify(latest));
  }

  /**
   * If our clock is wrong, edits made here would lose against older ones. If the backend's is, we would miss whatever comes
   * until that time, because the cursors never go back.
   */
  private refuseFuture(response: SyncResponse): SyncResponse {
    if (response.status !== "success") return response;
    const isFromFuture = response.data.lastServerTime > currentTimeMs() + MOST_TIME_AHEAD_MS;
    TabSyncedSession.futureSyncTimestamps(this.displayId).set(isFromFuture);
    return isFromFuture ? { status: "error", error: FROM_THE_FUTURE } : response;
  }

  /** What this thread holds is written first: the database says what is unsent. */
  private async readNextUpload(time: number): Promise<Upload> {
    this.collection.syncState.closeUploadsUpTo(time);
    await getDatabaseCache().flushToDatabaseStore("sync", [this.collection.owner]);
    if (this.wasSingleItemTooLarge) return withBareRemovals(await readUpload(this.collection, this.syncData, time, 1));
    return readUpload(this.collection, this.syncData, time, this.uploadDocCountLimit);
  }

  private emptyUpload(): Upload {
    const { lastSync, lastSyncPaginationId } = this.syncData;
    return { documents: [], reached: { lastSync, lastSyncPaginationId } };
  }

  private async handleSyncResponse(response: SyncResponse, upload: Upload): Promise<void> {
    switch (response.status) {
      case "success":
        // That others' edits came says nothing about an upload that failed.
        if (!this.fetchesFirst) {
          this.backoff.succeeded();
          if (upload.documents.length > 0) this.wasSingleItemTooLarge = false;
          this.uploadDocCountLimit = Math.min(LARGEST_UPLOAD, this.uploadDocCountLimit * 2);
        }
        return this.receiveUpdatesFromServerSync(response.data, upload);
      case "timeout":
        // A lost connection says nothing about the size.
        if (!response.disconnected) this.shrinkUpload(upload);
        return this.waitAfterFailure(response.error ?? null);
      case "error":
        return this.waitAfterFailure(response.error);
      case "tooLarge":
        return this.receivedTooLarge(upload);
      case "deleteStolenItem":
        return this.removeStolenItem(response.itemId);
      case "canceledOnReFocus":
        return;
    }
  }

  /** In one step: a flush in between would store the place up to which we have come without what lies before it. */
  private async receiveUpdatesFromServerSync(data: ServerBatch, { reached }: Upload): Promise<void> {
    const { lastSyncPaginationId: _, lastServerPaginationId: __, ...before } = this.syncData;
    const hasUpdates = data.updateDifs.length > 0;
    const isBatchFull = data.lastServerPaginationId !== undefined;
    if (hasUpdates) this.staged.add(data);
    this.collection.syncState.set({
      ...before,
      ...reached,
      lastSyncFullBatchDoneTime: reached.lastSyncPaginationId ? before.lastSyncFullBatchDoneTime : reached.lastSync,
      lastServerTime: Math.max(before.lastServerTime, data.lastServerTime),
      ...(isBatchFull
        ? { lastServerPaginationId: data.lastServerPaginationId }
        : { lastServerFullBatchDoneTime: data.lastServerTime }),
      lastServerBatchFull: isBatchFull,
      hasStagedChangesToApply: hasUpdates || before.hasStagedChangesToApply,
      finishedApplyingFirstChangeBatch:
        hasFinishedApplyingFirstChangeBatch(before) || (!isBatchFull && !hasUpdates && !before.hasStagedChangesToApply),
      lastSyncKessaroVersion: AppVersion,
    });
    await getDatabaseCache().flushToDatabaseStore("receiveUpdatesFromServerSync", [this.collection.owner]);
    await this.applyStagedChanges(before.lastSync);
  }

  private async applyStagedChanges(lastSync = this.syncData.lastSync): Promise<void> {
    const { syncState } = this.collection;
    if (!this.syncData.hasStagedChangesToApply && !this.syncData.isApplyingStagedChanges) return;
    this.setSyncState("dl.Applying changes");
    syncState.set({ ...this.syncData, isApplyingStagedChanges: true });
    await this.staged.applyAll({ lastSync, textTimes: this.sentTextTimes! });
    syncState.set({
      ...this.syncData,
      isApplyingStagedChanges: false,
      hasStagedChangesToApply: false,
      // The first download counts once its last page is in.
      finishedApplyingFirstChangeBatch:
        hasFinishedApplyingFirstChangeBatch(this.syncData) || !this.syncData.lastServerBatchFull,
    });
    await getDatabaseCache().flushToDatabaseStore("applyStagedChanges", [this.collection.owner]);
  }

  /** Its removal is not to be sent either. */
  private async removeStolenItem(id: string): Promise<void> {
    const fromServer = { fromServer: true };
    await this.collection.update(id, { $set: { [P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER]: null } }, fromServer);
    await this.collection.remove(id, fromServer);
  }

  /** Whoever shortens or removes the document that is too large frees all that wait behind it. */
  private receivedTooLarge(upload: Upload): void {
    if (this.shrinkUpload(upload)) return;
    const wasTriedBare = this.wasSingleItemTooLarge;
    this.wasSingleItemTooLarge = true;
    if (!wasTriedBare && upload.documents[0]?.removedAt !== undefined) return;
    this.setSyncState("TooLarge");
    throw new MessageError("Single item is too large to sync");
  }

  /** After the clock was set back, edits leave when it has reached the point up to which everything was sent. */
  private waitForClockIfBehind(): void {
    const behind = this.syncData.lastSync - currentTimeMs();
    showHowFarClockIsBehind(this.displayId, behind);
    clearTimeout(this.clockTimer);
    if (behind <= 0 || this.isOver()) return;
    this.clockTimer = setTimeout(this.onEdit, Math.min(behind + ON_EDIT_DELAY_MS, LONGEST_WAIT_FOR_CLOCK_MS));
  }

  /** Answers false when there is nothing smaller to try. */
  private shrinkUpload({ documents }: Upload): boolean {
    if (documents.length <= 1) return false;
    this.uploadDocCountLimit = Math.ceil(documents.length / 2);
    this.log("shrinkUploadAfterTimeout", { sent: documents.length, uploadDocCountLimit: this.uploadDocCountLimit });
    return true;
  }

  private async waitAfterFailure(error: string | null): Promise<void> {
    this.setSyncState(error === THROTTLED ? "Throttled" : error === BLOCKED ? "Blocked" : "Error");
    await this.backoff.wait((waitSeconds) => this.log("waits", { error, waitSeconds }));
    TabSyncedSession.syncBackoffExponentTimeForDisplay(this.displayId).set(this.backoff.exponent);
  }

  private async showWhatIsUnsent(): Promise<void> {
    const { owner, collectionName } = this.collection;
    const count = await countUnsent(this.collection, this.syncData);
    TabSyncedSession.numUnsyncedChanges(owner, collectionName).set(count);
    TabSyncedSession.haveUnsyncedInformation(this.displayId).set(count > 0);
    TabSyncedSession.lastServerTime(this.displayId).set(this.syncData.lastServerTime);
    this.setSyncState("");
  }

  /** What the sync panel shows. Empty while everything is exchanged. */
  private setSyncState(text: string): void {
    const now = performance.now();
    const { name, since } = this.phase;
    if (name) timePerPhase.set(name, (timePerPhase.get(name) ?? 0) + now - since);
    this.phase = { name: text, since: now };
    TabSyncedSession.syncingStatus(this.displayId).set(text);
  }

  private log(message: string, data: Record<string, unknown>): void {
    const { collectionName, owner } = this.collection;
    addSyncHistoryLog(collectionName, owner, message, { time: currentTimeMs(), ...data });
  }
}

const clockLagByCollection = new Map<string, number>();

function showHowFarClockIsBehind(displayId: string, milliseconds: number): void {
  clockLagByCollection.set(displayId, milliseconds);
  const greatest = Math.max(...clockLagByCollection.values());
  TabSyncedSession.syncDataInMemoryTooBig.set(greatest > 0 ? greatest : undefined);
}

/** Ids of documents stay out of the logs. */
function cursorsOf(data: SyncData) {
  const { lastSync, lastSyncFullBatchDoneTime, lastServerTime, lastServerFullBatchDoneTime } = data;
  const hasLastSyncPaginationId = data.lastSyncPaginationId !== undefined;
  const hasLastServerPaginationId = data.lastServerPaginationId !== undefined;
  return {
    lastSync,
    lastSyncFullBatchDoneTime,
    lastServerTime,
    lastServerFullBatchDoneTime,
    hasLastSyncPaginationId,
    hasLastServerPaginationId,
  };
}

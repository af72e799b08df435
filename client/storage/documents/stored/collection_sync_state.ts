import { dequal } from "dequal/lite";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import type { ClientDatabaseStore, TransactionItem } from "../../local_store/client_database_store.ts";
import { hasFirstSyncMarker, setFirstSyncMarker } from "../../sync/first_sync_marker.ts";
import { hasFinishedApplyingFirstChangeBatch, type SyncData } from "./sync_data.ts";

export interface SyncStateOptions {
  collectionName: string;
  owner: string;
  /** Without an exchange with a backend the first sync counts as finished. */
  isSyncing: boolean;
  /** The tables `sync2` and `sync`. Nothing for collections that are never synced: their record lives in memory. */
  stores(): Promise<{ current: ClientDatabaseStore; old: ClientDatabaseStore } | undefined>;
}

/** The sync record of one collection, and what follows from it for those who wait for the first sync. */
export class CollectionSyncState {
  inMemory?: SyncData;
  /** As last read from or written to the local store. */
  inDatabase?: SyncData;

  readonly loadedFlag: WaitableFlag;
  readonly finishedFirstSyncFlag: WaitableFlag;
  readonly isApplyingStagedChangesFlag: WaitableFlag;
  /** Whether the other windows have yet to hear of the record. */
  needsBroadcast = false;

  private readonly loadLock: WaitableFlag;
  private readonly readers = new Tracker.Dependency();
  private mustFlush = false;
  private batch?: SyncData;
  /** An upload that is under way, or whose end nobody knows, reaches this far. */
  private uploadsClosedUpTo = 0;

  constructor(private readonly options: SyncStateOptions) {
    const name = `${options.collectionName}_${options.owner}`;
    this.loadedFlag = new WaitableFlag(`initializedSyncDataFlag.${name}`);
    this.loadLock = new WaitableFlag(`isInitializingSyncDataFlag.${name}`);
    this.isApplyingStagedChangesFlag = new WaitableFlag(`isApplyingStagedChangesFlag.${name}`);
    this.finishedFirstSyncFlag = new WaitableFlag(
      `hasFinishedSyncingAndFlushedToDatabaseFirstLoginFlag.${options.collectionName}`,
      !options.isSyncing,
    );
  }

  async ensureLoaded(): Promise<SyncData> {
    if (!this.loadedFlag.triggered) {
      await this.loadLock.withLock(async () => {
        if (!this.loadedFlag.triggered) await this.load();
      });
    }
    return this.inMemory!;
  }

  getReactive(): SyncData | undefined {
    this.readers.depend();
    return this.inMemory;
  }

  /** Reactive. Until the record is read it goes by what the last page knew, so that no start looks like the first. */
  hasFinishedFirstSyncForDisplay(): boolean {
    if (this.finishedFirstSyncFlag.getReactive()) return true;
    return !this.loadedFlag.getReactive() && hasFirstSyncMarker(this.options.owner);
  }

  /** The cursors never go back: that would send and fetch again what both sides have. */
  set(record: SyncData): void {
    const current = this.inMemory;
    if (!current) throw new Error("Setting without syncDataInMemory");
    assertValid(record);
    if (record.lastServerTime < current.lastServerTime) {
      throw new Error(`Last server time cannot decrease ${current.lastServerTime} ${record.lastServerTime}`);
    }
    if (record.lastSync < current.lastSync) {
      throw new Error(`Last sync time cannot decrease ${current.lastSync} ${record.lastSync}`);
    }
    if (dequal(record, current)) return;
    this.inMemory = record;
    this.mustFlush = true;
    this.noteChange();
  }

  /**
   * The time under which an edit waits for its upload: later than everything that was sent, also when the clock was set back
   * or the edit comes late from its window. Else it would never leave.
   */
  uploadTime(editedAt: number): number {
    return Math.max(editedAt, this.uploadsClosedUpTo + 1, (this.inMemory?.lastSync ?? 0) + 1);
  }

  /** Before the edits until that time are read for an upload. */
  closeUploadsUpTo(time: number): void {
    this.uploadsClosedUpTo = Math.max(this.uploadsClosedUpTo, time);
  }

  /** Takes over what the heavy worker has. */
  setFromWorker(inMemory: SyncData, inDatabase: SyncData): void {
    if (!this.loadedFlag.triggered) throw new Error("Tried making sync data change before loaded from DB.");
    this.inMemory = inMemory;
    this.inDatabase = inDatabase;
    this.readers.changed();
    this.setFlags();
  }

  get numItemsToSave(): number {
    return Number(this.mustFlush);
  }

  get numItemsToSaveThisBatch(): number {
    return Number(this.batch !== undefined);
  }

  prepareBatch(): void {
    if (this.mustFlush) this.batch = { ...this.inMemory! };
    this.mustFlush = false;
  }

  addBatchToTransaction(store: ClientDatabaseStore, add: (item: TransactionItem) => void): void {
    if (this.batch) add(store.builder.update({ _id: this.options.collectionName, newVal: this.batch as never }));
  }

  /** Only now may others count on the record. */
  afterCommit(): void {
    const written = this.batch;
    this.batch = undefined;
    if (!written || dequal(written, this.inDatabase)) return;
    this.inDatabase = written;
    this.noteChange();
  }

  private async load(): Promise<void> {
    const { collectionName, owner } = this.options;
    const record = await runJob(JobCategory.READING, `_loadSyncData.${collectionName}.${owner}`, () => this.read());
    assertValid(record);
    this.inDatabase = record;
    this.inMemory = record;
    this.readers.changed();
    this.setFlags();
    this.loadedFlag.set(true);
  }

  private async read(): Promise<SyncData> {
    const { collectionName } = this.options;
    const stores = await this.options.stores();
    if (!stores) return firstSyncData(collectionName, []);
    const stored = await stores.current.findOne(collectionName);
    if (stored) return stored as unknown as SyncData;
    const old = await stores.old.wherePropertyEquals("collectionName", collectionName);
    // Several windows may get here at once. All go on with the record that was first.
    await stores.current.insertIfAbsent(firstSyncData(collectionName, old as never) as never);
    return (await stores.current.findOne(collectionName)) as unknown as SyncData;
  }

  private noteChange(): void {
    this.needsBroadcast = true;
    this.readers.changed();
    this.setFlags();
  }

  /** The first sync has ended only when it would survive a restart. */
  private setFlags(): void {
    const { inDatabase, inMemory } = this;
    if (!inDatabase || !inMemory) return;
    this.isApplyingStagedChangesFlag.set(inDatabase.isApplyingStagedChanges || inMemory.isApplyingStagedChanges);
    const isFinished = inDatabase.lastServerFullBatchDoneTime > 0 && hasFinishedApplyingFirstChangeBatch(inDatabase);
    if (isFinished) setFirstSyncMarker(this.options.owner);
    this.finishedFirstSyncFlag.set(isFinished || !this.options.isSyncing);
  }
}

type OldSyncRow = Partial<SyncData>;

/** The first record of a collection, continuing where the rows of the older table stopped. */
function firstSyncData(collectionName: string, oldRows: OldSyncRow[]): SyncData {
  const largest = (field: "lastSync" | "lastServerTime" | "minDeletedDocsTime") =>
    Math.max(0, ...oldRows.map((row) => row[field] ?? 0));
  return {
    _id: collectionName,
    lastSync: largest("lastSync"),
    lastSyncFullBatchDoneTime: 0,
    lastServerTime: largest("lastServerTime"),
    lastServerFullBatchDoneTime: 0,
    minDeletedDocsTime: largest("minDeletedDocsTime") || currentTimeMs(),
    lastServerBatchFull: oldRows.length === 0 || oldRows.some((row) => Boolean(row.lastServerPaginationId)),
    isApplyingStagedChanges: false,
    hasStagedChangesToApply: false,
    finishedApplyingFirstChangeBatch: false,
    lastSyncKessaroVersion: AppVersion,
  };
}

function assertValid(record: SyncData): void {
  if (typeof record?.lastServerTime !== "number") {
    throw new Error(`Invalid lastServerTime ${record?.lastServerTime}`);
  }
}

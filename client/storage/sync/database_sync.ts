import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import type { Database } from "../documents/database.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { inBackground } from "../documents/in_background.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { waitUntilDoneRunningWindowReceivers } from "../locks/window_receivers.ts";
import type { BackendConnection } from "./backend_connection.ts";
import { CollectionSync, latestCompleteMoment } from "./collection_sync.ts";
import { runInitialBulkDownloadIfWorthIt } from "./first_download.ts";
import { onlineFlag } from "./online.ts";
import type { SyncClient } from "./sync_client.ts";
import { addToSyncHistoryGeneral } from "./sync_history.ts";

/** The start of a page has better things to do. */
const FIRST_SYNC_DELAY_MS = 10_000;
const MIN_TIME_BETWEEN_RESTARTS_MS = 1000;

/** When and in which order the collections of one knowledge base are exchanged with the backend. */
export class DatabaseSync {
  private readonly collections: CollectionSync[] = [];
  private readonly runningFlag = new WaitableFlag("isCurrentlySyncingFlagDatabase");
  private running?: Promise<void>;
  /** In the first run, and after one that failed: an upload that is refused must not keep back what others write. */
  private fetchesFirst = true;
  private readonly endedFirstRunFlag = new WaitableFlag("endedFirstSync");
  private lastRestart = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly database: Database,
    private readonly client: SyncClient,
    connection: BackendConnection,
  ) {
    setTimeout(() => this.syncInBackground("timeout"), FIRST_SYNC_DELAY_MS);
    connection.joinRoom(database.owner);
    connection.connectedEvent.addListener(() => this.syncAllOnFocusOrReFocusOrReconnect("connected"));
    connection.triggerEvent.addListener((owner) => owner === database.owner && this.syncInBackground("trigger"));
  }

  addCollection(collection: ClientCollection): CollectionSync {
    const sync: CollectionSync = new CollectionSync(collection, this.client, () =>
      inBackground(this.syncAfterEdit(sync)),
    );
    this.collections.push(sync);
    return sync;
  }

  /**
   * Resolves when everything that was written before the call has been sent, and everything of other devices is here. Without
   * `runAgain` it shares a run that is under way.
   */
  syncAll(runAgain: boolean, reason: string): Promise<void> {
    if (!runAgain && this.running) return this.running;
    this.running = this.runningFlag.runOneSimultaneously(() =>
      runJob(JobCategory.SYNC, `syncAll.${this.database.owner}`, { dontSetDatabaseErrors: true }, () =>
        this.exchangeAll(reason),
      ).finally(() => {
        this.endedFirstRunFlag.set(true);
        this.running = undefined;
      }),
    );
    return this.running;
  }

  /** The user looks at the application, or the network is back: whatever waits or hangs begins anew. */
  syncAllOnFocusOrReFocusOrReconnect(reason: string): void {
    if (performance.now() - this.lastRestart < MIN_TIME_BETWEEN_RESTARTS_MS) return;
    this.lastRestart = performance.now();
    addToSyncHistoryGeneral("cancelCurrentSyncOnReFocus", {
      time: currentTimeMs(),
      database: this.database.databaseName,
    });
    this.client.cancelAllCurrentSyncOnReFocus();
    for (const collection of this.collections) collection.stopWaiting();
    this.syncInBackground(reason);
  }

  async haveUnsyncedInformationAsync(): Promise<boolean> {
    await this.database.initializedDatabaseStoreFlag.waitUntilTrue();
    await waitUntilDoneRunningWindowReceivers();
    await getDatabaseCache().flushToDatabaseStore("haveUnsyncedInformationAsync", [this.database.owner]);
    for (const collection of this.collections) if (await collection.haveUnsyncedInformation()) return true;
    return false;
  }

  /** A failure is in the history and in the logs; the next occasion tries again. */
  private syncInBackground(reason: string): void {
    inBackground(this.syncAll(true, reason));
  }

  /** Edits that are made during the first run come too late for it. */
  private async syncAfterEdit(collection: CollectionSync): Promise<void> {
    await this.endedFirstRunFlag.waitUntilTrue();
    await collection.syncAfterEdit();
  }

  private async exchangeAll(reason: string): Promise<void> {
    await this.database.initializedDatabaseStoreFlag.waitUntilTrue();
    addToSyncHistoryGeneral("syncAll.start", { time: currentTimeMs(), database: this.database.databaseName, reason });
    if (this.fetchesFirst) {
      await onlineFlag.waitUntilTrue();
      await runInitialBulkDownloadIfWorthIt(this.database);
      // What others have written comes first, so that old texts of this device don't pass through theirs.
      await this.catchUp(currentTimeMs(), true);
    }
    this.fetchesFirst = true;
    await this.catchUp(await latestCompleteMoment(), false);
    this.fetchesFirst = false;
  }

  private async catchUp(time: number, dontSendDiffsOnlyFetch: boolean): Promise<void> {
    await onlineFlag.waitUntilTrue();
    const results = await Promise.allSettled(
      this.collections.map((collection) =>
        collection.ensureServerSyncedUpToCurrentTimestamp(time, { dontSendDiffsOnlyFetch }),
      ),
    );
    const failed = results.find((result) => result.status === "rejected");
    if (failed) throw failed.reason;
  }
}

import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import type { Database } from "../documents/database.ts";
import { inBackground } from "../documents/in_background.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import type { BackendConnection } from "./backend_connection.ts";
import { CollectionSync, latestCompleteMoment } from "./collection_sync.ts";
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
  private isFirstRun = true;
  private readonly endedFirstRunFlag = new WaitableFlag("endedFirstSync");
  private lastRestart = 0;

  constructor(
    private readonly database: Database,
    private readonly client: SyncClient,
    connection: BackendConnection,
  ) {
    setTimeout(() => this.syncInBackground("timeout"), FIRST_SYNC_DELAY_MS);
    connection.joinRoom(database.owner);
    connection.connectedEvent.addListener(() => this.restartSync("connected"));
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
  restartSync(reason: string): void {
    if (currentTimeMs() - this.lastRestart < MIN_TIME_BETWEEN_RESTARTS_MS) return;
    this.lastRestart = currentTimeMs();
    addToSyncHistoryGeneral("cancelCurrentSyncOnReFocus", {
      time: this.lastRestart,
      database: this.database.databaseName,
    });
    this.client.cancelAllCurrentSyncOnReFocus();
    for (const collection of this.collections) collection.stopWaiting();
    this.syncInBackground(reason);
  }

  async haveUnsyncedInformation(): Promise<boolean> {
    await this.database.initializedDatabaseStoreFlag.waitUntilTrue();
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
    // What others have written comes first, so that old texts of this device don't pass through theirs.
    if (this.isFirstRun) await this.catchUp(currentTimeMs(), true);
    await this.catchUp(await latestCompleteMoment(), false);
    this.isFirstRun = false;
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

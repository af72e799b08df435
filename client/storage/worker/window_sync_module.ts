import { ValueCell } from "#client/runtime/value_cell.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import type { MergedChanges } from "../documents/made_changes.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";
import { runWindowReceiver } from "../locks/window_receivers.ts";

export interface SyncMessage {
  /** Counts the writes of the heavy worker. What comes later on this channel belongs to later ones. */
  workerWriteBatchCounter: number;
  merged?: MergedChanges;
}

type SyncedCollection = Pick<ClientCollection, "owner" | "collectionName" | "applyMergedChanges">;

const modulesByKey = new Map<string, WindowSyncModule>();

/** The channel on which the heavy worker tells all windows how one collection of one knowledge base stands. */
export class WindowSyncModule {
  readonly windowSyncKey: string;
  /** In a window: up to which write of the heavy worker the collection is here. */
  readonly latestInformedBatch = new ValueCell(0);
  private readonly channel?: BroadcastChannel;
  /** Messages take effect in the order in which they came. */
  private lastReceived: Promise<void> = Promise.resolve();

  constructor(private readonly collection: SyncedCollection) {
    this.windowSyncKey = `sync.${collection.owner}.${collection.collectionName}`;
    if (!useHeavyWorker) return;
    modulesByKey.set(this.windowSyncKey, this);
    this.channel = new BroadcastChannel(this.windowSyncKey);
    if (!isWorker) this.channel.addEventListener("message", ({ data }) => this.onBroadcastChannelMessage(data));
  }

  /** In the heavy worker. */
  send(message: SyncMessage): void {
    this.channel?.postMessage(message);
  }

  private onBroadcastChannelMessage({ workerWriteBatchCounter, merged }: SyncMessage): void {
    const previous = this.lastReceived;
    this.lastReceived = runWindowReceiver(async () => {
      await previous;
      if (merged) await this.apply(merged);
      this.latestInformedBatch.set(workerWriteBatchCounter);
    });
  }

  private async apply(merged: MergedChanges): Promise<void> {
    try {
      await runJob(JobCategory.WINDOW_SYNCING, `applyMergedChanges.${this.windowSyncKey}`, () =>
        this.collection.applyMergedChanges(merged),
      );
    } catch {
      // The job has put this window into the database-error state: it no longer shows what the others do.
    }
  }
}

export function getWindowSyncModules(): ReadonlyMap<string, WindowSyncModule> {
  return modulesByKey;
}

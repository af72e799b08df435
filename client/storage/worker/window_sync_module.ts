import { ValueCell } from "#client/runtime/waiting/value_cell.ts";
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

/** Documents of the message that follows, with the same counter. A window reads each message in one task. */
interface DocumentsAhead {
  workerWriteBatchCounter: number;
  ahead: MergedChanges["documents"];
}

const DOCUMENTS_IN_A_MESSAGE = 2000;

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
  private sentAhead: DocumentsAhead[] = [];

  constructor(private readonly collection: SyncedCollection) {
    this.windowSyncKey = `sync.${collection.owner}.${collection.collectionName}`;
    if (!useHeavyWorker) return;
    modulesByKey.set(this.windowSyncKey, this);
    this.channel = new BroadcastChannel(this.windowSyncKey);
    if (!isWorker) this.channel.addEventListener("message", ({ data }) => this.onBroadcastChannelMessage(data));
  }

  /** In the heavy worker. */
  send({ workerWriteBatchCounter, merged }: SyncMessage): void {
    const post = (message: SyncMessage | DocumentsAhead) => this.channel?.postMessage(message);
    const documents = [...(merged?.documents ?? [])];
    while (documents.length > DOCUMENTS_IN_A_MESSAGE) {
      post({ workerWriteBatchCounter, ahead: documents.splice(0, DOCUMENTS_IN_A_MESSAGE) });
    }
    post({ workerWriteBatchCounter, merged: merged && { ...merged, documents } });
  }

  private onBroadcastChannelMessage(message: SyncMessage | DocumentsAhead): void {
    if ("ahead" in message) return void this.sentAhead.push(message);
    const { workerWriteBatchCounter, merged } = message;
    // Those with another counter come from a worker that has ended before it had told everything.
    const parts = this.sentAhead.splice(0).filter((part) => part.workerWriteBatchCounter === workerWriteBatchCounter);
    if (merged) merged.documents = [...parts.flatMap(({ ahead }) => ahead), ...merged.documents];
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

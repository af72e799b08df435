import { captureException } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import { hasDatabaseError } from "../jobs/database_error.ts";
import { clientId } from "../locks/client_id.ts";
import { surroundings } from "../locks/needs.ts";
import { ownsLocalStore } from "../locks/storage_mode.ts";
import { getNumOngoingWriteGuarantees, waitUntilFinishedAllWriteGuarantees } from "../locks/write_guarantee.ts";
import { getHeavyWorker, heavyWorkerReadyEvent } from "./heavy_worker_client.ts";
import { forgetKeptChanges, keepChanges, readKeptChanges } from "./kept_changes.ts";
import { WorkerGoneError } from "./shared_worker_client_linker.ts";
import { storedWindowBatch, type WindowBatch } from "./window_batches.ts";
import { allCollections } from "./worker_writes.ts";

/** What this window has handed over and the heavy worker has not stored yet, in order: a new worker gets all of it again. */
let unstored: HandOver[] = [];

/** In a window, when its last write ends: resolves when the heavy worker has all its changes. */
export async function handOverToWorker(name: string, options: { reloadAfterwards: boolean }): Promise<void> {
  // Without the write lock the worker could miss it. `keepUnstoredChanges` takes it.
  if (hasDatabaseError()) return;
  const madeChanges = takeAllMadeChanges();
  if (madeChanges.length > 0) {
    const handOver = new HandOver(name, madeChanges);
    unstored.push(handOver);
    handOver.send();
    await handOver.taken;
  }
  if (!options.reloadAfterwards) return;
  await storeHandOvers(name);
  surroundings().reloadPage(`afterWrite.${name}`, { force: true, alsoOtherWindows: true });
}

/** In a window: resolves when everything that it has changed until now is in the database. Never call it inside a write. */
export async function waitUntilChangesAreStored(reason: string): Promise<void> {
  await waitUntilFinishedAllWriteGuarantees(reason);
  await (ownsLocalStore ? getDatabaseCache().flushToDatabaseStore(reason) : storeHandOvers(reason));
}

/** Whether this window has changes that only memory holds. */
export function hasUnstoredChanges(): boolean {
  return unstored.length > 0 || getNumOngoingWriteGuarantees() > 0;
}

/**
 * For a window whose database has failed: puts aside what it has not stored, for the next page to hand over. Fails when the
 * browser cannot keep it either; then it exists in this page only.
 */
export async function keepUnstoredChanges(): Promise<void> {
  const madeChanges = takeAllMadeChanges();
  if (madeChanges.length > 0) unstored.push(new HandOver("kept", madeChanges));
  const all = unstored.flatMap((handOver) => handOver.madeChanges);
  if (all.length > 0) await keepChanges(clientId!, all);
}

/** Called once, when a window starts. */
export function startHandOvers(): void {
  void handOverKeptChanges();
  heavyWorkerReadyEvent.addListener(({ electionValue }) => {
    for (const handOver of unstored) if (handOver.takenBy?.electionValue !== electionValue) handOver.send();
  });
  Tracker.autorun(() => forgetStored(storedWindowBatch.get()), "storedWindowBatch");
}

class HandOver {
  takenBy?: WindowBatch;
  readonly taken: Promise<void>;
  private settle!: { resolve(): void; reject(error: unknown): void };

  constructor(
    private readonly name: string,
    readonly madeChanges: MadeChanges[],
  ) {
    this.taken = new Promise((resolve, reject) => {
      this.settle = { resolve, reject };
    });
  }

  /** May be called again: taking the same changes in twice gives the same documents. */
  async send(): Promise<void> {
    const worker = await getHeavyWorker();
    try {
      this.takenBy = await worker.sendUpdatesAfterWriteGuarantee(this.name, this.madeChanges);
      this.settle.resolve();
    } catch (error) {
      // The next worker gets it together with all that went before it.
      if (!(error instanceof WorkerGoneError)) this.settle.reject(error);
    }
  }
}

function takeAllMadeChanges(): MadeChanges[] {
  return [...allCollections()].flatMap((collection) => collection.takeMadeChanges(clientId!) ?? []);
}

async function handOverKeptChanges(): Promise<void> {
  try {
    const kept = await readKeptChanges();
    if (kept.length === 0) return;
    // What this page has written since its start is newer, so it goes once more after them.
    unstored = [...kept.map(({ madeChanges }) => new HandOver("kept", madeChanges)), ...unstored];
    for (const handOver of unstored) void handOver.send();
    await storeHandOvers("kept");
    await forgetKeptChanges(kept.map(({ key }) => key));
  } catch (error) {
    captureException(error);
  }
}

async function storeHandOvers(reason: string): Promise<void> {
  const waitedFor = new Set(unstored);
  while (unstored.some((handOver) => waitedFor.has(handOver))) {
    const worker = await getHeavyWorker();
    try {
      forgetStored(await worker.flushToDatabaseStore(reason));
    } catch (error) {
      if (!(error instanceof WorkerGoneError)) throw error;
    }
  }
}

function forgetStored(stored: WindowBatch | undefined): void {
  if (!stored) return;
  const isStored = ({ takenBy }: HandOver) =>
    takenBy?.electionValue === stored.electionValue && takenBy.number <= stored.number;
  unstored = unstored.filter((handOver) => !isStored(handOver));
}

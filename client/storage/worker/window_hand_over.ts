import { captureException } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { Database } from "../documents/database.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { inBackground } from "../documents/in_background.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { hasDatabaseError } from "../jobs/database_error.ts";
import { clientId, ownLockName } from "../locks/client_id.ts";
import { surroundings } from "../locks/needs.ts";
import { ownsLocalStore } from "../locks/storage_mode.ts";
import {
  getLongestWriteMs,
  getNumOngoingWriteGuarantees,
  waitUntilFinishedAllWriteGuarantees,
} from "../locks/write_guarantee.ts";
import { getOrCreateSQLiteDatabase } from "../sqlite/databases.ts";
import {
  askUntilAnswered,
  getHeavyWorker,
  heavyWorkerEndedEvent,
  heavyWorkerReadyEvent,
  notesMissingEvent,
} from "./heavy_worker_client.ts";
import { forgetOwnKeptChanges, keepChanges, leaveChanges, takeKeptChanges } from "./kept_changes.ts";
import { WorkerGoneError } from "./link/shared_worker_client_linker.ts";
import { onlyWindow, refusedChanges } from "./needs.ts";
import { type StoredBatch, storedWindowBatch, type WindowBatch } from "./window_batches.ts";
import { allCollections } from "./worker_writes.ts";

const LONGEST_RESTART_MS = 5000;
/** What people have written is on the disk within a second or two. */
const LONG_WAIT_MS = 10_000;

/** What this window has handed over and the heavy worker has not stored yet, in order: a new worker gets all of it again. */
let unstored: HandOver[] = [];
/** False until a worker has got all of `unstored`: a newer change must not reach it before those that it builds on. */
let isWorkerUpToDate = false;

/** In a window, when its last write ends: resolves when the heavy worker has all its changes. */
export async function handOverToWorker(name: string, options: { reloadAfterwards: boolean }): Promise<void> {
  // Without the write lock the worker could miss it. `keepUnstoredChanges` takes it.
  if (hasDatabaseError()) return;
  const madeChanges = takeAllMadeChanges();
  if (madeChanges.length > 0) await start(new HandOver(name, madeChanges));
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
  return unstored.length > 0 || getNumOngoingWriteGuarantees() > 0 || onlyWindow().hasUnstoredChanges();
}

/** Whether something that this window has changed still waits for the disk after a long time. */
export function areChangesWaitingLong(): boolean {
  const [oldest] = unstored;
  return Math.max(getLongestWriteMs(), oldest ? performance.now() - oldest.madeAt : 0) > LONG_WAIT_MS;
}

let isSomeKept = false;
let lastKept: HandOver | undefined;

/** Meanwhile the browser keeps them too: a reload or a crash would take what only memory holds. */
export async function keepWaitingChanges(): Promise<void> {
  const last = unstored.at(-1);
  // It has them already. To give it thousands again and again would take the time that storing them needs.
  if (!last || last === lastKept) return;
  isSomeKept = true;
  await keepUnstored(ownLockName);
}

/** Those of earlier pages are still kept. */
async function keepUnstored(heldBy?: string): Promise<void> {
  lastKept = unstored.at(-1);
  try {
    await keepChanges(
      unstored.flatMap((handOver) => handOver.madeChanges).filter(({ isLate }) => !isLate),
      heldBy,
    );
  } catch (error) {
    lastKept = undefined;
    throw error;
  }
}

/**
 * For a page that cannot wait for the database: puts aside what it has not stored, for the next page to hand over. Fails when
 * the browser cannot keep it either; then it exists in this page only.
 */
export async function keepUnstoredChanges(): Promise<void> {
  if (ownsLocalStore) return keepChanges(onlyWindow().unstoredChanges());
  const madeChanges = takeAllMadeChanges();
  // What the worker does not take is kept below.
  if (madeChanges.length > 0) start(new HandOver("kept", madeChanges)).catch(() => {});
  await keepUnstored();
}

/** Before a window reads a knowledge base: stores what earlier pages could not. */
export async function handOverKeptChanges(database: Database): Promise<void> {
  if (ownsLocalStore) return onlyWindow().follow(database);
  const handOverKept = async (kept: MadeChanges[]) => {
    const handOver = new HandOver(
      "kept",
      kept.map((changes) => ({ ...changes, isLate: true })),
    );
    const forget = () => {
      unstored = unstored.filter((other) => other !== handOver);
    };
    try {
      await start(handOver);
      const isStored = storeHandOvers("kept");
      inBackground(isStored);
      // During an import that takes until its end. What the worker has written meanwhile can be read all the same.
      const isReadable = getHeavyWorker().then((worker) => worker.loadNewTab(database.owner));
      await Promise.race([isStored, isReadable.catch(() => isStored)]);
    } catch (error) {
      // A worker that has failed with them is about to end, and refuses everything until then.
      forget();
      await anotherWorker();
      throw error;
    }
    if (!unstored.includes(handOver)) return;
    // Kept by this page from now on.
    handOver.madeChanges = handOver.madeChanges.map(({ isLate: _, ...changes }) => changes);
    isSomeKept = true;
    await keepUnstored(ownLockName);
  };
  // A full disk may keep it from being opened. The heavy worker would wait for that, and take in nothing of the others.
  const open = () => getOrCreateSQLiteDatabase(database.databaseName, "keptChanges");
  const taking = takeKeptChanges(database.owner, handOverKept, open);
  await taking.then((refused) => refused.length > 0 && refusedChanges().tell(refused), captureException);
}

function anotherWorker(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      stopListening();
      clearTimeout(timer);
      resolve();
    };
    const stopListening = heavyWorkerReadyEvent.addListener(end);
    const timer = setTimeout(end, LONGEST_RESTART_MS);
  });
}

/** Called once, when a window starts. */
export function startHandOvers(): void {
  heavyWorkerEndedEvent.addListener(() => {
    isWorkerUpToDate = false;
  });
  heavyWorkerReadyEvent.addListener(() => {
    isWorkerUpToDate = true;
    // All at once: else this window would be told of each state in between, and show older texts for a moment.
    if (unstored.length > 0) void send([...unstored], { isLate: true });
  });
  notesMissingEvent.addListener(leaveToBrowser);
  Tracker.autorun(() => forgetStored(storedWindowBatch.get()), "storedWindowBatch");
}

/** Each new worker would fail with them. */
function leaveToBrowser(owner: KnowledgeBaseId): void {
  const isOfIt = ({ knowledgeBaseId }: MadeChanges) => knowledgeBaseId === owner;
  const left = unstored.flatMap(({ madeChanges }) => madeChanges.filter(isOfIt));
  for (const handOver of unstored) {
    handOver.madeChanges = handOver.madeChanges.filter((changes) => !isOfIt(changes));
    if (handOver.madeChanges.length === 0) handOver.settle.resolve();
  }
  unstored = unstored.filter(({ madeChanges }) => madeChanges.length > 0);
  if (left.length > 0) leaveChanges(owner, left).catch(captureException);
}

class HandOver {
  readonly madeAt = performance.now();
  takenBy?: WindowBatch;
  settle!: { resolve(): void; reject(error: unknown): void };
  readonly taken = new Promise<void>((resolve, reject) => {
    this.settle = { resolve, reject };
  });

  constructor(
    readonly name: string,
    public madeChanges: MadeChanges[],
  ) {}
}

/** A long paste hands over what is done before it ends. */
export let lastHandOverAt = 0;

function start(handOver: HandOver): Promise<void> {
  lastHandOverAt = handOver.madeAt;
  unstored.push(handOver);
  if (isWorkerUpToDate) void send([handOver]);
  return handOver.taken;
}

/**
 * Taking the same changes in twice gives the same documents. `isLate`: other windows may have written since, and the worker
 * may have heard of that first.
 */
async function send(handOvers: HandOver[], options?: Pick<MadeChanges, "isLate">): Promise<void> {
  if (hasDatabaseError()) return;
  const worker = await getHeavyWorker();
  try {
    const madeChanges = handOvers.flatMap((handOver) => handOver.madeChanges).map((made) => ({ ...made, ...options }));
    const batch = await worker.sendUpdatesAfterWriteGuarantee(handOvers.at(-1)!.name, madeChanges);
    for (const handOver of handOvers) {
      handOver.takenBy = batch;
      handOver.settle.resolve();
    }
  } catch (error) {
    // The next worker gets them together with all that went before.
    if (!(error instanceof WorkerGoneError)) for (const { settle } of handOvers) settle.reject(error);
  }
}

function takeAllMadeChanges(): MadeChanges[] {
  return [...allCollections()].flatMap((collection) => collection.takeMadeChanges(clientId!) ?? []);
}

async function storeHandOvers(reason: string): Promise<void> {
  const waitedFor = new Set(unstored);
  const owners = [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.keys()];
  await Promise.all(unstored.map(({ taken }) => taken));
  // At least once: the worker may have written something for this window.
  do {
    forgetStored(await askUntilAnswered((worker) => worker.flushToDatabaseStore(reason, owners)));
  } while (unstored.some((handOver) => waitedFor.has(handOver)));
}

function forgetStored(stored: StoredBatch | undefined): void {
  if (!stored) return;
  const { electionValue, number, behind } = stored;
  for (const handOver of unstored) {
    const { takenBy } = handOver;
    if (takenBy?.electionValue !== electionValue) continue;
    // The rest may wait for its disk for hours. A new worker that got all of it again would undo what was written since.
    const rest = handOver.madeChanges.filter(
      ({ knowledgeBaseId }) => takenBy.number > (behind[knowledgeBaseId] ?? number),
    );
    // The browser keeps more than that.
    if (rest.length < handOver.madeChanges.length) lastKept = undefined;
    handOver.madeChanges = rest;
  }
  unstored = unstored.filter(({ madeChanges }) => madeChanges.length > 0);
  if (!isSomeKept || unstored.length > 0) return;
  isSomeKept = false;
  // Taken in twice, changes give the same documents.
  forgetOwnKeptChanges().catch(() => {});
}

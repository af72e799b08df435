import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type { SqliteServerStateRecord } from "#libs/shared/sqlite_wire.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { getAllRegisteredClientCollectionCaches } from "../documents/client_collection_cache.ts";
import { type Database, getDatabaseForOwner } from "../documents/database.ts";
import { FLUSH_DELAY_MS, getDatabaseCache } from "../documents/database_cache.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import { getDatabaseName } from "../ids/database_name.ts";
import { BROWSER_OWNER, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { OwnershipLevel } from "../ids/ownership.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { findClientIdFlag, ownLockName } from "../locks/client_id.ts";
import { finishConsumerJobs, runConsumersOf } from "../locks/consumer_runner.ts";
import { runWindowReceiver, waitUntilDoneRunningWindowReceivers } from "../locks/window_receivers.ts";
import { orUntilRefused } from "../sqlite/refused_writes.ts";
import { setSqliteServerState } from "../sqlite/server_state.ts";
import { type HeavyFunctionOptions, runHeavyFunctionHere } from "./heavy_functions.ts";
import { electionValue, waitUntilElected } from "./leader_election.ts";
import type { CommandHandlers, LinkerRef } from "./link/gigalink.ts";
import { noticeOtherWriters } from "./other_writers.ts";
import { rebroadcastAllTabSyncedReactiveVars } from "./tab_synced_reactive_var.ts";
import { type StoredBatch, storedWindowBatch, type WindowBatch, WindowBatches } from "./window_batches.ts";
import { takeWorkerFacts, type WorkerFacts } from "./worker_facts.ts";
import { announceWorkerWrites, broadcastMergedChanges, getWorkerWriteBatchCounter } from "./worker_writes.ts";

const IMPORT_POLL_MS = 100;

const windowBatches = new WindowBatches();
const storing = new WaitableFlag("storeWindowBatches");
let stored: StoredBatch = { electionValue, number: 0, behind: {} };
const flushTimer = new NamedTimer("storeWindowBatches", storeInBackground, FLUSH_DELAY_MS);
/** Hand-overs are taken in one after the other: no window is told of half of one. */
const receiving = new WaitableFlag("receivingHandOvers");

/** The job that writes puts this worker into the database-error state when it fails, and with that ends it. */
function storeInBackground(): void {
  storeWindowBatches("windowBatches").catch(() => {});
}

/** Those that are not taken in yet. */
let waitingBatches = 0;
/** A window that writes thousands of notes one by one would keep the others from drawing: they hear of many at once. */
const LONGEST_UNTOLD_MS = 20;
const untold = new Set<ClientCollection>();
let toldAt = 0;

function tellWindows(): void {
  if (untold.size === 0) return;
  broadcastMergedChanges(untold);
  untold.clear();
  toldAt = Date.now();
}

/** What windows can ask of the heavy worker before it serves. */
const preparingCommands = {
  async initialize(_window: LinkerRef, facts: WorkerFacts, sqliteServer: SqliteServerStateRecord | undefined) {
    takeWorkerFacts(facts);
    if (sqliteServer) setSqliteServerState(sqliteServer);
    // A window that gets the lock takes it for the end of this worker, so we have to hold it first.
    await findClientIdFlag.waitUntilTrue();
    return { lifeLock: ownLockName };
  },

  setWorkerFacts(_window: LinkerRef, facts: WorkerFacts): void {
    takeWorkerFacts(facts);
  },

  /** Every restart of the server gives it another port. */
  setSqliteServerState(_window: LinkerRef, state: SqliteServerStateRecord): void {
    setSqliteServerState(state);
  },
};

const servingCommands = {
  /** Answers as soon as the changes are on their way into the collections: the window then gives its write lock back. */
  async sendUpdatesAfterWriteGuarantee(_window: LinkerRef, name: string, madeChanges: MadeChanges[]) {
    const batch = windowBatches.begin();
    waitingBatches++;
    const found = Promise.all(madeChanges.map((made) => findCollection(made.knowledgeBaseId, made.collectionName)));
    const takeIn = async () => {
      // Its window hears that it was refused. Those of the others must not wait for it.
      const collections = await found.catch(() => []);
      await runJob(JobCategory.WINDOW_SYNCING, `receivedMadeChanges.${name}`, () =>
        Promise.all(collections.map((collection, index) => collection.applyMadeChanges(madeChanges[index]!))),
      );
      for (const collection of collections) untold.add(collection);
      if (waitingBatches === 1 || Date.now() - toldAt > LONGEST_UNTOLD_MS) tellWindows();
      windowBatches.markProcessed(batch);
      if (collections.some(({ database }) => database.isDatabaseStoreQueueTooFull())) storeInBackground();
      else flushTimer.startIfNotRunning();
    };
    // The job has reported a failure.
    runWindowReceiver(() => receiving.withLock(takeIn))
      .catch(() => {})
      .finally(() => {
        waitingBatches--;
        if (waitingBatches === 0) tellWindows();
      });
    await found;
    return batch;
  },

  /**
   * Brings the database level with what this worker holds, for a window that is about to read it. Answers whether that will read
   * what an import has written so far.
   */
  loadNewTab(_window: LinkerRef, owner: KnowledgeBaseId) {
    return runJob(JobCategory.WORKER, "loadNewTab", async (setDebugState) => {
      rebroadcastAllTabSyncedReactiveVars();
      await noticeOtherWriters([getDatabaseName(owner)]);
      setDebugState("1");
      await waitUntilDoneRunningWindowReceivers();
      setDebugState("2");
      const isWritten = getDatabaseCache().flushToDatabaseStore("loadNewTab", [owner]);
      // A full disk would keep the window waiting until somebody makes room.
      await orUntilRefused(getDatabaseName(owner), isWritten);
      setDebugState("3");
      tellOfUnstored(owner);
      return { electionValue, isImporting: getDatabaseForOwner(owner)?.isImporting ?? false };
    });
  },

  /** Resolves when everything that windows had handed over for these knowledge bases is in the database. */
  async flushToDatabaseStore(_window: LinkerRef, reason: string, owners: KnowledgeBaseId[]): Promise<StoredBatch> {
    await waitUntilDoneRunningWindowReceivers();
    return storeAll(reason, owners);
  },

  async runHeavyWorkerFunctionAndWaitForWrites(
    _window: LinkerRef,
    name: string,
    args: unknown[],
    options: HeavyFunctionOptions = {},
  ) {
    // It may be about what its window has just written.
    if (!options.atOnce) await receiving.withLock(() => {});
    const result = await runHeavyFunctionHere(name, args);
    // No window could hand these writes over again if this worker ends: until they are stored, the call has not succeeded.
    if (options.waitForWorkerWrites && !options.writesCanBeRepeated) {
      // Nearly all name the knowledge base that they write to.
      const owners = args.filter((arg) => getDatabaseCache().knowledgeBaseIdToDatabaseMap.has(arg as KnowledgeBaseId));
      await storeAll(name, owners.length > 0 ? (owners as KnowledgeBaseId[]) : undefined);
    }
    return { result, workerWriteBatchCounter: getWorkerWriteBatchCounter() };
  },

  finishConsumerJobs: (_window: LinkerRef, owners: KnowledgeBaseId[]) => finishConsumerJobs(owners),
  runConsumersOf: (_window: LinkerRef, owner: KnowledgeBaseId) => runConsumersOf(owner),

  announceWorkerWrites(_window: LinkerRef, keys: string[]) {
    tellWindows();
    return announceWorkerWrites(keys);
  },
};

/** What windows can ask of the heavy worker. Modules that live there too bring further commands. */
export const HeavyWorkerRuntime = { ...preparingCommands, ...servingCommands };
export type HeavyWorkerCommands = typeof HeavyWorkerRuntime;

/** The table of handlers: all but the first few wait until this worker has won the election. */
export function makeCommandHandlers(further: CommandHandlers): CommandHandlers {
  const serving = Object.entries({ ...servingCommands, ...further } as CommandHandlers).map(([name, handler]) => [
    name,
    async (window: LinkerRef, ...args: unknown[]) => {
      await waitUntilElected();
      return handler(window, ...args);
    },
  ]);
  return { ...preparingCommands, ...Object.fromEntries(serving) };
}

/** What the window that opens will not find in the database. */
function tellOfUnstored(owner: KnowledgeBaseId): void {
  const collections = getDatabaseForOwner(owner)?.collections ?? [];
  for (const collection of collections) collection.broadcastUnstored();
  broadcastMergedChanges(collections);
}

/** The collection of a knowledge base, which this worker opens if nobody has asked for it yet. */
export async function findCollection(owner: KnowledgeBaseId, name: string): Promise<ClientCollection> {
  const existing = getDatabaseForOwner(owner)?.getCollectionByName(name);
  if (existing) return existing;
  const cache = getAllRegisteredClientCollectionCaches().find(({ collectionName, ownershipLevel }) => {
    return collectionName === name && (ownershipLevel === OwnershipLevel.BROWSER) === (owner === BROWSER_OWNER);
  });
  cache?.getOrCreateClientCollectionIfNotInProgress(owner);
  const collection = getDatabaseForOwner(owner)?.getCollectionByName(name);
  if (!collection) throw new Error("Collection not found");
  return collection;
}

/** Waits for the disks of these knowledge bases, or of all. */
async function storeAll(reason: string, owners?: readonly KnowledgeBaseId[]): Promise<StoredBatch> {
  for (;;) {
    const stored = await storeWindowBatches(reason);
    if (!Object.keys(stored.behind).some((owner) => owners?.includes(owner) ?? true)) return stored;
    await getDatabaseCache().flushToDatabaseStore(reason, owners);
  }
}

/**
 * Calls that come during a run share the next one, which covers what they ask for. Nobody waits here for a disk that takes
 * nothing: the notes of the others would wait too.
 */
function storeWindowBatches(reason: string): Promise<StoredBatch> {
  return storing.runOneSimultaneously(async () => {
    let batch: WindowBatch;
    do {
      // What is written during an import is undone with it if it fails.
      while (isImporting()) await sleep(IMPORT_POLL_MS);
      batch = windowBatches.processedUpTo;
      await getDatabaseCache().flushToDatabaseStore(reason, []);
    } while (isImporting());
    const behind = [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()].filter(({ isBehind }) => isBehind);
    const numberOf = ({ owner }: Database) => [owner, stored.behind[owner] ?? stored.number];
    stored = { ...batch, behind: Object.fromEntries(behind.map(numberOf)) };
    storedWindowBatch.set(stored);
    // Its windows are to hear when the disk has taken it.
    if (behind.length > 0) flushTimer.startIfNotRunning();
    return stored;
  });
}

function isImporting(): boolean {
  return [...getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()].some((database) => database.isImporting);
}

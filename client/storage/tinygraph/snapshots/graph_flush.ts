import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { getOrCreateDatabaseForOwner } from "../../documents/database.ts";
import { getDatabaseCache } from "../../documents/database_cache.ts";
import { hasDatabaseError } from "../../jobs/database_error.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import { registerOnNextWriteGuaranteeEndsCallback, writeGuarantee } from "../../locks/write_guarantee.ts";
import { storageRole } from "../../needs.ts";
import type { GraphSnapshot, TinyGraph } from "../tiny_graph.ts";
import { getTinyGraphMetadata, setTinyGraphMetadataValues } from "./metadata.ts";
import { canStoreSnapshots } from "./snapshot_store.ts";
import { storeSnapshot } from "./stored_snapshots.ts";

const FLUSH_INTERVAL_MS = 60_000;
/** Some snapshots are never stored, for want of room. */
const KEPT_TIMES = 50;

/** Stores the graph a minute after it first needs it, and after each long import, in the thread that owns the local store. Answers the end of that. */
export function startPeriodicFlush(graph: TinyGraph): () => void {
  if (!storageRole().ownsLocalStore || !canStoreSnapshots) return () => {};
  const timer = new NamedTimer(
    `flushTinyGraph-${graph.knowledgeBaseId}`,
    async () => {
      // The job has reported it, and the next round tries again.
      await flushTinyGraph(graph).catch(() => {});
      if (graph.needToFlush()) timer.startIfNotRunning();
    },
    FLUSH_INTERVAL_MS,
  );
  const listeners = [
    graph.onNeedsFlush(() => timer.startIfNotRunning()),
    // Otherwise a start before that minute is over would read again all that was imported.
    getOrCreateDatabaseForOwner(graph.knowledgeBaseId).importedEvent.addListener(
      () => void flushTinyGraph(graph).catch(() => {}),
    ),
  ];
  return () => {
    for (const stopListening of listeners) stopListening();
    timer.cancel();
  };
}

/**
 * Stores a snapshot of the graph. The documents go first, then the time up to which both are complete, then the snapshot:
 * whenever the process dies, no stored snapshot knows more than the documents do.
 */
export async function flushTinyGraph(graph: TinyGraph): Promise<void> {
  if (!storageRole().ownsLocalStore) throw new Error("Only flushTinyGraph in the worker");
  if (!canStoreSnapshots) return;
  await graph.waitUntilLoaded();
  // Without a new snapshot the next start only takes longer.
  await runJob(JobCategory.GRAPH, "flushTinyGraph", { dontSetDatabaseErrors: true }, async () => {
    const { flushTime, snapshot } = await atQuietMoment(() => {
      const flushTime = timeOfNextWrites(graph);
      graph.setLastFlushedTime(flushTime);
      return { flushTime, snapshot: graph.needToFlush() && !hasDatabaseError() ? graph.snapshot() : undefined };
    });
    await withLock(`flushTinyGraphLock.${graph.knowledgeBaseId}`, () => store(graph, flushTime, snapshot));
  });
}

/** Every write that the graph does not know by now has this time or a later one. */
export function timeOfNextWrites(graph: TinyGraph): number {
  return getOrCreateDatabaseForOwner(graph.knowledgeBaseId).storeClock.seal();
}

async function store(graph: TinyGraph, flushTime: number, snapshot: GraphSnapshot | undefined): Promise<void> {
  // What an import has written may yet be undone.
  if (hasDatabaseError() || getOrCreateDatabaseForOwner(graph.knowledgeBaseId).isImporting) return;
  await getDatabaseCache().flushToDatabaseStore("tiny_graph_cache.flushTinyGraph", [graph.knowledgeBaseId]);
  const times: Parameters<typeof setTinyGraphMetadataValues>[1] = { lastFlushedTime: String(flushTime) };
  if (snapshot) {
    const { snapshotTimes } = await getTinyGraphMetadata(graph.knowledgeBaseId);
    times.snapshotTimes = [...(snapshotTimes?.split(",") ?? []), flushTime].slice(-KEPT_TIMES).join();
  }
  await setTinyGraphMetadataValues(graph.knowledgeBaseId, times);
  if (snapshot && !hasDatabaseError()) await storeSnapshot(graph, snapshot);
}

/** Runs the function when no write is half done. */
async function atQuietMoment<T>(run: () => T): Promise<T> {
  const result = new Promise<T>((resolve, reject) => {
    registerOnNextWriteGuaranteeEndsCallback(() => {
      try {
        resolve(run());
      } catch (error) {
        reject(error);
      }
    });
  });
  await writeGuarantee("acquireWriteLock", () => {});
  return result;
}

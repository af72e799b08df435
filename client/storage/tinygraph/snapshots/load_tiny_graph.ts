import { captureException } from "#client/diagnostics/error_reporter.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import type { ClientCollection } from "../../documents/client_collection.ts";
import { getCardCollection, getZibCollection } from "../../documents/collection_accessors.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import { storageRole } from "../../needs.ts";
import { recreateTinyGraph } from "../graph_rebuild.ts";
import { cardReader } from "../needs.ts";
import type { TinyGraph } from "../tiny_graph.ts";
import { flushTinyGraph } from "./graph_flush.ts";
import { claimTinyGraphMetadataValue, getTinyGraphMetadata, setTinyGraphMetadataValues } from "./metadata.ts";
import { leaveTinyGraphMigrationPage, setTinyGraphMigrationProgress } from "./migration_progress.ts";
import { restoreSnapshot, rotateBackups } from "./stored_snapshots.ts";
import { restoreFromWorker } from "./worker_graph.ts";

/** How much of the work the Zibs are; cards are the rest. */
const SHARE_OF_ZIBS = 0.75;

/**
 * Brings the graph of a stored knowledge base to life: from its last snapshot, and from the documents that have changed since,
 * or from all of them if there is no snapshot.
 */
export async function loadTinyGraph(graph: TinyGraph): Promise<void> {
  // The collection that asks is still being made.
  await sleep(0);
  const { knowledgeBaseId } = graph;
  const zibs = getZibCollection(knowledgeBaseId) as ClientCollection;
  // A program that only knows notes makes no cards.
  const cards = cardReader.slot.value ? (getCardCollection(knowledgeBaseId) as ClientCollection) : undefined;
  const collections = cards ? [zibs, cards] : [zibs];
  for (const collection of collections) {
    await collection.getTinyGraphLinker();
    // By then the heavy worker has stored whatever this window will not be told of.
    await collection.createdDatabaseStoreOrNotPersistentFlag.waitUntilTrue();
  }
  const hasChanged = await runJob(JobCategory.GRAPH, `runInnerLoadTinyGraph-${knowledgeBaseId}`, () =>
    writeGuarantee("innerLoadTinyGraph", { skipTinyGraphLoad: true, skipWindowSyncBlock: true }, () =>
      load(graph, collections),
    ),
  );
  leaveTinyGraphMigrationPage();
  // The job has reported it. Without a snapshot the next start only takes longer.
  if (hasChanged && storageRole().ownsLocalStore) void flushTinyGraph(graph).catch(() => {});
}

/** The comparison loads only when another version of the application was here before. */
async function wasLoadedByNewerVersion(highest: string | undefined): Promise<boolean> {
  return highest !== undefined && highest !== AppVersion && (await import("semver")).lt(AppVersion, highest);
}

/** Answers whether the graph should be stored again. */
async function load(graph: TinyGraph, collections: ClientCollection[]): Promise<boolean> {
  const { knowledgeBaseId } = graph;
  const metadata = await getTinyGraphMetadata(knowledgeBaseId);
  if (await wasLoadedByNewerVersion(metadata.highestLoadedVersion)) {
    await recreateTinyGraph("Need to reload to downgrade.", knowledgeBaseId);
    throw new Error("Need to reload to downgrade.");
  }
  // Windows and the heavy worker may all come here first.
  const newStorageId = String(Math.random()).slice(2);
  graph.storageID =
    metadata.storageID ?? (await claimTinyGraphMetadataValue(knowledgeBaseId, "storageID", newStorageId));

  let mustBuild = metadata.migrated !== "true";
  if (!mustBuild) {
    const snapshot = await restoreSnapshot(graph, {
      flushTime: Number(metadata.lastFlushedTime ?? 0),
      snapshotTimes: metadata.snapshotTimes?.split(",").map(Number),
    });
    if (snapshot && storageRole().ownsLocalStore) void rotateBackups(graph, snapshot).catch(captureException);
  }
  if (storageRole().ownsLocalStore) {
    const flushTime = Math.max(graph.getLastFlushedTime(), Number(metadata.lastFlushedTime ?? 0));
    collections[0]!.database.storeClock.sealUpTo(flushTime - 1);
  }
  const isEmpty = graph.getLastFlushedTime() === 0;
  if (isEmpty && !storageRole().ownsLocalStore && (await restoreFromWorker(graph))) mustBuild = false;
  if (!mustBuild) {
    await Promise.all([
      graph.zibIdToNumberIdMapper.loadMissingIds((id) => graph.ensureCapacityUpToZibNumberId(id)),
      graph.cardIdToNumberIdMapper.loadMissingIds((id) => graph.ensureCapacityUpToCardNumberId(id)),
    ]);
  }

  let hasChanged = mustBuild;
  for (const [index, collection] of collections.entries()) {
    const base = index === 0 ? 0 : SHARE_OF_ZIBS;
    const share = index === 0 ? SHARE_OF_ZIBS : 1 - SHARE_OF_ZIBS;
    const hadMuchToLoad = await collection.loadTinyGraph(mustBuild, (progress) =>
      setTinyGraphMigrationProgress(base + progress * share),
    );
    hasChanged ||= hadMuchToLoad;
  }
  graph.freeForgottenIds();
  // A first load meets every id. Documents in memory rely on the ids that they name.
  if (collections.every((collection) => collection.ReactiveStore.docs.size === 0)) {
    graph.zibIdToNumberIdMapper.forgetStoredIds();
    graph.cardIdToNumberIdMapper.forgetStoredIds();
  }

  graph.hasLoaded.set(true);
  for (const collection of collections) collection.markTinyGraphFinishedLoading();
  if (mustBuild) {
    await setTinyGraphMetadataValues(knowledgeBaseId, { migrated: "true", highestLoadedVersion: AppVersion });
  }
  return hasChanged || graph.needToFlush();
}

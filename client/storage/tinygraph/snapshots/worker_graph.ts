import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getDatabaseCache } from "../../documents/database_cache.ts";
import { getDatabaseName } from "../../ids/database_name.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { orUntilRefused } from "../../sqlite/refused_writes.ts";
import { registerHeavyFunction } from "../../worker/heavy_functions.ts";
import { readSnapshot, writeSnapshot } from "../core/snapshot.ts";
import { loadedGraph } from "../numbers/heavy_worker_ids.ts";
import type { TinyGraph } from "../tiny_graph.ts";
import { BlobStreamReader } from "./blob_reader.ts";
import { timeOfNextWrites } from "./graph_flush.ts";
import { showTinyGraphMigrationPage } from "./migration_progress.ts";

/** A wait shorter than this needs no explanation. */
const UNNOTICED_MS = 500;

const copyTinyGraphInWorker = registerHeavyFunction<[KnowledgeBaseId], Blob>("copyTinyGraph", {
  mayRepeat: true,
  atOnce: true,
});

/**
 * For a window that finds no snapshot: the heavy worker reads all documents anyway, and reading them twice at once takes
 * more than twice as long. Answers whether the graph is there now.
 */
export async function restoreFromWorker(graph: TinyGraph): Promise<boolean> {
  const timer = setTimeout(() => showTinyGraphMigrationPage("the heavy worker builds the graph"), UNNOTICED_MS);
  try {
    const copy = await copyTinyGraphInWorker(graph.knowledgeBaseId);
    const content = await readSnapshot(new BlobStreamReader(copy));
    if (content) graph.restore(content.graph, content.flushTime);
    return content !== undefined;
  } catch (error) {
    captureException(error);
    return false;
  } finally {
    clearTimeout(timer);
  }
}

/**
 * In the heavy worker. The calling window is told of every later change, and finds in the local store what the copy knows
 * only by number.
 */
export async function copyTinyGraph(owner: KnowledgeBaseId): Promise<Blob> {
  const graph = await loadedGraph(owner);
  const copy = new Blob(writeSnapshot(graph.graph, timeOfNextWrites(graph)));
  // What a full disk does not take, the window is told of.
  await orUntilRefused(getDatabaseName(owner), getDatabaseCache().flushToDatabaseStore("copyTinyGraph", [owner]));
  return copy;
}

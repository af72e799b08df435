import { provide } from "#libs/shared/service.ts";
import type { DocumentCollection } from "../documents/document_collection.ts";
import { CURRENT_KNOWLEDGE_BASE, type KnowledgeBaseId, resolveKnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { graphIndexes } from "../locks/needs.ts";
import { graphMigration } from "../needs.ts";
import { recreateTinyGraph } from "./graph_rebuild.ts";
import { CardNumberIdMapper, ZibNumberIdMapper } from "./numbers/number_id_mapper.ts";
import { startPeriodicFlush } from "./snapshots/graph_flush.ts";
import { loadTinyGraph } from "./snapshots/load_tiny_graph.ts";
import { setTinyGraphMigrationProgress, showTinyGraphMigrationPage } from "./snapshots/migration_progress.ts";
import { TinyGraph } from "./tiny_graph.ts";

type LinkedCollection = DocumentCollection & { readonly hasDatabaseStore: boolean };

interface Entry {
  graph: TinyGraph;
  loading: Promise<void>;
  stopFlushing: () => void;
}

/** The graphs of this window or worker. */
const entries = new Map<KnowledgeBaseId, Entry>();

/** For the Zib collection of any knowledge base: ties it to the graph, which it makes if need be. */
export function createZibLinker(collection: LinkedCollection): ZibNumberIdMapper {
  const graph = getOrCreateTinyGraphForKBProtectedOnlyForClientCollection(
    collection.owner,
    collection.hasDatabaseStore,
  );
  graph.zibIdToNumberIdMapper.setCollection(collection);
  return new ZibNumberIdMapper(graph, collection);
}

export function createCardLinker(collection: LinkedCollection): CardNumberIdMapper {
  const graph = getOrCreateTinyGraphForKBProtectedOnlyForClientCollection(
    collection.owner,
    collection.hasDatabaseStore,
  );
  graph.cardIdToNumberIdMapper.setCollection(collection);
  return new CardNumberIdMapper(graph, collection);
}

/** Only collections make graphs: a graph without its collections would never load. */
function getOrCreateTinyGraphForKBProtectedOnlyForClientCollection(
  knowledgeBaseId: KnowledgeBaseId,
  useSQL: boolean,
): TinyGraph {
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  const existing = entries.get(id);
  if (existing) return existing.graph;
  const graph = new TinyGraph(id, useSQL);
  graph.requestRebuild = (reason) => void recreateTinyGraph(reason, id);
  if (!useSQL) graph.hasLoaded.set(true);
  const loading = useSQL ? loadTinyGraph(graph) : Promise.resolve();
  entries.set(id, { graph, loading, stopFlushing: useSQL ? startPeriodicFlush(graph) : () => {} });
  return graph;
}

export function getTinygraphForCurrentKB(knowledgeBaseId: KnowledgeBaseId = CURRENT_KNOWLEDGE_BASE): TinyGraph {
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  const entry = entries.get(id);
  if (!entry) throw new Error(`Cannot get graph for ${id}`);
  return entry.graph;
}

export function hasTinyGraphForKB(knowledgeBaseId: KnowledgeBaseId): boolean {
  return entries.has(resolveKnowledgeBaseId(knowledgeBaseId));
}

export function removeTinyGraphForKBFromCache(knowledgeBaseId: KnowledgeBaseId): void {
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  entries.get(id)?.stopFlushing();
  entries.delete(id);
}

/** Resolves when every graph that was asked for until now has loaded. */
export async function waitUntilAllTinyGraphLoaded(): Promise<void> {
  await Promise.all([...entries.values()].map((entry) => entry.loading));
}

export function getTinyGraphCacheDebugState() {
  const graphs = [...entries.values()].map((entry) => entry.graph);
  return {
    loadedFlags: graphs.map((graph) => [graph.knowledgeBaseId, graph.hasLoaded] as const),
    startedLoading: [...entries.keys()],
    hasTinyGraph: [...entries.keys()],
    createLockTriggered: false,
  };
}

provide(graphIndexes, { waitUntilAllTinyGraphLoaded });
provide(graphMigration, { show: showTinyGraphMigrationPage, reportProgress: setTinyGraphMigrationProgress });

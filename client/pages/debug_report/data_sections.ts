/*
 * Tells in numbers what a knowledge base holds and what still waits. The two graph functions read
 * what is in memory and answer at once. collectionsState asks the database and is therefore
 * asynchronous; it joins the row counts with the state of the sync.
 */
import type { DebugLines } from "#client/diagnostics/debug_report/report_format.ts";
import { countFetchedRelations } from "#client/model/zib/lazy_relations.ts";
import { getDatabaseForOwner } from "#client/storage/documents/database.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { sql } from "#client/storage/sqlite/sql.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { countUnsent } from "#client/storage/sync/uploads.ts";
import { NodeStatus } from "#client/storage/tinygraph/core/node_ids.ts";
import {
  getTinyGraphCacheDebugState,
  getTinygraphForCurrentKB,
  hasTinyGraphForKB,
} from "#client/storage/tinygraph/tiny_graph_cache.ts";

/**
 * The mark appears above this number only: 50 waiting notes have none, 51 have it.
 */
const MANY_PENDING = 50;

export function graphState(owner: KnowledgeBaseId): DebugLines {
  // Asked before the graph is fetched, so the fetch below runs only for an owner that has one.
  if (!hasTinyGraphForKB(owner)) return "Graph not found";
  const graph = getTinygraphForCurrentKB(owner);
  const { zibs, cards, links } = graph.graph;
  // Gives three lines for a kind of node, one for each status. Notes and cards go through it
  // alike, as cards.ids counts in the same way as zibs.
  const counts = (name: string, ids: typeof zibs) => [
    `Num present ${name} ${ids.count(NodeStatus.PRESENT)}`,
    `Num missing ${name} ${ids.count(NodeStatus.MISSING)}`,
    `Num hole ${name} ${ids.count(NodeStatus.HOLE)}`,
  ];
  return [
    `TG Loaded: ${graph.hasLoaded.triggered}`,
    ...counts("zib", zibs),
    ...counts("cards", cards.ids),
    `Num links ${links.count}`,
    `Last flushed: ${graph.getLastFlushedTime()}`,
  ];
}

export function graphCacheState(): DebugLines {
  const { loadedFlags, startedLoading } = getTinyGraphCacheDebugState();
  return [
    ...loadedFlags.map(([owner, flag]) => `TG Loaded For KB ${owner}: ${flag.triggered}`),
    `Started Loading TG: ${startedLoading.join(", ")}`,
  ];
}

/** Counts only: how much is stored, waits for the search index, and waits to be sent. */
export async function collectionsState(owner: KnowledgeBaseId): Promise<DebugLines> {
  // SQL takes no table name as a bound value, so each table has a whole statement of its own, and
  // the type admits no others.
  const count = async (table: "quanta" | "cards" | "search_pending") => {
    const statements = {
      quanta: sql`SELECT COUNT(*) AS count FROM quanta`,
      cards: sql`SELECT COUNT(*) AS count FROM cards`,
      search_pending: sql`SELECT COUNT(*) AS count FROM search_pending`,
    };
    const [row] = await execQuery<{ count: number }>(owner, statements[table]);
    return row?.count ?? 0;
  };
  // The three counts are independent of each other and are started together.
  const [notes, cards, pending] = await Promise.all([count("quanta"), count("cards"), count("search_pending")]);
  const sync = syncStatusOf(owner);
  // An owner without an open database gives an empty list. Collections that are not synced have
  // nothing to send and are left out.
  const synced = getDatabaseForOwner(owner)?.collections.filter(({ enableSyncing }) => enableSyncing) ?? [];
  // As the database has it: what the sync says of itself is from its last success.
  const toBeSent = (sync ? synced : []).map(async (collection) => {
    // The count needs the state of the sync, so that is loaded first. Here a single unsent change
    // is enough for the mark.
    const unsent = await countUnsent(collection, await collection.syncState.ensureLoaded());
    return `Changes to be sent of ${collection.collectionName}: ${unsent}${unsent > 0 ? " 🚨" : ""}`;
  });
  // Without a sync status toBeSent is empty, so the report says "only on this computer" and adds
  // no lines about sending.
  return [
    `Notes: ${notes}`,
    `Cards: ${cards}`,
    `Notes that the search index waits for: ${pending}${pending > MANY_PENDING ? " 🚨" : ""}`,
    ...Object.entries(countFetchedRelations()).map(([name, fetched]) => `${name}: ${fetched}`),
    `Sync: ${sync ? JSON.stringify(sync) : "only on this computer"}`,
    ...(await Promise.all(toBeSent)),
  ];
}

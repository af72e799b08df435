import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { workerLife } from "../jobs/needs.ts";
import { missingIdsTableOf } from "../local_store/schema.ts";
import { surroundings } from "../locks/needs.ts";
import { isWorker } from "../locks/storage_mode.ts";
import { storageRole } from "../needs.ts";
import { execQueries } from "../sqlite/databases.ts";
import { sql } from "../sqlite/sql.ts";
import { registerHeavyFunction } from "../worker/heavy_functions.ts";
import { deleteAllTinyGraphBlobs } from "./snapshots/snapshot_store.ts";

let isRequested = false;

/** Runs `forgetStoredGraph` below. */
const forgetStoredGraphInWorker = registerHeavyFunction<[string, KnowledgeBaseId], void>("forgetStoredTinyGraph", {
  mayRepeat: true,
  atOnce: true,
});

/**
 * Throws away what is stored of a graph that turned out wrong, and reloads: the next start builds it from the documents.
 * Once for each page.
 */
export async function recreateTinyGraph(reason: string, knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  if (isRequested) return;
  isRequested = true;
  console.trace("recreateTinyGraph", reason);
  addPersistedLog("tinygraph", "recreateTinyGraph", { reason, knowledgeBaseId });
  await (storageRole().ownsLocalStore ? forgetStoredGraph : forgetStoredGraphInWorker)(reason, knowledgeBaseId);
  if (!isWorker) surroundings().reloadPage("rebuildTG", { force: true });
}

/**
 * Where the local store is owned. The heavy worker ends with it: it would go on giving out the old numbers and store them
 * over the new ones. So would the windows, which load anew.
 */
export async function forgetStoredGraph(reason: string, knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  const tables = ["tiny_graph_metadata", missingIdsTableOf("quanta"), missingIdsTableOf("cards")];
  await execQueries(
    knowledgeBaseId,
    tables.map((table) => sql`DELETE FROM ${sql.raw(table)}`),
  );
  await deleteAllTinyGraphBlobs();
  if (!isWorker) return;
  refreshOtherTabs("rebuildTG");
  workerLife().restartHeavyWorker(reason, { restartSource: "recreateTinyGraph" });
}

/** For support: every graph is built anew from its documents. */
export async function rebuildTinyGraph(reload = true): Promise<void> {
  await deleteAllTinyGraphBlobs();
  if (reload) surroundings().reloadPage("rebuildTG", { force: true, alsoOtherWindows: true });
}

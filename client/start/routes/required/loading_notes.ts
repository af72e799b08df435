import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { knowledgeBaseLoadingState } from "#client/storage/sync/sync_status.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/** Reactive. From 0 to 1; nothing while no migration runs that the user has to wait for. */
export function migrationProgress(): number | undefined {
  const { migrationPageProgress, powerupMigrationPageProgress } = TabSyncedSession;
  // All windows share it, but the graph that is being built may be that of other notes.
  const ofGraph = isGraphLoaded() ? undefined : migrationPageProgress.get();
  return ofGraph ?? powerupMigrationPageProgress.get();
}

function isGraphLoaded(): boolean {
  const database = getDatabaseCache().knowledgeBaseIdToDatabaseMap.get(currentKnowledgeBaseId());
  const notes = database?.collections.find(({ collectionName }) => collectionName === "quanta");
  return notes?.tinyGraphLoadedFlag.getReactive() === true;
}

/** Reactive. The notes are here and can be found. */
export function isInitialSyncDoneForDisplay(): boolean {
  const knowledgeBaseId = currentKnowledgeBaseId();
  return (
    !knowledgeBaseLoadingState(knowledgeBaseId).loading && TabSyncedSession.loadedSearchCache(knowledgeBaseId).get()
  );
}

import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { knowledgeBaseLoadingState } from "#client/storage/sync/sync_status.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";

/** Reactive. From 0 to 1; nothing while no migration runs that the user has to wait for. */
export function migrationProgress(): number | undefined {
  return TabSyncedSession.migrationPageProgress.get() ?? TabSyncedSession.powerupMigrationPageProgress.get();
}

/** Reactive. The notes are here and can be found. */
export function isInitialSyncDoneForDisplay(): boolean {
  const knowledgeBaseId = currentKnowledgeBaseId();
  return (
    !knowledgeBaseLoadingState(knowledgeBaseId).loading && TabSyncedSession.loadedSearchCache(knowledgeBaseId).get()
  );
}

import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { knowledgeBaseLoadingState } from "#client/storage/sync/sync_status.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { FullWindow } from "../../screen/full_window.tsx";

/** Reactive. The notes are here and can be found. */
export function isInitialSyncDoneForDisplay(): boolean {
  const knowledgeBaseId = currentKnowledgeBaseId();
  return (
    !knowledgeBaseLoadingState(knowledgeBaseId).loading && TabSyncedSession.loadedSearchCache(knowledgeBaseId).get()
  );
}

/** While a large knowledge base comes to this device as a whole. */
export function Syncing(): ReactElement {
  return (
    <FullWindow title={translate("Getting your notes")}>
      <p>{translate("This happens once on each device. Kessaro opens by itself when they are here.")}</p>
      <Spinner className="mx-auto mt-6 zq-clr-content-accent" />
    </FullWindow>
  );
}

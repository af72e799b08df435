import { type ComponentType, type ReactElement, useEffect, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { router } from "../routes/page_router.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

const MERGE_FOLLOWED_MS = 100;

/** Whether the note is known to be gone: not while it only has not been read yet. `onRemoved` hears when it goes. */
export function useIsMissing(zibId: string, onRemoved?: () => void): boolean {
  const [isMissing, setMissing] = useState(false);
  const tell = useLatestRef(onRemoved);
  useEffect(() => {
    const collection = getZibCollection(currentKnowledgeBaseId());
    let wasThere = false;
    let isShown = true;
    const look = async () => {
      const isThere = (await collection.findOneAsync(zibId)) !== undefined;
      if (isShown) setMissing(!isThere);
      const hasGone = wasThere && !isThere;
      wasThere = isThere;
      if (!hasGone) return;
      // A note that was merged away gives its place to the one that remains.
      await waitUntilFinishedAllWriteGuarantees("useIsMissing");
      await sleep(MERGE_FOLLOWED_MS);
      if (isShown && !wasThere) tell.current?.();
    };
    void look();
    // It may also come back, by an undo.
    const stopListening = collection.ReactiveStore.changes.addListener(({ _id, paths }) => {
      if (_id === zibId && !paths) void look();
    });
    return () => {
      isShown = false;
      stopListening();
    };
  }, [zibId, tell]);
  return isMissing;
}

/** For notes with a page of their own in place of their outline. */
export function unlessMissing(Page: ComponentType<{ zibId: string }>): ComponentType<{ zibId: string }> {
  return function PageOrNotice({ zibId }) {
    return useIsMissing(zibId) ? <MissingDocument zibId={zibId} /> : <Page zibId={zibId} />;
  };
}

export function MissingDocument({ zibId }: { zibId: string }): ReactElement {
  const tabId = useReactive(
    () => (panes.focusedPane?.zibId === zibId ? tabs.currentId : undefined),
    [zibId],
    "tabOfMissing",
  );
  // It has none of its own, and would keep that of what was there before.
  useEffect(() => {
    if (tabId) tabs.cacheTitle(tabId, translate("Deleted note"));
  }, [tabId]);
  return (
    <EmptyState
      icon={TextDocumentIcon}
      title={translate("This note is no longer there")}
      action={
        <>
          <Button onClick={() => router.go("Trash", {}, { zibId })}>{translate("Look in the trash")}</Button>
          <Button onClick={() => router.go("Notes")}>{translate("All notes")}</Button>
        </>
      }
      className="pt-32"
    >
      {translate("It was deleted here or in another window.")}
    </EmptyState>
  );
}

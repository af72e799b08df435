/*
 * Shows the source of a card in a tab of the right sidebar. Both exported functions hand
 * openBeside on as the way to open what they find; it notes the zib and the current path in
 * `shown` and opens the tab, and CardSource renders what `shown` holds. Once the router leaves
 * that path, a computation clears `shown` and gives the sidebar back its former tab and collapsed
 * state.
 */
import { type ReactElement, Suspense } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { showSourceOf } from "#client/reader/highlights/citations.ts";
import { openPassage } from "#client/reader/highlights/open_passage.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { chosenTabId, openRightSidebar, registerRightSidebarTab } from "#client/ui/registries/right_sidebar_tabs.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { findZib } from "../looks/note_look.ts";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { router } from "../routes/page_router.ts";

const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;

const TAB_ID = "CardSource";

/** What is read beside a card. It belongs to the screen with that, and is gone on the next one. */
const shown = new ReactiveVar<{ zibId: string; path: string } | undefined>(undefined, undefined, "cardSource");

registerRightSidebarTab({
  id: TAB_ID,
  title: () => translate("Source"),
  isListed: () => shown.get()?.path === router.current().path,
  View: CardSource,
  onClose: () => shown.set(undefined),
});

/** Answers false for a note that is no marked passage. */
export async function showPassageBesideCard(zibId: string): Promise<boolean> {
  const highlight = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  if (!highlight) return false;
  return openPassage(highlight, openBeside);
}

export const showSourceBesideCard = (card: ZibObject): Promise<void> => showSourceOf(card, openBeside);

function openBeside({ _id: zibId }: ZibObject): void {
  const path = Tracker.nonreactive(() => router.current().path);
  // This comes before the two lines below because it has to read the sidebar before they change
  // it. A second source on the same path skips it; otherwise this tab itself would be remembered
  // as the one to go back to.
  if (shown.getNonReactive()?.path !== path) restoreSidebarAfter(path);
  shown.set({ zibId, path });
  openRightSidebar(TAB_ID);
}

/** The next screen finds the sidebar as the card has found it. */
function restoreSidebarAfter(path: string): void {
  const tabId = chosenTabId.getNonReactive();
  const isCollapsed = Tracker.nonreactive(() => rightSidebarCollapsed.get());
  Tracker.autorun((computation) => {
    // While the path is the same, a run ends here and has only read the router, which is what
    // makes the next change of route run it again.
    if (router.current().path === path) return;
    // Stopped before anything is written, so the sidebar is restored once and later routes leave
    // it alone.
    computation.stop();
    shown.set(undefined);
    // What the user has done with the sidebar since stays.
    if (chosenTabId.getNonReactive() !== TAB_ID) return;
    chosenTabId.set(tabId);
    // Only a sidebar that is open now gets its old state back. One that was collapsed before the
    // card collapses again, while one that the user has collapsed since stays so.
    if (!Tracker.nonreactive(() => rightSidebarCollapsed.get())) rightSidebarCollapsed.set(isCollapsed);
  }, "sidebarAfterCard");
}

function CardSource(): ReactElement | null {
  const { zibId } = shown.useHook() ?? {};
  const source = zibId && sourceViews.viewOf(findZib(zibId), undefined);
  if (!source) return null;
  // The key mounts a new boundary for another zib, so an error from the previous source does not
  // stay on the screen.
  return (
    <ErrorBoundary key={zibId}>
      <Suspense>
        <source.View paneId={SIDE_PANE} zibId={zibId} />
      </Suspense>
    </ErrorBoundary>
  );
}

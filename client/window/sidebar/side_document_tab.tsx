/*
 * Keeps a second document beside the panes: the notes that belong to a source. Two shared values
 * drive it, sideDocument for what is shown and sideSource for the source it belongs to. The tab is
 * listed while sideDocument is set, the autorun moves both values on when the source is no longer
 * open, and closing or opening as a page clears both.
 */
import { type ReactElement, useEffect } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { ExpandOneIcon } from "#client/ui/icons/icons.ts";
import { type RightSidebarTab, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { DocumentView } from "../documents/lazy_document_view.tsx";
import { openDocument } from "../documents/open_document.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { findZib } from "../looks/note_look.ts";
import { followCaretOf } from "../panes/pane_carets.ts";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { sideDocument, sideSource } from "../panes/side_document.ts";
import { panes } from "../tabs/window_tabs.ts";

export const sideDocumentTab: RightSidebarTab = {
  id: RightSidebarTabId.Document,
  title: () => translate("Notes"),
  isListed: () => sideDocument.get() !== undefined,
  View: SideDocument,
  Actions: OpenAsPage,
  onClose() {
    // The notes of a source that is on screen have to be found again.
    if (!panes.findShowing(sideDocument.getNonReactive() ?? "")) forget();
  },
};

function forget(): void {
  sideDocument.set(undefined);
  sideSource.set(undefined);
}

/** The notes of the same source, from nearer or further away. */
const zoomTo = (zibId: string) => sideDocument.set(zibId);

Tracker.autorun(() => {
  const left = sideSource.get();
  // Without a source, or while it is still open in some pane, the side document stays as it is.
  if (!left || panes.openDocumentIds.includes(left)) return;
  const { zibId, prefix } = panes.focusedPane ?? {};
  const zib = zibId && !prefix && findZib(zibId);
  // Only a focused document that has a source view of its own takes over. For anything else, such
  // as a drawing or a pane with a prefix, the old notes remain.
  if (!zib || zib.isDrawing() || !sourceViews.viewOf(zib, prefix)) return;
  sideDocument.set(zibId);
  sideSource.set(zibId);
}, "sideSource");

function SideDocument(): ReactElement | null {
  const zibId = sideDocument.useHook();
  // The cleanup that followCaretOf returns runs before another document is followed and when the
  // tab goes away.
  useEffect(() => (zibId ? followCaretOf({ paneId: SIDE_PANE, zibId }) : undefined), [zibId]);
  if (!zibId) return null;
  return (
    <ErrorBoundary key={zibId}>
      <DocumentView paneId={SIDE_PANE} zibId={zibId} openNote={zoomTo} closePane={forget} />
    </ErrorBoundary>
  );
}

function OpenAsPage(): ReactElement {
  const open = () => {
    const zib = findZib(sideDocument.getNonReactive() ?? "");
    // The document has to be looked up before this, because forget() empties the value that holds
    // its id.
    forget();
    if (zib) openDocument(zib);
  };
  return <IconButton icon={ExpandOneIcon} label={translate("Open as page")} onClick={open} />;
}

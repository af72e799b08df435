import { type ReactElement, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { ExpandOneIcon } from "#client/ui/icons/icons.ts";
import { type RightSidebarTab, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";
import { DocumentView } from "../documents/lazy_document_view.tsx";
import { openDocument } from "../documents/open_document.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { findZib } from "../looks/note_look.ts";
import { followCaretOf } from "../panes/pane_carets.ts";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { setSidebarDocument, sideDocument } from "../panes/side_document.ts";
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

const forget = () => sideDocument.set(undefined);

function SideDocument(): ReactElement | null {
  const zibId = sideDocument.useHook();
  useEffect(() => (zibId ? followCaretOf({ paneId: SIDE_PANE, zibId }) : undefined), [zibId]);
  if (!zibId) return null;
  return (
    <ErrorBoundary key={zibId}>
      <DocumentView paneId={SIDE_PANE} zibId={zibId} openNote={setSidebarDocument} closePane={forget} />
    </ErrorBoundary>
  );
}

function OpenAsPage(): ReactElement {
  const open = () => {
    const zib = findZib(sideDocument.getNonReactive() ?? "");
    sideDocument.set(undefined);
    if (zib) openDocument(zib);
  };
  return <IconButton icon={ExpandOneIcon} label={translate("Open as page")} onClick={open} />;
}

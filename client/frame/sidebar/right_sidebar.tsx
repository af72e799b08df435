/*
 * Shows one document beside the page while sideDocument holds an id and the sidebar is not
 * collapsed. Closing clears the id, whereas collapsing only hides the document, which returns when
 * the sidebar is shown again. A note opened from within goes through setSidebarDocument and takes
 * the place of the one shown.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon, ExpandOneIcon } from "#client/ui/icons/icons.ts";
import { findZib, openDocument } from "../documents/documents.ts";
import { DocumentView } from "../documents/lazy_document_view.tsx";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { ErrorBoundary } from "../screen/error_boundary.tsx";
import { ResizeHandle } from "./resize_handle.tsx";
import { setSidebarDocument, sideDocument } from "./side_document.ts";

const { rightSidebarCollapsed, rightSidebarWidth } = LocalReactiveDataStore.sidebar;
/**
 * Keeps the width from 280 to 640: 200 becomes 280, 700 becomes 640 and 400 stays.
 */
const clampWidth = (width: number) => Math.max(280, Math.min(640, width));

export function RightSidebar(): ReactElement | null {
  const zibId = sideDocument.useHook();
  const isCollapsed = rightSidebarCollapsed.useValue();
  const width = rightSidebarWidth.useValue();
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!zibId || isCollapsed) return null;
  const openAsPage = () => {
    const zib = findZib(zibId);
    // Cleared even when the document was not found: the sidebar then closes and no page opens.
    sideDocument.set(undefined);
    if (zib) openDocument(zib);
  };
  // The error boundary has the id as its key, so another document mounts afresh and the failure of
  // the previous one does not stay on screen.
  return (
    <aside
      data-window-region
      aria-label={translate("Document beside")}
      // In a small window it lies over the screen, which keeps its width.
      className="relative flex shrink-0 flex-col border-s zq-clr-background-primary max-lg:absolute max-lg:inset-y-0 max-lg:end-0 max-lg:z-10 max-lg:shadow-50"
      style={{ width: clampWidth(width) }}
    >
      <ResizeHandle
        edge="start"
        label={translate("Width of the sidebar")}
        width={width}
        onResize={(next) => rightSidebarWidth.set(clampWidth(next))}
        onReset={() => rightSidebarWidth.set(rightSidebarWidth.defaultValue)}
      />
      <div className="flex h-11 shrink-0 items-center justify-end gap-1 px-3">
        <IconButton icon={ExpandOneIcon} label={translate("Open as page")} onClick={openAsPage} />
        <IconButton icon={CloseIcon} label={translate("Close")} onClick={() => sideDocument.set(undefined)} />
      </div>
      <div className="min-h-0 flex-1">
        <ErrorBoundary key={zibId}>
          <DocumentView paneId={SIDE_PANE} zibId={zibId} openNote={setSidebarDocument} />
        </ErrorBoundary>
      </div>
    </aside>
  );
}

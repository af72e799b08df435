import { memo, type ReactElement, Suspense, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon, SixDotIcon } from "#client/ui/icons/icons.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { Env } from "#libs/shared/env.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { findZib } from "../looks/note_look.ts";
import { closePane, followCaretOf, isKeyboardElsewhere } from "../panes/pane_carets.ts";
import { dragPane, type PaneDrop } from "../panes/pane_dragging.ts";
import { panes } from "../tabs/window_tabs.ts";
import type { PaneDescriptor, Side } from "../tabs/window_tree.ts";
import { DocumentView } from "./document_view.tsx";

const FloatingToolbar = lazyComponent(async () => (await import("../toolbar/floating_toolbar.tsx")).FloatingToolbar);

interface PaneDocumentProps extends Omit<PaneDescriptor, "slug"> {
  /** Only where it says what is shown: a document that is renamed need not be drawn again. */
  slug?: string;
  isOneOfSeveral: boolean;
  onDragOver(drop: PaneDrop | undefined): void;
}

/** Not drawn again while only its area changes. */
export const PaneDocument = memo(function PaneDocument(props: PaneDocumentProps) {
  const { paneId, zibId, prefix, slug, isOneOfSeveral, onDragOver } = props;
  useEffect(() => followCaretOf({ paneId, zibId }), [paneId, zibId]);
  const sourceView = useReactive(() => sourceViews.viewOf(findZib(zibId), prefix), [zibId, prefix], "sourceView");
  return (
    <section
      data-pane-id={paneId}
      // What has buttons in this corner itself leaves room for those of the pane.
      data-has-controls={isOneOfSeveral || undefined}
      className="group/pane @container relative h-full"
      onPointerDownCapture={() => panes.focus(paneId)}
      onFocusCapture={() => panes.focus(paneId)}
    >
      {isOneOfSeveral && <PaneControls paneId={paneId} onDragOver={onDragOver} />}
      <ErrorBoundary key={zibId}>
        {sourceView ? (
          <Suspense>
            <sourceView.View
              paneId={paneId}
              zibId={zibId}
              prefix={prefix}
              slug={slug}
              takesFocus={() => panes.focusedPaneId === paneId && !isKeyboardElsewhere()}
            />
          </Suspense>
        ) : (
          <DocumentView paneId={paneId} zibId={zibId} closePane={closeUnlessLast(paneId)} />
        )}
      </ErrorBoundary>
      {/* A phone has a toolbar of its own. */}
      {!sourceView && !Env.mobile.mode.isPhone && (
        <Suspense>
          <FloatingToolbar paneId={paneId} />
        </Suspense>
      )}
    </section>
  );
});

/** Two panes may lose the same document at once. Where it was taken back, redo needs the one that stays. */
const closeUnlessLast = (paneId: string) => () => {
  if (panes.panes.size > 1) closePane(paneId);
};

const sidesByKey: Record<string, Side | undefined> = {
  ArrowLeft: "left",
  ArrowRight: "right",
  ArrowUp: "up",
  ArrowDown: "down",
};

function PaneControls({ paneId, onDragOver }: Pick<PaneDocumentProps, "paneId" | "onDragOver">): ReactElement {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps its buttons from taking the focus
    <div
      className="absolute end-3 top-2 z-1 flex gap-0.5 rounded-sm zq-clr-background-primary opacity-0 transition-opacity focus-within:opacity-100 group-hover/pane:opacity-100 print:hidden"
      data-prevent-editor-refocus
      onMouseDown={keepFocus}
    >
      <IconButton
        icon={SixDotIcon}
        size="small"
        label={translate("Drag to move the pane")}
        className="cursor-grab touch-none"
        onPointerDown={(event) => event.button === 0 && dragPane(event.nativeEvent, paneId, onDragOver)}
        onKeyDown={({ key }) => sidesByKey[key] && panes.move(paneId, sidesByKey[key])}
      />
      <IconButton icon={CloseIcon} size="small" label={translate("Close pane")} onClick={() => closePane(paneId)} />
    </div>
  );
}

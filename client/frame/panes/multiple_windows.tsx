import { type PointerEvent, type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { DocumentView } from "../documents/document_view.tsx";
import { panes } from "../tabs/window_tabs.ts";
import { SMALLEST_SHARE } from "./pane_layout.ts";
import { isSplit, type PaneDescriptor, type Split, type WindowTree } from "./window_tree.ts";

/** The panes of the current tab, side by side or one above the other. */
export function MultipleWindows(): ReactElement | null {
  const tree = useReactive(() => panes.tree, [], "currentWindowTree");
  if (tree === undefined) return null;
  const form = isSplit(tree) ? "two-panes" : "one-pane";
  return (
    <div id="multiple-windows" className={`multiple-windows--${form} flex h-full min-h-0 w-full`}>
      <Part tree={tree} />
    </div>
  );
}

function Part({ tree }: { tree: WindowTree }): ReactElement | null {
  if (isSplit(tree)) return <SplitView split={tree} />;
  const pane = panes.panes.get(tree);
  return pane ? <Pane key={tree} pane={pane} /> : null;
}

/** While the bar is dragged only styles change; the layout takes the new share at the end. */
function SplitView({ split }: { split: Split<string> }): ReactElement {
  const container = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<number>();
  const share = dragged ?? split.splitPercentage;
  const isRow = split.direction === "row";

  const drag = (event: PointerEvent<HTMLElement>) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const box = container.current!.getBoundingClientRect();
    const part = isRow ? (event.clientX - box.left) / box.width : (event.clientY - box.top) / box.height;
    setDragged(Math.round(Math.min(100 - SMALLEST_SHARE, Math.max(SMALLEST_SHARE, part * 100)) * 10) / 10);
  };
  const drop = () => {
    if (dragged !== undefined) panes.resize(split, dragged);
    setDragged(undefined);
  };
  return (
    <div ref={container} className={`flex min-h-0 min-w-0 flex-1 ${isRow ? "flex-row" : "flex-col"}`}>
      <div className="flex min-h-0 min-w-0" style={{ flex: `${share} 1 0` }}>
        <Part tree={split.first} />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a bar that can be dragged is no rule in a text */}
      <div
        role="separator"
        tabIndex={0}
        aria-orientation={isRow ? "vertical" : "horizontal"}
        aria-valuenow={Math.round(share)}
        aria-label={translate("Size of the panes")}
        className={`relative z-1 shrink-0 touch-none bg-(--border) transition-colors after:absolute hover:bg-(--border-accent) active:bg-(--border-accent) ${isRow ? "w-px cursor-col-resize after:inset-y-0 after:-inset-x-1" : "h-px cursor-row-resize after:inset-x-0 after:-inset-y-1"}`}
        onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={drag}
        onPointerUp={drop}
        onDoubleClick={() => panes.resize(split, 50)}
        onKeyDown={({ key }) => {
          const step = { ArrowLeft: -5, ArrowUp: -5, ArrowRight: 5, ArrowDown: 5 }[key];
          if (step) panes.resize(split, split.splitPercentage + step);
        }}
      />
      <div className="flex min-h-0 min-w-0" style={{ flex: `${100 - share} 1 0` }}>
        <Part tree={split.second} />
      </div>
    </div>
  );
}

function Pane({ pane: { paneId, zibId } }: { pane: PaneDescriptor }): ReactElement {
  const isOneOfSeveral = useReactive(() => isSplit(panes.tree), [], "isOneOfSeveral");
  return (
    <section
      className="group/pane relative min-w-0 flex-1"
      onPointerDownCapture={() => panes.focus(paneId)}
      onFocusCapture={() => panes.focus(paneId)}
    >
      {isOneOfSeveral && (
        <div className="absolute top-2 right-3 z-1 opacity-0 focus-within:opacity-100 group-hover/pane:opacity-100">
          <IconButton
            icon={CloseIcon}
            size="small"
            label={translate("Close pane")}
            onClick={() => panes.close(paneId)}
          />
        </div>
      )}
      <DocumentView key={zibId} paneId={paneId} zibId={zibId} />
    </section>
  );
}

import { type ReactElement, useRef, useState } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { Arrangement } from "../panes/crowded_panes.ts";
import type { PaneDrop } from "../panes/pane_dragging.ts";
import { isNamedBySlug } from "../tabs/window_string.ts";
import { panes } from "../tabs/window_tabs.ts";
import { areasOf, inPercent, isSplit, leavesOf, type Side } from "../tabs/window_tree.ts";
import { PaneDocument } from "./pane_document.tsx";

const PaneBorders = lazyComponent(async () => (await import("../panes/pane_borders.tsx")).PaneBorders, null);

/**
 * The panes of the current tab, side by side or one above the other. They lie flat in one element, each on its area: a pane
 * stays as it is when others come and go, with its scroll position and its caret.
 */
export function MultipleWindows(): ReactElement | null {
  const { tree, shown } = useReactive(() => ({ tree: panes.tree, shown: panes.panes }), [], "currentWindowTree");
  const [arranged, arrange] = useState<Arrangement>();
  const [paneDrop, setPaneDrop] = useState<PaneDrop>();
  const pageOrder = useRef<string[]>([]);
  if (tree === undefined) return null;
  const arrangement = arranged?.of === tree ? arranged : undefined;
  const { leaves } = areasOf(arrangement?.shown ?? tree);
  pageOrder.current = inSteadyOrder(pageOrder.current, leavesOf(tree));
  return (
    <div
      id="multiple-windows"
      className={`multiple-windows--${isSplit(tree) ? "two-panes" : "one-pane"} relative h-full min-h-0 w-full`}
    >
      <div className="absolute inset-0" style={{ top: arrangement?.top }}>
        {pageOrder.current.map((leaf) => {
          const pane = shown.get(leaf);
          const area = leaves.find((each) => each.leaf === leaf)?.area;
          return (
            pane && (
              <div
                key={leaf}
                id={leaf === leaves[0].leaf ? "multiple-windows__document" : undefined}
                // One without room keeps its scroll position, and comes forward when the caret goes there.
                className={`absolute ${area ? "" : "inset-0 [clip-path:inset(100%)]"}`}
                style={area && inPercent(area)}
              >
                <PaneDocument
                  paneId={leaf}
                  zibId={pane.zibId}
                  prefix={pane.prefix}
                  slug={isNamedBySlug(pane) ? pane.slug : undefined}
                  isOneOfSeveral={isSplit(tree)}
                  onDragOver={setPaneDrop}
                />
                {paneDrop?.paneId === leaf && <DropArea side={paneDrop.side} />}
              </div>
            )
          );
        })}
      </div>
      {isSplit(tree) && <PaneBorders tree={tree} arrange={arrange} />}
    </div>
  );
}

/** An element that changes its place in the page loses its scroll position and its caret: panes that stay keep their order. */
function inSteadyOrder(before: string[], onScreen: string[]): string[] {
  const staying = before.filter((paneId) => onScreen.includes(paneId));
  return onScreen.map((paneId) => (before.includes(paneId) ? staying.shift()! : paneId));
}

const dropAreas: Record<Side | "whole", string> = {
  whole: "inset-0",
  left: "inset-y-0 left-0 w-1/2",
  right: "inset-y-0 right-0 w-1/2",
  up: "inset-x-0 top-0 h-1/2",
  down: "inset-x-0 bottom-0 h-1/2",
};

/** Where a dragged pane would land. */
function DropArea({ side }: { side?: Side }): ReactElement {
  return (
    <div
      className={`pointer-events-none absolute z-3 border-2 zq-clr-border-accent bg-(--content-accent)/10 ${dropAreas[side ?? "whole"]}`}
    />
  );
}

import { type PointerEvent, type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { panes } from "../tabs/window_tabs.ts";
import { PaneDocument } from "./pane_document.tsx";
import type { PaneDrop } from "./pane_dragging.ts";
import { SMALLEST_SHARE } from "./pane_layout.ts";
import { isNamedBySlug } from "./window_string.ts";
import { type Area, areasOf, isSplit, replaceSplit, type Side, type Split } from "./window_tree.ts";

/**
 * The panes of the current tab, side by side or one above the other. They lie flat in one element, each on its area: a pane
 * stays as it is when others come and go, with its scroll position and its caret.
 */
export function MultipleWindows(): ReactElement | null {
  const { tree, shown } = useReactive(() => ({ tree: panes.tree, shown: panes.panes }), [], "currentWindowTree");
  // While a border is dragged only areas change; the layout takes the new share at the end.
  const [drag, setDrag] = useState<{ index: number; share: number }>();
  const [paneDrop, setPaneDrop] = useState<PaneDrop>();
  const pageOrder = useRef<string[]>([]);
  if (tree === undefined) return null;
  const { splits } = areasOf(tree);
  const dragged = drag && splits[drag.index]?.split;
  const shownTree = dragged ? replaceSplit(tree, dragged, { ...dragged, splitPercentage: drag.share }) : tree;
  const shownAreas = areasOf(shownTree);
  pageOrder.current = inSteadyOrder(
    pageOrder.current,
    shownAreas.leaves.map(({ leaf }) => leaf),
  );
  const leaves = pageOrder.current.map((paneId) => shownAreas.leaves.find(({ leaf }) => leaf === paneId)!);
  const drop = () => {
    if (dragged) panes.resize(dragged, drag.share);
    setDrag(undefined);
  };
  return (
    <div
      id="multiple-windows"
      className={`multiple-windows--${isSplit(tree) ? "two-panes" : "one-pane"} relative h-full min-h-0 w-full`}
    >
      {leaves.map(({ leaf, area }) => {
        const pane = shown.get(leaf);
        return (
          pane && (
            <div
              key={leaf}
              id={leaf === shownAreas.leaves[0].leaf ? "multiple-windows__document" : undefined}
              className="absolute"
              style={inPercent(area)}
            >
              <PaneDocument
                paneId={leaf}
                zibId={pane.zibId}
                prefix={pane.prefix}
                slug={isNamedBySlug(pane) ? pane.slug : undefined}
                isOneOfSeveral={leaves.length > 1}
                onDragOver={setPaneDrop}
              />
              {paneDrop?.paneId === leaf && <DropArea side={paneDrop.side} />}
            </div>
          )
        );
      })}
      {shownAreas.splits.map(({ split, area }, index) => (
        <Border
          // biome-ignore lint/suspicious/noArrayIndexKey: a split has no name but its place in the tree
          key={index}
          split={split}
          area={area}
          onDrag={(share) => setDrag({ index, share })}
          onDrop={drop}
          onResize={(share) => panes.resize(splits[index].split, share)}
        />
      ))}
    </div>
  );
}

/** An element that changes its place in the page loses its scroll position and its caret: panes that stay keep their order. */
function inSteadyOrder(before: string[], onScreen: string[]): string[] {
  const staying = before.filter((paneId) => onScreen.includes(paneId));
  return onScreen.map((paneId) => (before.includes(paneId) ? staying.shift()! : paneId));
}

function inPercent(area: Area): Record<keyof Area, string> {
  const { left, top, width, height } = area;
  return { left: `${left}%`, top: `${top}%`, width: `${width}%`, height: `${height}%` };
}

interface BorderProps {
  split: Split<string>;
  /** What it divides. */
  area: Area;
  onDrag(share: number): void;
  onDrop(): void;
  onResize(share: number): void;
}

function Border({ split, area, onDrag, onDrop, onResize }: BorderProps): ReactElement {
  const { direction, splitPercentage: share } = split;
  const isRow = direction === "row";
  const drag = (event: PointerEvent<HTMLElement>) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const box = event.currentTarget.parentElement!.getBoundingClientRect();
    const part = isRow ? (event.clientX - box.left) / box.width : (event.clientY - box.top) / box.height;
    onDrag(Math.round(Math.min(100 - SMALLEST_SHARE, Math.max(SMALLEST_SHARE, part * 100)) * 10) / 10);
  };
  return (
    <div className="pointer-events-none absolute" style={inPercent(area)}>
      {/* biome-ignore lint/a11y/useSemanticElements: a bar that can be dragged is no rule in a text */}
      <div
        role="separator"
        tabIndex={0}
        aria-orientation={isRow ? "vertical" : "horizontal"}
        aria-valuenow={Math.round(share)}
        aria-label={translate("Size of the panes")}
        className={`pointer-events-auto absolute z-1 touch-none bg-(--border) transition-colors after:absolute hover:bg-(--border-accent) active:bg-(--border-accent) ${isRow ? "inset-y-0 w-px cursor-col-resize after:inset-y-0 after:-inset-x-1" : "inset-x-0 h-px cursor-row-resize after:inset-x-0 after:-inset-y-1"}`}
        style={{ [isRow ? "left" : "top"]: `${share}%` }}
        onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={drag}
        onLostPointerCapture={onDrop}
        // The caret stays in its line.
        onMouseDown={(event) => event.preventDefault()}
        onDoubleClick={() => onResize(50)}
        onKeyDown={({ key }) => {
          const step = { ArrowLeft: -5, ArrowUp: -5, ArrowRight: 5, ArrowDown: 5 }[key];
          if (step) onResize(share + step);
        }}
      />
    </div>
  );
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

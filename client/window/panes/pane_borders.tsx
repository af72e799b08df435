/*
 * Draws the draggable borders between the panes and, when some panes have no room, a row of
 * buttons for all of them. PaneBorders measures its box, has the panes ranked by need, lets
 * readablePart pick what fits, and hands the result to its owner through `arrange`. A drag lives
 * in local state until the pointer is let go; only then does the share go to the window's panes,
 * from where it comes back as a new tree.
 */
import { type PointerEvent, type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib } from "../looks/note_look.ts";
import { lookOfPane } from "../looks/tab_look.ts";
import { SMALLEST_SHARE } from "../tabs/pane_layout.ts";
import { panes } from "../tabs/window_tabs.ts";
import {
  type Area,
  areasOf,
  inPercent,
  leavesOf,
  type PaneDescriptor,
  replaceSplit,
  type Split,
} from "../tabs/window_tree.ts";
import { type Arrangement, readablePart, type ShownSplit } from "./crowded_panes.ts";
import { goToPane } from "./pane_carets.ts";

/** In pixels. */
const ROW_HEIGHT = 36;

interface PaneBordersProps {
  tree: Split<string>;
  /**
   * Called from a layout effect, so the owner hears of a change before the browser paints. The
   * effect compares the arrangement as JSON: the objects can be new at each render, and comparing
   * them by identity could report the same one again and again.
   */
  arrange(arrangement: Arrangement): void;
}

/** What divides the panes, and above them the way to those that have no room. */
export function PaneBorders({ tree, arrange }: PaneBordersProps): ReactElement {
  const [box, { width }] = useElementSize<HTMLDivElement>();
  const wanted = useWantedPanes(tree);
  // While a border is dragged only areas change; the layout takes the new share at the end.
  const [drag, setDrag] = useState<{ index: number; share: number }>();
  // Until the box has been measured its width is 0, which would count as room for two columns only
  // and hide panes for a moment.
  const part = width > 0 ? readablePart(tree, width, wanted) : tree;
  const { splits } = areasOf(part);
  // The index counts the splits of `part`, which can have fewer when the window gets narrower
  // during a drag. Then nothing may be found, and the part is shown as it is.
  const dragged = drag && splits[drag.index]?.split;
  const shown = dragged ? replaceSplit(part, dragged, { ...dragged, splitPercentage: drag.share }) : part;
  // readablePart gives back the very same tree when nothing had to be hidden, so identity is
  // enough to tell.
  const top = part === tree ? 0 : ROW_HEIGHT;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same arrangement is made anew each time
  useLayoutEffect(() => arrange({ of: tree, shown, top }), [tree, arrange, JSON.stringify(shown)]);
  const resize = (index: number, share: number) => {
    // With panes hidden, the split on the screen is a copy that the layout does not know. Its
    // `origin` is the one to resize.
    const { split }: { split: ShownSplit } = splits[index];
    panes.resize(split.origin ?? split, share);
  };
  const drop = () => {
    // Pointer capture is also lost after a press without a move. Then there is no share to write.
    if (drag) resize(drag.index, drag.share);
    setDrag(undefined);
  };
  return (
    <div ref={box} className="pointer-events-none absolute inset-0">
      {top > 0 && <PaneRow shownIds={leavesOf(part)} />}
      <div className="absolute inset-0" style={{ top }}>
        {areasOf(shown).splits.map(({ split, area }, index) => (
          <Border
            // biome-ignore lint/suspicious/noArrayIndexKey: a split has no name but its place in the tree
            key={index}
            split={split}
            area={area}
            onDrag={(share) => setDrag({ index, share })}
            onDrop={drop}
            onResize={(share) => resize(index, share)}
          />
        ))}
      </div>
    </div>
  );
}

/** The pane in use, notes to write into, then the others, the last used first. */
function useWantedPanes(tree: Split<string>): readonly string[] {
  const { focusedId, outlineIds } = useReactive(
    () => ({
      focusedId: panes.focusedPaneId,
      outlineIds: [...panes.panes.values()]
        .filter(({ zibId, prefix }) => !sourceViews.viewOf(findZib(zibId), prefix))
        .map(({ paneId }) => paneId),
    }),
    [],
    "useWantedPanes",
  );
  // The order of last use, kept from render to render. A ref will do, since it is brought up to
  // date while rendering and needs no render of its own.
  const used = useRef<readonly string[]>([]);
  // The Set below keeps the first of equal ids, so the focused pane moves to the front and the
  // others keep their order: after a, b, c, a focus on c gives c, a, b. Leaves not seen before
  // come last.
  const inUse = [focusedId, ...used.current, ...leavesOf(tree)].filter((id) => id !== undefined);
  used.current = leavesOf(tree).length > 0 ? [...new Set(inUse)].filter((id) => leavesOf(tree).includes(id)) : [];
  const [first, ...others] = used.current;
  // Room is taken from the end of the list. With PDF files P and Q and notes N, used in the order
  // P, Q, N, the answer is P, N, Q: where two of three columns fit, Q is hidden and the notes stay
  // beside P.
  const notes = others.find((id) => outlineIds.includes(id));
  return outlineIds.includes(first) || !notes ? used.current : [...new Set([first, notes, ...others])];
}

function PaneRow({ shownIds }: { shownIds: readonly string[] }): ReactElement {
  const shown = useReactive(() => [...panes.panes.values()], [], "PaneRow");
  return (
    <nav
      aria-label={translate("Panes")}
      className="pointer-events-auto flex items-center gap-1 border-b px-3 text-ui print:hidden"
      style={{ height: ROW_HEIGHT }}
      data-prevent-editor-refocus
      onMouseDown={keepFocus}
    >
      {shown.map((pane) => (
        <PaneButton key={pane.paneId} pane={pane} isShown={shownIds.includes(pane.paneId)} />
      ))}
    </nav>
  );
}

/**
 * A press changes no arrangement by itself. goToPane focuses the pane, which puts it first among
 * the wanted ones, and readablePart never hides the first.
 */
function PaneButton({ pane, isShown }: { pane: PaneDescriptor; isShown: boolean }): ReactElement {
  const { title, icon: PaneIcon } = useReactive(() => lookOfPane(pane), [pane], "PaneButton");
  return (
    <button
      type="button"
      aria-pressed={isShown}
      title={title}
      className={`flex h-[26px] min-w-0 items-center gap-1.5 rounded-sm px-2 font-medium transition-colors ${isShown ? "zq-clr-background-tertiary zq-clr-content-primary" : "zq-clr-content-secondary hover:zq-clr-background-secondary"}`}
      onClick={() => void goToPane(pane.paneId)}
    >
      <PaneIcon size={14} />
      <span className="truncate">{title}</span>
    </button>
  );
}

interface BorderProps {
  split: Split<string>;
  /** What it divides. */
  area: Area;
  /**
   * In percent of `area`, not of the whole window.
   */
  onDrag(share: number): void;
  onDrop(): void;
  /**
   * For a double click and the arrow keys, which reach the layout at once, without the drag state.
   */
  onResize(share: number): void;
}

function Border({ split, area, onDrag, onDrop, onResize }: BorderProps): ReactElement {
  const { direction, splitPercentage: share } = split;
  const isRow = direction === "row";
  const drag = (event: PointerEvent<HTMLElement>) => {
    // The pointer also moves over the bar without being pressed. Only a press captures it.
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    // The parent covers just the area of this split, so nested splits measure their share within
    // their own part.
    const box = event.currentTarget.parentElement!.getBoundingClientRect();
    const part = isRow ? (event.clientX - box.left) / box.width : (event.clientY - box.top) / box.height;
    // Kept within the smallest share at both ends and rounded to a tenth: 200 of 600 pixels is
    // 33.333 percent and becomes 33.3, if SMALLEST_SHARE allows it.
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
          // Both pairs of arrows work whichever way the border runs. Any other key finds no step
          // and does nothing.
          const step = { ArrowLeft: -5, ArrowUp: -5, ArrowRight: 5, ArrowDown: 5 }[key];
          if (step) onResize(share + step);
        }}
      />
    </div>
  );
}

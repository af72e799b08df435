import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { panes } from "../tabs/window_tabs.ts";
import type { Side } from "../tabs/window_tree.ts";

/** Where a dragged pane would land: at a side of another one, or in its place. */
export interface PaneDrop {
  paneId: string;
  side?: Side;
}

/** How much of a pane, from each edge, stands for that side. */
const EDGE = 0.3;

export function dragPane(press: PointerEvent, paneId: string, show: (drop: PaneDrop | undefined) => void): void {
  let drop: PaneDrop | undefined;
  followPointer(press, document.documentElement, {
    begin: () => true,
    move(x, y) {
      const over = document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-pane-id]");
      const overId = over?.dataset.paneId;
      drop = over && overId && overId !== paneId ? { paneId: overId, side: sideAt(over, x, y) } : undefined;
      show(drop);
      return false;
    },
    end(isReleased) {
      show(undefined);
      if (isReleased && drop) panes.dock(paneId, drop.paneId, drop.side);
    },
  });
}

function sideAt(pane: HTMLElement, x: number, y: number): Side | undefined {
  const box = pane.getBoundingClientRect();
  const [left, up] = [(x - box.left) / box.width, (y - box.top) / box.height];
  const distances: [Side, number][] = [
    ["left", left],
    ["right", 1 - left],
    ["up", up],
    ["down", 1 - up],
  ];
  const [[side, distance]] = distances.sort((one, other) => one[1] - other[1]);
  return distance < EDGE ? side : undefined;
}

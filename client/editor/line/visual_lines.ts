import { leafOf } from "./draw_line.ts";
import { isTextItem, itemLength, type LinearItem, type LinearPoint } from "./items.ts";
import { pointToDom } from "./line_dom.ts";
import type { VisualLine } from "./linear_editor.ts";
import { MoveUnit, moveOffset } from "./move_units.ts";

/** How the items are wrapped on the screen. Reads the layout, so it is for keys that move between lines only. */
export function measureVisualLines(line: HTMLElement, items: readonly LinearItem[]): MeasuredLine[] {
  const lines: MeasuredLine[] = [];
  const add = (path: number, from: number, to: number, rect: DOMRect) => {
    const last = lines.at(-1);
    // Parts of one line differ in height, but share their ground.
    const isBelow = !last || rect.top + rect.height * 0.4 > last.bottom;
    if (isBelow) lines.push({ top: rect.top, bottom: rect.bottom, nodes: [{ path, range: [from, to] }] });
    else {
      last.top = Math.min(last.top, rect.top);
      last.bottom = Math.max(last.bottom, rect.bottom);
      last.nodes.push({ path, range: [from, to] });
    }
  };
  for (const [path, item] of items.entries()) {
    const element = line.children[path];
    if (!isTextItem(item)) add(path, 0, 1, element.getBoundingClientRect());
    else addTextLines(leafOf(element)!, item.text.length, (from, to, rect) => add(path, from, to, rect));
  }
  return lines;
}

export interface MeasuredLine extends VisualLine {
  top: number;
  bottom: number;
}

/** The place on a visual line whose left edge is nearest. */
export function nearestPointOnLine(
  line: HTMLElement,
  items: readonly LinearItem[],
  { nodes, top, bottom }: MeasuredLine,
  x: number,
): LinearPoint | undefined {
  let nearest: LinearPoint | undefined;
  let distance = Number.POSITIVE_INFINITY;
  for (const { path, range } of nodes) {
    for (let offset = range[0]; offset <= range[1]; offset = nextOffset(items[path], offset)) {
      const rect = caretRects(line, items, { path, offset }).find((side) => isOnLine(side, { top, bottom }));
      if (!rect || Math.abs(rect.left - x) >= distance) continue;
      distance = Math.abs(rect.left - x);
      nearest = { path, offset };
    }
  }
  return nearest;
}

function nextOffset(item: LinearItem, offset: number): number {
  return offset < itemLength(item) ? moveOffset([item], offset, 1, MoveUnit.UNIT) : offset + 1;
}

/** Where the caret can stand at a point: where a line wraps, after the one line and before the next. */
export function caretRects(line: HTMLElement, items: readonly LinearItem[], point: LinearPoint): DOMRect[] {
  const place = pointToDom(line, items, point);
  if (!place) return [];
  const range = document.createRange();
  range.setStart(place.node, place.offset);
  const rect = range.getClientRects()[0] ?? range.getBoundingClientRect();
  if (!(place.node instanceof Text) || place.offset === place.node.length) return [rect];
  range.setEnd(place.node, place.offset + 1);
  const next = [...range.getClientRects()].at(-1);
  return next && !isOnLine(next, rect) ? [rect, next] : [rect];
}

function isOnLine(rect: DOMRect, line: { top: number; bottom: number }): boolean {
  const middle = rect.top + rect.height / 2;
  return line.top <= middle && middle <= line.bottom;
}

/** Cuts a text where it wraps. Each wrapped part is found by halving, so a long text needs few measurements. */
function addTextLines(leaf: HTMLElement, length: number, add: (from: number, to: number, rect: DOMRect) => void): void {
  const node = leaf.firstChild as Text;
  const range = document.createRange();
  const rectsOf = (from: number, to: number) => {
    range.setStart(node, from);
    range.setEnd(node, to);
    return range.getClientRects();
  };
  const whole = [...rectsOf(0, node.length)].filter((rect) => rect.height > 0);
  let from = 0;
  for (const rect of whole.slice(0, -1)) {
    let [low, high] = [from + 1, node.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rectsOf(from, middle + 1).length > 1) high = middle;
      else low = middle + 1;
    }
    add(from, low, rect);
    from = low;
  }
  if (whole.length > 0) add(from, length, whole.at(-1)!);
}

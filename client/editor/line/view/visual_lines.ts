import type { LinearItem, LinearPoint } from "../items/items.ts";
import type { VisualLine } from "../items/linear_editor.ts";
import { domToPoint, pointToDom } from "./line_dom.ts";

/** How the text is wrapped on the screen. Reads the layout, so it is for keys that move between lines only. */
export function measureVisualLines(line: HTMLElement): VisualLine[] {
  const range = document.createRange();
  range.selectNodeContents(line);
  const lines: VisualLine[] = [];
  // The browser goes over the rows twice: for the elements, and for the texts in them.
  const parts = [...range.getClientRects()].sort((a, b) => a.top - b.top);
  for (const { top, bottom, height } of parts) {
    const last = lines.at(-1);
    // Parts of one line differ in height, but share their ground.
    if (!last || top + height * 0.4 > last.bottom) lines.push({ top, bottom });
    else Object.assign(last, { top: Math.min(last.top, top), bottom: Math.max(last.bottom, bottom) });
  }
  return lines;
}

/** The place on a visual line that is nearest to `x`. Nothing while the line is out of view. */
export function nearestPointOnLine(line: HTMLElement, { top, bottom }: VisualLine, x: number): LinearPoint | undefined {
  const { left, right } = line.getBoundingClientRect();
  const inside = Math.max(left + 1, Math.min(x, right - 1));
  const place = document.caretRangeFromPoint(inside, (top + bottom) / 2);
  return place ? domToPoint(line, { node: place.startContainer, offset: place.startOffset }) : undefined;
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

function isOnLine(rect: DOMRect, line: VisualLine): boolean {
  const middle = rect.top + rect.height / 2;
  return line.top <= middle && middle <= line.bottom;
}

import { highlightNamed } from "#client/ui/display/painted_text.ts";
import type { LinearItem } from "../items/items.ts";
import { offsetToPoint } from "../items/points.ts";
import { pointToDom } from "./line_dom.ts";

/** Shows a stretch of the text, between two absolute offsets, in the style of that name. */
export interface RangeDecoration {
  startOffset: number;
  endOffset: number;
  decoration: string;
}

/** Gives a whole item a class. */
export interface ItemDecoration {
  path: number;
  decoration: string;
}

export type Decoration = RangeDecoration | ItemDecoration;

interface Painted {
  ranges: [highlight: Highlight, range: Range][];
  classes: [element: Element, name: string][];
}
const paintedByLine = new WeakMap<HTMLElement, Painted>();

/**
 * Replaces the decorations of a line, live or static. Stretches are painted by the browser over the text as it stands
 * (`::highlight(name)` in the style sheet), so no element changes under the caret.
 */
export function decorateLine(
  line: HTMLElement,
  items: readonly LinearItem[],
  decorations: readonly Decoration[],
): void {
  const before = paintedByLine.get(line);
  if (!before && decorations.length === 0) return;
  for (const [highlight, range] of before?.ranges ?? []) highlight.delete(range);
  for (const [element, name] of before?.classes ?? []) element.classList.remove(name);
  const painted: Painted = { ranges: [], classes: [] };
  for (const decoration of decorations) {
    if ("path" in decoration) {
      const element = line.children[decoration.path]?.firstElementChild;
      if (!element) continue;
      element.classList.add(decoration.decoration);
      painted.classes.push([element, decoration.decoration]);
    } else {
      const range = rangeOf(line, items, decoration);
      if (range) painted.ranges.push([highlightNamed(decoration.decoration).add(range), range]);
    }
  }
  if (decorations.length > 0) paintedByLine.set(line, painted);
  else paintedByLine.delete(line);
}

function rangeOf(line: HTMLElement, items: readonly LinearItem[], decoration: RangeDecoration): Range | undefined {
  const start = pointToDom(line, items, offsetToPoint({ text: items }, decoration.startOffset));
  const end = pointToDom(line, items, offsetToPoint({ text: items }, decoration.endOffset));
  if (!start || !end) return undefined;
  const range = document.createRange();
  range.setStart(start.node, start.offset);
  range.setEnd(end.node, end.offset);
  return range;
}

import { type ReactElement, type ReactNode, useLayoutEffect, useMemo, useRef } from "react";
import { heightAbove, scrollerAround, useRowsInView } from "#client/ui/display/virtual_rows.tsx";
import { RowHeights } from "./row_heights.ts";

interface MeasuredRowsProps {
  count: number;
  /** Of most rows, in pixels. */
  usualHeight: number;
  /** Each is one element. */
  renderRow(index: number): ReactNode;
}

/** Rows beyond the edges, so that quick scrolling and the Tab key find them. */
const MARGIN = 6;

/** The body of a table of any length, which only has the rows in view, each as high as its content. */
export function MeasuredRows({ count, usualHeight, renderRow }: MeasuredRowsProps): ReactElement {
  const body = useRef<HTMLTableSectionElement>(null);
  const heights = useMemo(() => new RowHeights(count, usualHeight), [count, usualHeight]);
  const [first, end] = useRowsInView(
    body,
    (above, height) => [
      Math.max(0, heights.rowAt(above) - MARGIN),
      Math.min(count, heights.rowAt(above + height) + 1 + MARGIN),
    ],
    [count, heights],
  );
  const from = Math.min(first, count);
  const to = Math.min(end, count);

  useLayoutEffect(() => {
    const [space, ...rows] = body.current!.children as Iterable<HTMLElement>;
    const place = () => {
      const view = scrollerAround(body.current!);
      const above = heightAbove(view, body.current!);
      const firstInView = heights.rowAt(above);
      let grownAbove = 0;
      for (const [index, row] of rows.entries()) {
        const grown = heights.set(from + index, row.getBoundingClientRect().height);
        if (from + index < firstInView) grownAbove += grown;
      }
      body.current!.style.height = `${heights.total}px`;
      space!.style.height = `${heights.topOf(from)}px`;
      // What is being read stays where it is.
      if (grownAbove !== 0 && above > 0) view.scrollTop += grownAbove;
    };
    place();
    // Notes arrive after their rows.
    const resizes = new ResizeObserver(place);
    for (const row of rows.slice(0, to - from)) resizes.observe(row);
    return () => resizes.disconnect();
  }, [heights, from, to]);

  return (
    <tbody ref={body} className="block [overflow-anchor:none]">
      <tr aria-hidden className="block" />
      {Array.from({ length: Math.max(0, to - from) }, (_, index) => renderRow(from + index))}
    </tbody>
  );
}

import { type ReactElement, type ReactNode, useLayoutEffect, useMemo, useRef } from "react";
import { RowHeights } from "./row_heights.ts";
import { heightAbove, scrollerAround, useRowsInView } from "./virtual_rows.tsx";

interface MeasuredRowsProps {
  count: number;
  /** Of most rows, in pixels. */
  usualHeight: number;
  /** Each is one element. */
  renderRow(index: number): ReactNode;
  /** It is the body of a table. */
  isTable?: boolean;
}

/** Rows beyond the edges, so that quick scrolling and the Tab key find them. */
const MARGIN = 6;

/** A list of any length that only has the rows in view, each as high as its content. */
export function MeasuredRows({ count, usualHeight, renderRow, isTable }: MeasuredRowsProps): ReactElement {
  const body = useRef<HTMLDivElement & HTMLTableSectionElement>(null);
  const measured = useRef<RowHeights>(undefined);
  const heights = useMemo(() => new RowHeights(count, usualHeight, measured.current), [count, usualHeight]);
  measured.current = heights;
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

  const [Body, Row] = isTable ? (["tbody", "tr"] as const) : (["div", "div"] as const);
  return (
    <Body ref={body} className="block [overflow-anchor:none]">
      <Row aria-hidden className="block" />
      {Array.from({ length: Math.max(0, to - from) }, (_, index) => renderRow(from + index))}
    </Body>
  );
}

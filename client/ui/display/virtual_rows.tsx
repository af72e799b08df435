import { type ReactElement, type ReactNode, useLayoutEffect, useRef, useState } from "react";

interface VirtualRowsProps {
  count: number;
  /** In pixels, the same for all. */
  rowHeight: number;
  renderRow(index: number): ReactNode;
}

/** Rows beyond the edges, so that quick scrolling and the Tab key find them. */
const MARGIN = 8;

/** A list of any length that only has the rows in view. What scrolls is around it, and need not hold the list alone. */
export function VirtualRows({ count, rowHeight, renderRow }: VirtualRowsProps): ReactElement {
  const list = useRef<HTMLDivElement>(null);
  const [[first, end], setRange] = useState([0, 0]);

  useLayoutEffect(() => {
    const view = scrollerAround(list.current!);
    const update = () => {
      const above = view.getBoundingClientRect().top - list.current!.getBoundingClientRect().top;
      const from = Math.max(0, Math.floor(above / rowHeight) - MARGIN);
      const to = Math.min(count, Math.ceil((above + view.clientHeight) / rowHeight) + MARGIN);
      setRange((before) => (before[0] === from && before[1] === to ? before : [from, to]));
    };
    update();
    const resizes = new ResizeObserver(update);
    resizes.observe(view);
    view.addEventListener("scroll", update, { passive: true });
    return () => {
      resizes.disconnect();
      view.removeEventListener("scroll", update);
    };
  }, [count, rowHeight]);

  const shown = Array.from({ length: Math.max(0, Math.min(end, count) - first) }, (_, i) => first + i);
  return (
    <div ref={list} className="relative" style={{ height: count * rowHeight }}>
      <div className="absolute inset-x-0" style={{ top: first * rowHeight }}>
        {shown.map(renderRow)}
      </div>
    </div>
  );
}

export function scrollerAround(element: HTMLElement): HTMLElement {
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(around).overflowY)) return around;
  }
  return document.documentElement;
}

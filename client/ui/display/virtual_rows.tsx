import { type ReactElement, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";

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
  const [first, end] = useRowsInView(
    list,
    (above, height) => [
      Math.max(0, Math.floor(above / rowHeight) - MARGIN),
      Math.min(count, Math.ceil((above + height) / rowHeight) + MARGIN),
    ],
    [count, rowHeight],
  );

  const shown = Array.from({ length: Math.max(0, Math.min(end, count) - first) }, (_, i) => first + i);
  return (
    <div ref={list} className="relative" style={{ height: count * rowHeight }}>
      <div className="absolute inset-x-0" style={{ top: first * rowHeight }}>
        {shown.map(renderRow)}
      </div>
    </div>
  );
}

/** The first row to show and the one behind the last, as `rangeAt` finds them for so many pixels above the view and in it. */
export function useRowsInView(
  list: RefObject<HTMLElement | null>,
  rangeAt: (above: number, height: number) => [number, number],
  dependencies: readonly unknown[],
): [number, number] {
  const [range, setRange] = useState<[number, number]>([0, 0]);
  useLayoutEffect(() => {
    const view = scrollerAround(list.current!);
    const update = () => {
      const next = rangeAt(heightAbove(view, list.current!), view.clientHeight);
      setRange((before) => (before[0] === next[0] && before[1] === next[1] ? before : next));
    };
    update();
    const resizes = new ResizeObserver(update);
    resizes.observe(view);
    view.addEventListener("scroll", update, { passive: true });
    return () => {
      resizes.disconnect();
      view.removeEventListener("scroll", update);
    };
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names those of its function
  }, dependencies);
  return range;
}

/** Of the list, in pixels. */
export const heightAbove = (view: HTMLElement, list: HTMLElement): number =>
  view.getBoundingClientRect().top - list.getBoundingClientRect().top;

export function scrollerAround(element: HTMLElement): HTMLElement {
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(around).overflowY)) return around;
  }
  return document.documentElement;
}

import { type RefObject, useEffect, useRef, useState } from "react";
import { useIsomorphicLayoutEffect } from "./use_isomorphic_layout_effect.ts";
import { useLatestRef } from "./use_latest_ref.ts";

/** Calls `onResize` whenever the element's box changes its size, while the component is shown. */
export function useResizeObserver(target: Element | null | RefObject<Element | null>, onResize: () => void): void {
  const latest = useLatestRef(onResize);
  useEffect(() => {
    const element = target && "current" in target ? target.current : target;
    if (!element) return;
    const observer = new ResizeObserver(() => latest.current());
    observer.observe(element);
    return () => observer.disconnect();
  }, [target, latest]);
}

/** A reference to attach to an element, and the element's size: 0 by 0 until it has been measured, which is before it is painted. */
export function useElementSize<E extends HTMLElement>(): [RefObject<E | null>, { width: number; height: number }] {
  const ref = useRef<E>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const measure = () => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = ref.current ?? {};
    setSize((before) => (before.width === width && before.height === height ? before : { width, height }));
  };
  useIsomorphicLayoutEffect(measure, []);
  useResizeObserver(ref, measure);
  return [ref, size];
}

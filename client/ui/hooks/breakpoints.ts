import { type RefObject, useSyncExternalStore } from "react";
import { useElementSize } from "./use_resize_observer.ts";

/** The same widths as the breakpoints of the theme. */
export const BreakpointWidths = { xs: "501px", sm: "640px", md: "768px", lg: "1024px", xl: "1280px" } as const;
type Breakpoint = keyof typeof BreakpointWidths;

/** For each breakpoint, whether there is at least its width. */
export type BreakpointFlags = Record<Breakpoint, boolean>;

export function useMediaQuery(query: string): boolean {
  const subscribe = (listener: () => void) => {
    const list = matchMedia(query);
    list.addEventListener("change", listener);
    return () => list.removeEventListener("change", listener);
  };
  return useSyncExternalStore(subscribe, () => matchMedia(query).matches);
}

/** Of the window. */
export function useBreakpoints(): BreakpointFlags {
  return {
    xs: useMediaQuery(`(min-width: ${BreakpointWidths.xs})`),
    sm: useMediaQuery(`(min-width: ${BreakpointWidths.sm})`),
    md: useMediaQuery(`(min-width: ${BreakpointWidths.md})`),
    lg: useMediaQuery(`(min-width: ${BreakpointWidths.lg})`),
    xl: useMediaQuery(`(min-width: ${BreakpointWidths.xl})`),
  };
}

/** Of one element, for what stands in panes: attach the reference to it. */
export function useElementBreakpoints<E extends HTMLElement>(): [RefObject<E | null>, BreakpointFlags] {
  const [ref, { width }] = useElementSize<E>();
  return [ref, breakpointsAtWidth(width)];
}

export function breakpointsAtWidth(width: number): BreakpointFlags {
  const entries = Object.entries(BreakpointWidths).map(([name, least]) => [name, width >= Number.parseInt(least, 10)]);
  return Object.fromEntries(entries);
}

import {
  type ComponentProps,
  type ReactElement,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
  type WheelEvent,
} from "react";
import { useResizeObserver } from "../hooks/use_resize_observer.ts";

const FADING =
  "[mask-image:linear-gradient(to_right,black_calc(100%-40px),transparent)] rtl:[mask-image:linear-gradient(to_left,black_calc(100%-40px),transparent)]";

/** A row without a scroll bar tells in another way that it goes on, and any wheel moves it. */
export function ScrolledRow({ className = "", ...rest }: ComponentProps<"div">): ReactElement {
  const ref = useRef<HTMLDivElement>(null);
  const [hasMore, setHasMore] = useState(false);
  const look = useCallback(() => {
    const { clientWidth, scrollLeft, scrollWidth } = ref.current!;
    setHasMore(Math.abs(scrollLeft) + clientWidth < scrollWidth - 1);
  }, []);
  // What stands in it may come and go.
  useLayoutEffect(look);
  useResizeObserver(ref, look);
  const onWheel = ({ deltaX, deltaY }: WheelEvent) => deltaX === 0 && ref.current!.scrollBy({ left: deltaY });
  return (
    <div
      {...rest}
      ref={ref}
      className={`overflow-x-auto [scrollbar-width:none] ${className} ${hasMore ? FADING : ""}`}
      onScroll={look}
      onWheel={onWheel}
    />
  );
}

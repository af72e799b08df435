import { type ReactElement, useEffect } from "react";
import { markDebugEvent } from "#client/runtime/signals/performance_trackers.ts";

interface SkeletonBarProps {
  width?: number | string;
  height?: number | string;
  borderRadius?: number | string;
  className?: string;
}

/** Stands where a text or picture is about to come, in its size. */
export function SkeletonBar({
  width = "100%",
  height = 14,
  borderRadius,
  className = "",
}: SkeletonBarProps): ReactElement {
  return (
    <div
      aria-hidden
      className={`animate-shimmer rounded-xs zq-clr-background-tertiary ${className}`}
      style={{ width, height, borderRadius }}
    />
  );
}

/** For a text that is being written: how often people wait for one can be counted. */
export function SkeletonLoadingBar({ width }: Pick<SkeletonBarProps, "width">): ReactElement {
  useEffect(() => markDebugEvent("SkeletonLoadingBar"), []);
  return <SkeletonBar width={width} />;
}

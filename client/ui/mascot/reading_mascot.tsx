/*
 * Draws the mascot above an open book whose third page turns in an endless loop, or lies still
 * where reduced motion is preferred. `size` scales mascot and book together, and screen readers
 * skip both.
 */
import "./mascot.css";
import type { ReactElement } from "react";
import { GraduationCapMascot } from "./graduation_cap_mascot.tsx";

/** Zibby reads, page after page, for as long as something is being read. */
export function InteractiveLearnDesktopReadingAnimation({ size = 64 }: { size?: number }): ReactElement {
  // The right page. Its spine is at x = 0, so scale(-1 1) mirrors it into the left one.
  const page = "M0 0C5-4 12-4 17-1v13C12 9 5 9 0 12z";
  return (
    <span aria-hidden className="relative inline-flex flex-col items-center" style={{ width: size * 1.2 }}>
      <GraduationCapMascot pose="thinking" size={size} decorative />
      <svg
        aria-hidden
        viewBox="-18 -5 36 18"
        width={size * 0.7}
        className="-mt-3 fill-(--background-elevated) stroke-(--content-primary)"
        strokeWidth={1.6}
        strokeLinejoin="round"
      >
        <path d={page} />
        <path d={page} transform="scale(-1 1)" />
        <path d={page} className="origin-[0_0] motion-safe:animate-[mascot-turn-page_2.4s_ease-in-out_infinite]" />
      </svg>
    </span>
  );
}

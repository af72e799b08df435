/*
 * Draws an arrow with a label below and to the right of its tip. Pressing shrinks the arrow alone,
 * not the label.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";

/** The tutor's hand on a board, with its name. The tip is at the top left. */
export function TutorCursorArrow({
  pressed = false,
  label = translate("Tutor"),
}: {
  pressed?: boolean;
  label?: ReactNode;
}): ReactElement {
  // The svg has one pixel per unit, so the transform origin of 2px 2px is the path's start, M2 2:
  // the tip keeps its place while the rest draws in.
  return (
    <div className="relative w-max">
      <svg
        aria-hidden
        width={26}
        height={26}
        viewBox="0 0 26 26"
        className="drop-shadow-[0_1px_2px_rgb(0_0_0/0.3)] transition-transform duration-120"
        style={{ transformOrigin: "2px 2px", scale: pressed ? 0.85 : 1 }}
      >
        <path
          d="M2 2 L21 12.2 L11.3 15 L6.3 22.8 Z"
          fill="#333333"
          stroke="#fff"
          strokeWidth={2.2}
          strokeLinejoin="round"
        />
      </svg>
      <span className="absolute top-6 left-5 whitespace-nowrap rounded-full bg-(--content-accent) px-2.5 py-0.5 font-semibold text-sm zq-clr-content-on-accent">
        {label}
      </span>
    </div>
  );
}

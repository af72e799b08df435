/*
 * Floats a toolbar over a drawing canvas, at the same size whatever the zoom. After a render the
 * bar is measured and placed by direct style writes, and each move of the view places it again
 * without a new render.
 */
import { type ReactElement, type ReactNode, useLayoutEffect, useRef } from "react";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { Rect } from "../text/text_layout.ts";

const GAP = 6;
const EDGE = 8;

interface BarOverPageProps {
  canvas: PageCanvas;
  /** What it belongs to, on the canvas. Asked again whenever the view moves. */
  getFrame(): Rect | undefined;
  label: string;
  children: ReactNode;
}

/** Buttons above what they act on, or below it where there is no room. */
export function BarOverPage({ canvas, getFrame, label, children }: BarOverPageProps): ReactElement {
  const bar = useRef<HTMLDivElement>(null);
  // No dependency list: a new frame, label or child can change place and size, so every render
  // measures anew and swaps the listener for one with the latest getFrame.
  useLayoutEffect(() => {
    const { zoomModule, frameScheduler } = canvas;
    const place = () => {
      const frame = getFrame();
      const element = bar.current;
      // Without a frame the bar stays where it was last put.
      if (!frame || !element) return;
      const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint({ x: frame.left, y: frame.top });
      const { zoomLevel, canvasWidth, canvasHeight } = zoomModule;
      const [width, height] = [element.offsetWidth, element.offsetHeight];
      const middle = canvasX + (frame.width * zoomLevel - width) / 2;
      const above = canvasY - GAP - height;
      const below = canvasY + frame.height * zoomLevel + GAP;
      // With a bar 40 high, a frame at 100 gives 100 - 6 - 40 = 54, which fits. One at 40 gives
      // -6, so the bar goes below, but no lower than the canvas's end.
      const top = above >= EDGE ? above : Math.min(below, canvasHeight - height - EDGE);
      // The left edge wins when the bar is wider than the canvas.
      element.style.left = `${Math.max(EDGE, Math.min(middle, canvasWidth - width - EDGE))}px`;
      element.style.top = `${top}px`;
    };
    place();
    return zoomModule.moves.addListener(() => frameScheduler.write(place));
  });
  return (
    <div
      ref={bar}
      role="toolbar"
      aria-label={label}
      className="pdf-floating absolute z-10 flex animate-appear items-center rounded-md p-1 text-ui font-medium shadow-50 zq-clr-background-elevated"
      // The selection stays, and so do the keys.
      onMouseDown={(event) => event.preventDefault()}
    >
      {children}
    </div>
  );
}

export function BarDivider(): ReactElement {
  return <hr className="mx-1.5 h-4 w-px border-0 bg-(--border)" />;
}

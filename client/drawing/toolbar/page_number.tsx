/*
 * Shows the number of the page in view while the canvas moves, and fades it out afterwards. A
 * listener on the zoom module's moves writes text and opacity straight into the element, and a
 * timer hides it again.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";

const HIDE_AFTER_MS = 1000;

/** Which page is in view, while the view moves. Written without a render, in the frames of a scroll. */
export function PageNumber({ controller }: { controller: DrawingCanvasController }): ReactElement {
  const label = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // The last text written, so that moves within one page leave the text node alone.
    let shown = "";
    const { pageManager, zoomModule } = controller;
    const stop = zoomModule.moves.addListener(() => {
      const element = label.current!;
      const total = pageManager.getPageCount();
      // A single page needs no number, and the label stays as it is.
      if (total < 2) return;
      const text = translate("{{pageNumber, number}} of {{totalPages, number}}", {
        pageNumber: pageManager.getCurrentVisiblePageIndex() + 1,
        totalPages: total,
      });
      if (text !== shown) element.textContent = shown = text;
      element.style.opacity = "1";
      // Each move starts the wait anew, so the label fades one second after the last of them.
      clearTimeout(timer);
      timer = setTimeout(() => {
        element.style.opacity = "0";
      }, HIDE_AFTER_MS);
    });
    return () => {
      // A timer left running would still write to the element after the component is gone.
      clearTimeout(timer);
      stop();
    };
  }, [controller]);
  return (
    <div
      ref={label}
      aria-hidden
      style={{ opacity: 0 }}
      className="drawing-page-page-number pointer-events-none absolute bottom-3 left-3 rounded-sm px-2 py-1 text-sm shadow-10 transition-opacity zq-clr-background-elevated zq-clr-content-secondary"
    />
  );
}

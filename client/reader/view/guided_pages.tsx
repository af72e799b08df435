/*
 * Covers pages outside the section being read with veils that can be lifted. Moves of the view and
 * page changes yield the page numbers in view, the guided reading says which of them are hidden,
 * and a portal draws their veils in the canvas's overlay. The buttons reveal one page or all of
 * them; the reactive list then shrinks and the veils go.
 */
import { type ReactElement, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { CANVAS_CONTROL } from "#client/drawing/canvas/pointer_input.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";

/** Of a page on which the buttons have their usual size. */
const USUAL_WIDTH = 560;

/** Somebody reads the pages of one section: the others lie behind a veil until they are asked for. */
export function GuidedPages({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  const { guidedReading } = tools;
  const isGuided = useReactive(
    () => guidedReading.getPagesToReadForCurrentPDF() !== undefined,
    [guidedReading],
    "isGuided",
  );
  return isGuided ? <Veils tools={tools} /> : null;
}

function Veils({ tools }: { tools: PdfReadingTools }): ReactElement {
  const {
    guidedReading,
    pdf: { canvas, renderer },
  } = tools;
  const [inView, setInView] = useState("");
  useEffect(() => {
    // Joined to a string because setting an equal string causes no new render: while pages 3 and 4
    // stay in view, the state stays "3,4" however often the view moves.
    const read = () => setInView(renderer.getPDFPageNumbersInView().join());
    // The listeners tell of later changes, so the first state is read by hand.
    read();
    const stopListening = [canvas.zoomModule.moves.addListener(read), canvas.store.pageChanges.addListener(read)];
    return () => {
      for (const stop of stopListening) stop();
    };
  }, [canvas, renderer]);
  const hidden = useReactive(
    () =>
      inView
        .split(",")
        .map(Number)
        .filter((page) => guidedReading.isHidden(page)),
    [inView, guidedReading],
    "hiddenPages",
  );
  const places = renderer.getPDFPageNumberToWorkspaceRect();
  const veils = hidden.map((page) => {
    const place = places.get(page);
    // With no page in view, the empty string becomes the number 0. A number that has no place gets
    // no veil.
    if (!place) return null;
    // The words grow with the page: at a width of 840 their zoom is 840 / 560 = 1.5.
    const { x, y, width, height } = place;
    return (
      <div
        key={page}
        data-test="Page Beyond Reading"
        className="pointer-events-none absolute bg-[color-mix(in_srgb,var(--background-secondary)_94%,transparent)]"
        style={{ left: x, top: y, width, height }}
      >
        <div
          className="flex flex-col items-center gap-3 pt-28 text-ui zq-clr-content-secondary"
          style={{ zoom: width / USUAL_WIDTH }}
        >
          {translate("Page {{page, number}} is not part of this section", { page })}
          <div {...{ [CANVAS_CONTROL]: "" }} className="pointer-events-auto flex gap-2">
            <Button onClick={() => guidedReading.reveal(page)}>{translate("Show page")}</Button>
            <Button kind="quiet" onClick={() => guidedReading.reveal(...places.keys())}>
              {translate("Show all pages")}
            </Button>
          </div>
        </div>
      </div>
    );
  });
  return createPortal(veils, canvas.overlay);
}

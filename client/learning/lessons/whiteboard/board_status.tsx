/*
 * Tells the student below the drawing that a figure is on its way. `isDrawing` only picks the
 * heading; the text and the progress, that of the "figures" stage, stay the same.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { WaitProgress } from "../slides/wait_progress.tsx";

/** On a board whose figure is still to come. The tutor begins without it. */
export function BoardStatus({ isDrawing }: { isDrawing: boolean }): ReactElement {
  return (
    <div
      role="status"
      data-test="Interactive Learn Whiteboard Status"
      className="mt-8 flex max-w-80 flex-col gap-1 text-ui"
    >
      <p className="font-semibold">{isDrawing ? translate("Drawing the figure…") : translate("Choosing a figure…")}</p>
      <p className="mb-2 zq-clr-content-secondary">{translate("It comes onto the board as soon as it is there.")}</p>
      <WaitProgress stage="figures" />
    </div>
  );
}

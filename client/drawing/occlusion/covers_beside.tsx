/*
 * Warns of covers that lie wholly beside the picture and lets them be picked one at a time. A
 * press on the button registers a ReviewMode and switches to it; while it is on, the component
 * puts a frame around each such cover in the overlay, and it returns to selecting once none is
 * left. Frames and presses rely on the same coversBeside test, so what is framed is also what can
 * be selected.
 */
import { type ReactElement, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, DCClientPoint, doBoxesMeet } from "../items/points.ts";
import { useSelectionUpdates } from "../toolbar/use_selection_updates.ts";
import type { DrawingCanvasMode, ToolName } from "../tools/canvas_tool.ts";

const MODE: ToolName = "oob_occlusion_review";

/** Covers that hide nothing of the picture, and would still be asked for. A press on the line shows them, to be deleted. */
export function CoversBeside({ controller, picture }: CoversBesideProps): ReactElement | null {
  useSelectionUpdates(controller, () => {});
  const isReviewing = useReactive(() => controller.getCurrentMode() === MODE, [controller], "isReviewingCovers");
  const covers = coversBeside(controller, picture);
  // The list of covers is a new array at each render. Joined to a string, the ids compare by
  // content, so the effects run again only when the set of covers or their order changes.
  const ids = covers.map(({ _id }) => _id).join();
  useEffect(() => {
    // No ids means that the last one was deleted or now meets the picture, so there is nothing
    // left to review.
    if (isReviewing && !ids) controller.setMode("select");
  }, [controller, isReviewing, ids]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: their names say when there are others
  useEffect(() => {
    if (!isReviewing) return;
    const frames = covers.map((cover) => frameAround(drawnBox(cover)));
    controller.overlay.append(...frames);
    // Removes just the frames that this run added, before the next run and when the component goes
    // away.
    return () => {
      for (const frame of frames) frame.remove();
    };
  }, [controller, isReviewing, ids]);
  // Stands after the hooks, as returning earlier would change how many of them run from one render
  // to the next.
  if (covers.length === 0) return null;
  return (
    <button
      type="button"
      className="absolute top-4 left-1/2 w-max max-w-[70%] -translate-x-1/2 rounded-md px-3 py-2 text-ui shadow-50 zq-clr-background-elevated zq-clr-content-danger"
      onClick={() => {
        // Registered before the switch, since setMode is given no more than the name. Each press
        // makes a new mode, which holds the picture box of the latest render.
        controller.addMode(MODE, new ReviewMode(controller, picture));
        controller.setMode(MODE);
      }}
    >
      {covers.length === 1
        ? translate("1 cover lies beside the picture")
        : translate("{{count, number}} covers lie beside the picture", { count: covers.length })}
    </button>
  );
}

interface CoversBesideProps {
  controller: DrawingCanvasController;
  picture: Box;
}

/**
 * A cover that still meets the picture with a part of its drawn box does not count.
 */
const coversBeside = ({ store }: DrawingCanvasController, picture: Box) =>
  store.getItemsArray().filter((item) => item.occlusionCard && !doBoxesMeet(drawnBox(item), picture));

function frameAround({ x, y, width, height }: Box): HTMLElement {
  const frame = document.createElement("div");
  // An outline takes no room of its own, so the frame keeps exactly the size of the cover's box.
  frame.style.cssText = `position:absolute;left:${x}px;top:${y}px;width:${width}px;height:${height}px;outline:2px solid var(--danger);border-radius:4px`;
  return frame;
}

/** Only these covers can be selected, until Escape. */
class ReviewMode implements DrawingCanvasMode {
  constructor(
    private readonly controller: DrawingCanvasController,
    private readonly picture: Box,
  ) {}

  getCursor(): string {
    return "default";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    const { selectionMode, store, zoomModule } = this.controller;
    // The event comes in client coordinates, while items are looked up in those of the workspace.
    const item = selectionMode.getItemAtPoint(zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event)));
    // Looked up again at each press, so covers deleted or moved since the mode began are judged as
    // they are now. Without an item under the pointer no id matches.
    const isBeside = coversBeside(this.controller, this.picture).some(({ _id }) => _id === item?._id);
    // A press on anything else clears the selection.
    store.selectItems(isBeside ? [item!._id] : []);
  }

  /**
   * The press alone selects, so moving and letting go have nothing to do.
   */
  onPointerMove(): void {}

  onPointerUp(): void {}

  onPointerCancel(): void {}

  onKeyDown({ key }: KeyboardEvent): boolean {
    if (key === "Escape") this.controller.setMode("select");
    // True for Escape alone, the one key used here.
    return key === "Escape";
  }
}

import type { DrawingCanvasController } from "../canvas/controller.ts";
import { DCCanvasFramePoint } from "../items/points.ts";
import { canTurn } from "../tools/select_tool.ts";

const GAP = 12;
/** The handle that turns the selection stands there. */
const TURN_HANDLE = 30;
/** And the plus below a node of a mind map there. */
const HANDLE_BELOW = 18;
const EDGE = 8;
/** The tools stand at one side. */
const TOOLS = 54;
/** Beside a picture they stand at the right. */
const ZOOM_BUTTONS = 46;

/** Centred above what is selected or below it, where it covers less. After each render: its own width decides. */
export function placeMenu(menu: HTMLElement, controller: DrawingCanvasController): void {
  const { selectionMode, zoomModule, store, options } = controller;
  const frame = selectionMode.frameOfSelection()?.getUnrotatedBoundingBox();
  if (!frame) return;
  const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint(frame);
  const { zoomLevel, canvasWidth, canvasHeight } = zoomModule;
  const [width, height] = [menu.offsetWidth, menu.offsetHeight];
  const middle = canvasX + (frame.width * zoomLevel - width) / 2;
  const right = options.isOnPicture ? EDGE + ZOOM_BUTTONS : TOOLS;
  const left = Math.max(TOOLS, Math.min(middle, canvasWidth - width - right));
  const above = canvasY - GAP - (canTurn(selectionMode.getSelectedItems()) ? TURN_HANDLE : 0) - height;
  const below = canvasY + frame.height * zoomLevel + GAP + HANDLE_BELOW;
  const coveredAt = (top: number) => {
    const { x, y } = zoomModule.canvasToWorkspacePoint(new DCCanvasFramePoint(left, top));
    return store.queryRect({ x, y, width: width / zoomLevel, height: height / zoomLevel }).length;
  };
  const hasRoomBelow = below + height + EDGE <= canvasHeight;
  // Labels of a picture stand in columns: who covers one goes on to the next one below.
  const isOfCovers = selectionMode.getSelectedItems().every(({ occlusionCard }) => occlusionCard);
  const isAbove = above >= EDGE && (isOfCovers || !(hasRoomBelow && coveredAt(above) > coveredAt(below)));
  menu.style.left = `${left}px`;
  menu.style.top = `${isAbove ? above : Math.min(below, canvasHeight - height - EDGE)}px`;
  menu.style.visibility = "";
}

import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { DCClientPoint } from "../items/points.ts";
import { backgroundMenuEntries, selectionMenuEntries } from "../toolbar/canvas_menus.ts";
import { keysOfTools, toolNames } from "../tools/canvas_tool.ts";

/** The keys of a canvas that has the focus. Answers whether it was one of them: then nobody else may act on it. */
export function runCanvasKey(event: KeyboardEvent, controller: DrawingCanvasController): boolean {
  const hasMod = event.ctrlKey || event.metaKey;
  const letter = letterOfKey(event);
  if (hasMod && !event.altKey && (letter === "z" || letter === "y")) {
    const { undoRedo } = controller;
    const isRedo = letter === "y" || event.shiftKey;
    // What was drawn last may not be a step yet.
    undoRedo.closeStep();
    // Then the key is for the notes: flashcards may have been made of a PDF.
    if (!(isRedo ? undoRedo.canRedo : undoRedo.canUndo).getNonReactive()) return false;
    void (isRedo ? undoRedo.redo() : undoRedo.undo());
    return true;
  }
  const { clipboard } = controller;
  if (controller.options.readOnly) return runZoomKey(event, controller);
  if (hasMod && !event.altKey && !event.shiftKey && (letter === "c" || letter === "x" || letter === "v")) {
    void { c: () => clipboard.copy(), x: () => clipboard.cut(), v: () => clipboard.paste() }[letter]();
    return true;
  }
  if (controller.onKeyDown(event)) return true;
  if (runZoomKey(event, controller)) return true;
  const tool = toolNames.find((name) => {
    const action = keysOfTools[name];
    return action && matchesShortcutAction(event, action);
  });
  if (!tool || !controller.canUse(tool)) return false;
  controller.setMode(tool);
  return true;
}

function runZoomKey({ ctrlKey, key, metaKey }: KeyboardEvent, { zoomModule }: DrawingCanvasController): boolean {
  if (!ctrlKey && !metaKey) return false;
  if (key === "=" || key === "+") zoomModule.zoomIn();
  else if (key === "-") zoomModule.zoomOut();
  else if (key === "0") zoomModule.zoomAroundCenterPoint(1);
  else return false;
  return true;
}

/** A right click selects what is below it, unless that is selected already. */
export function openCanvasMenu(event: MouseEvent, controller: DrawingCanvasController): void {
  if (controller.options.readOnly) return;
  const { zoomModule, store, selectionMode } = controller;
  const point = zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  const item = selectionMode.getItemAtPoint(point);
  const isOnSelection = selectionMode.frameOfSelection()?.containsPoint(point);
  if (item && !isOnSelection) {
    controller.setMode("select");
    store.selectItems([item._id]);
  }
  const hasSelection = store.getSelectedItemIds().length > 0 && (item || isOnSelection);
  showContextMenu(event, hasSelection ? selectionMenuEntries(controller) : backgroundMenuEntries(controller, point));
}

import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { toolOfKey } from "../toolbar/toolbar.tsx";

/** The keys of a canvas that has the focus. Answers whether it was one of them: then nobody else may act on it. */
export function runCanvasKey(event: KeyboardEvent, controller: DrawingCanvasController): boolean {
  const hasMod = event.ctrlKey || event.metaKey;
  const letter = letterOfKey(event);
  if (hasMod && !event.altKey && (letter === "z" || letter === "y")) {
    void (letter === "y" || event.shiftKey ? controller.undoRedo.redo() : controller.undoRedo.undo());
    return true;
  }
  if (controller.onKeyDown(event)) return true;
  const { zoomModule } = controller;
  if (hasMod && (event.key === "=" || event.key === "+")) zoomModule.zoomIn();
  else if (hasMod && event.key === "-") zoomModule.zoomOut();
  else if (hasMod && event.key === "0") zoomModule.zoomAroundCenterPoint(1);
  else {
    const tool = toolOfKey((action) => matchesShortcutAction(event, action));
    if (!tool || !controller.canUse(tool)) return false;
    controller.setMode(tool);
  }
  return true;
}

/*
 * Handles a key pressed while whole lines are selected, and answers whether it did, so that false
 * leaves the key to others. Command keys come first and can take over any key listed here.
 */
import type { HierarchyEditorTreeController } from "./controller.ts";
import { commandKeys } from "./needs.ts";

/** Keys pressed while whole lines are selected. */
export function handleSelectionKey(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
  const selected = outline.focus.selectedNodes;
  if (selected.length === 0) return false;
  if (commandKeys().run(event, outline)) return true;
  const isMod = event.ctrlKey || event.metaKey;
  // With Shift held, `event.key` is "Z"; only in lower case does it reach "mod+z", where Shift
  // then chooses redo.
  const key = isMod ? `mod+${event.key.toLowerCase()}` : event.key;
  switch (key) {
    case "ArrowUp":
    case "ArrowDown": {
      const direction = key === "ArrowUp" ? -1 : 1;
      if (event.shiftKey) outline.selection.expandRelative(direction);
      else outline.focus.focusOn(direction < 0 ? selected[0] : selected.at(-1)!);
      return true;
    }
    case "Escape":
      outline.focus.focusOn(selected.at(-1)!);
      return true;
    case "Enter":
      outline.onPressedEnter();
      return true;
    case "Backspace":
    case "Delete":
      outline.removeSelectedLines();
      return true;
    case "mod+a":
      outline.selection.selectAll();
      return true;
    case "mod+z":
      void (event.shiftKey ? outline.redo() : outline.undo());
      return true;
    case "mod+y":
      void outline.redo();
      return true;
    default:
      return false;
  }
}

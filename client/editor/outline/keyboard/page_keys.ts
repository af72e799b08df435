import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { getActiveOrFirstHierarchyEditorTree } from "../outlines_on_screen.ts";
import { handleOutlineKey, isSelectAllKey } from "./selection_keys.ts";

const HAVE_KEYS_OF_THEIR_OWN = "input, textarea, select, [contenteditable], dialog, [role=dialog], [role=menu]";

/**
 * Undo, redo and select all while no line has the caret: after a click on a box, an arrow or a button. Whoever reads an article selects
 * that, and not the notes beside it.
 */
export function handleGlobalKeydown(event: KeyboardEvent): void {
  if (event.defaultPrevented || !(event.ctrlKey || event.metaKey) || !(event.target instanceof Element)) return;
  const isBlocked = FocusManager.getFocusedElementId()?.some((step) => step.blockUndoRedo);
  if (isBlocked || event.target.closest(HAVE_KEYS_OF_THEIR_OWN)) return;
  const reading = event.target.closest("[role=document]");
  if (reading && isSelectAllKey(event)) {
    getSelection()!.selectAllChildren(reading.querySelector(".select-text") ?? reading);
    event.preventDefault();
    return;
  }
  const outline = getActiveOrFirstHierarchyEditorTree();
  if (outline && handleOutlineKey(event, outline.controller)) event.preventDefault();
}

import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { pressInTurn } from "#client/ui/focus/held_keys.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { commandKeys } from "../needs.ts";
import { waitingCut } from "../pasting/waiting_cut.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";

/** Keys pressed while whole lines are selected. */
export function handleSelectionKey(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
  const { focus, selection, tree } = outline;
  const selected = focus.selectedNodes;
  if (selected.length === 0) return false;
  if (commandKeys().run(event, outline)) return true;
  const isMod = event.ctrlKey || event.metaKey;
  if (isMod && handleOutlineKey(event, outline)) return true;
  const [first, last] = isMod ? [tree.nodesAsList[1], tree.nodesAsList.at(-1)!] : [selected[0], selected.at(-1)!];
  if (isMod && event.key !== "Home" && event.key !== "End") return false;
  // Within words these select further. Lines are selected to their ends already, and are to stay so.
  if (event.shiftKey && !isMod && /^(?:Home|End|Page(?:Up|Down)|Arrow(?:Left|Right))$/.test(event.key)) return true;
  // Portals and columns hold no caret themselves.
  const firstLine = first.nodeType === EditorNodeType.ZIB ? first : (focus.nextLine(first, 1) ?? tree.root);
  const leaveAtEnd = () => focus.focusNear(last.nodeType === EditorNodeType.ZIB ? last.row : tree.endRow(last) - 1);
  switch (event.key) {
    case "ArrowUp":
      if (event.shiftKey) selection.expandSelectionRelative(-1);
      else focus.focusOn(firstLine);
      return true;
    case "ArrowDown":
      if (event.shiftKey) selection.expandSelectionRelative(1);
      else leaveAtEnd();
      return true;
    case "ArrowLeft":
    case "Home":
    case "PageUp":
      focus.focusOn(firstLine, 0);
      return true;
    case "ArrowRight":
    case "End":
    case "PageDown":
      leaveAtEnd();
      return true;
    case "Escape":
      waitingCut.clear();
      if (!selection.returnFromSelectAll()) leaveAtEnd();
      return true;
    case "Enter":
      outline.onPressedEnter();
      return true;
    case "Backspace":
    case "Delete":
      void outline.removeZibs();
      return true;
    default:
      if (event.key.length === 1 && event.key !== " " && !event.altKey) return typeBelow(event, outline);
      // The browser would scroll the selection out of sight.
      return event.key === " ";
  }
}

/**
 * Who drags from one paragraph into the next and writes gets a line below them. The selected ones stay: they may have been selected long ago,
 * before some work in another pane.
 */
function typeBelow(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
  const { focus, readOnly, tree } = outline;
  const isDocument = focus.focusId.at(-1)?.type === FocusContext.HierarchyEditorTree;
  // Beside practice, digits are grades.
  const isInPane = focus.focusId.some(({ type }) => type === FocusContext.WindowPane);
  if (readOnly || !isDocument || !isInPane || focus.selectedNodes.at(-1)?.portalId !== tree.rootId) return false;
  outline.onPressedEnter();
  // Behind a selected column there is no place for one.
  if (focus.selectedNodes.length === 0) pressInTurn([event]);
  return true;
}

export function isSelectAllKey(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && letterOfKey(event) === "a";
}

/** Combinations with Control or Command that need neither a caret nor a selection. */
export function handleOutlineKey(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean {
  if (event.altKey) return false;
  switch (`${event.shiftKey ? "shift+" : ""}${letterOfKey(event)}`) {
    case "a":
      outline.selection.globalCtrlASelectAll();
      return true;
    case "z":
      void outline.undo();
      return true;
    case "shift+z":
    case "y":
      void outline.redo();
      return true;
    default:
      return false;
  }
}

import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SparklesOneIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { isPopupOpen } from "#client/ui/popups/popup_hosts.ts";
import { CommandLookup } from "../commands/command_lookup.ts";
import { actionOfCommand } from "../commands/slash_command_controller.ts";
import { getActiveOrFirstHierarchyEditorTree } from "../outline/outlines_on_screen.ts";

const SELECTED_LINE = ".outline-line.is-selected";
const BAR_HEIGHT = 48;
const NONE: readonly string[] = [];
/** The focus changes with every key, and this does not. */
const selectedIds = new ReactiveVar(NONE);

/** From now on a small bar stands beside selected lines. */
export function provideSelectionMenu(): void {
  Tracker.autorun(() => selectedIds.set(selectedLines()), "selectedIds");
  createRoot(document.createElement("div")).render(<SelectionContextMenu />);
}

function SelectionContextMenu(): ReactElement | null {
  // It would stand in front of a dialog.
  const selected = useReactive(() => (isPopupOpen() ? NONE : selectedIds.get()), [], "SelectionContextMenu");
  const first = selected.length > 0 && document.querySelector(SELECTED_LINE);
  if (!first || getActiveOrFirstHierarchyEditorTree()?.controller.readOnly) return null;
  let box = visibleBoxOf(first);
  const getBoundingClientRect = () => {
    const line = document.querySelector(SELECTED_LINE);
    // Scrolled far away, none of them is in the page, and the bar stays where it was.
    if (line) box = visibleBoxOf(line);
    return box;
  };
  return (
    <Popup
      key={selected[0]}
      anchor={{ getBoundingClientRect, element: first }}
      placement="top-end"
      dontTakeFocus
      className="[.is-dragging-lines_&]:hidden"
      aria-label={translate("Selected lines")}
      data-test="selected-text-menu"
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the lines stay selected while its button is pressed */}
      <div className="flex p-1" onMouseDown={(event) => event.preventDefault()}>
        <AskAiButton />
        <IconButton icon={TrashIcon} label={translate("Delete")} onClick={removeSelectedLines} />
      </div>
    </Popup>
  );
}

/** Nothing where no model may see the lines. */
function AskAiButton(): ReactElement | null {
  const outline = getActiveOrFirstHierarchyEditorTree();
  const lookup = outline && new CommandLookup(outline.controller);
  const action = lookup && actionOfCommand("askAi");
  if (!action?.isOffered?.(lookup!)) return null;
  return <IconButton icon={SparklesOneIcon} label={translate("Ask AI")} onClick={() => void action.run(lookup!)} />;
}

/** A selection that begins above what is in view has its bar at the upper edge of the pane. */
function visibleBoxOf(line: Element): DOMRect {
  const { left, top, width, height } = line.getBoundingClientRect();
  const paneTop = line.closest(".zq-pane__body")?.getBoundingClientRect().top ?? 0;
  return new DOMRect(left, Math.max(top, paneTop + BAR_HEIGHT), width, height);
}

function selectedLines(): readonly string[] {
  const props = FocusManager.getFocusProps();
  return (props?.type === FocusPropsType.SelectedRange && props.selectedRange) || NONE;
}

function removeSelectedLines(): void {
  const outline = getActiveOrFirstHierarchyEditorTree()?.controller;
  void outline?.removeZibs(outline.focus.selectedNodes, RemoveReason.EDITOR_REMOVE_SELECTION_MENU);
}

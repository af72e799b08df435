import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";

/** The path of all that is in a pane. */
export function focusIdOfPane(paneId: string): FocusId {
  return [{ type: FocusContext.WindowManager }, { type: FocusContext.WindowPane, key: paneId }];
}

/** The path of a document's outline, with its title. */
export function focusIdOfOutline(paneId: string): FocusId {
  return [...focusIdOfPane(paneId), { type: FocusContext.HierarchyEditorTree }];
}

/** Puts the caret into a line, which may still be on its way to the screen. The title is the line of the document itself. */
export function focusLine(paneId: string, portalId: string, zibId: string, offset: number): void {
  const path = [
    ...focusIdOfOutline(paneId),
    { type: FocusContext.HierarchyEditorTreePortal, key: portalId },
    { type: FocusContext.HierarchyEditorTreeZib, key: zibId },
    { type: FocusContext.RichTextEditor },
  ];
  FocusManager.takeFocus(path, { anchor: offset, focus: offset });
}

import { FocusContext, type FocusStep } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";

const focusedOfKind = (type: FocusStep["type"]): string | undefined => {
  const step = FocusManager.getFocusedElementId()?.findLast((each) => each.type === type);
  return step && "key" in step ? String(step.key) : undefined;
};

/** The note with the caret, and the portal that it is seen through. */
export const focusedZibId = () => focusedOfKind(FocusContext.HierarchyEditorTreeZib);
export const focusedPortalId = () => focusedOfKind(FocusContext.HierarchyEditorTreePortal);

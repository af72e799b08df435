import { type FocusId, pathToText } from "#client/records/focus_id.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { FocusManager } from "./focus_manager.ts";

/** Whether the element of the path has the focus or holds what has it. Other moves of the focus don't render it anew. */
export function useIsInFocusOrHasChildInFocus(path: FocusId | undefined): boolean {
  const read = () => {
    FocusManager.getReactOnWindowFocusId(path);
    return Tracker.nonreactive(() => FocusManager.isInFocusOrHasChildInFocus(path));
  };
  return useReactive(read, [pathToText(path)], "useIsInFocusOrHasChildInFocus");
}

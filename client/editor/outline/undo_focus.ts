import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";

interface FocusSnapshot {
  path: FocusId | undefined;
  props: FocusProps | undefined;
}

/** Edits are written after they are on screen, when the user may be elsewhere already. */
let focusOfEdit: FocusSnapshot | undefined;

function currentFocus(): FocusSnapshot {
  return { path: FocusManager.getFocusedElementId(), props: FocusManager.getFocusProps() };
}

/** What undo and redo remember with each step. */
export const undoFocusOfOutlines = {
  take: (): unknown => focusOfEdit ?? currentFocus(),
  restore(focus: unknown): void {
    const { path, props } = focus as FocusSnapshot;
    FocusManager.restoreFocusFromGlobalUndoRedo(path, props);
  },
};

/** To be called in the moment of an edit, before it moves the caret; the answer then wraps its write. */
export function rememberFocusOfEdit(): <T>(
  write: (body: () => Promise<T>) => Promise<T>,
  body: () => Promise<T>,
) => Promise<T> {
  const before = currentFocus();
  let after = before;
  queueMicrotask(() => {
    after = currentFocus();
  });
  return async (write, body) => {
    try {
      return await write(async () => {
        focusOfEdit = before;
        const result = await body();
        focusOfEdit = after;
        return result;
      });
    } finally {
      focusOfEdit = undefined;
    }
  };
}

import { expect, test } from "vitest";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { rememberFocusOfEdit, undoFocusOfOutlines } from "./undo_focus.ts";

test("an edit whose write overlaps with another one is remembered with its own place", async () => {
  const editAt = (key: string) => {
    FocusManager.setFocusedElementId([{ type: FocusContext.HierarchyEditorTreeZib, key }]);
    return rememberFocusOfEdit();
  };
  const [first, second] = [editAt("first"), editAt("second")];
  FocusManager.setFocusedElementId(undefined);
  let endFirst = () => {};
  const firstWrite = first(
    (run) => run(),
    () => new Promise<void>((resolve) => (endFirst = resolve)),
  );
  const path = await second(
    (run) => run(),
    async () => {
      endFirst();
      await firstWrite;
      return (undoFocusOfOutlines.take() as { path?: FocusId }).path;
    },
  );
  expect(path?.at(-1)?.key).toBe("second");
});

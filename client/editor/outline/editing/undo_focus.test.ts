import { expect, test, vi } from "vitest";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { type OutlineOnScreen, outlinesOnScreen } from "../outlines_on_screen.ts";
import { rememberFocusOfEdit, undoFocusOfOutlines, whenUndoneStepIsShown } from "./undo_focus.ts";

test("an edit whose write overlaps with another one is remembered with its own place", async () => {
  const editAt = (key: string) => {
    FocusManager.setFocusedElementId([{ type: FocusContext.HierarchyEditorTreeZib, key }]);
    return rememberFocusOfEdit();
  };
  const [first, second] = [editAt("first"), editAt("second")];
  // With no focus left, "second" can only come from what `rememberFocusOfEdit` kept.
  FocusManager.setFocusedElementId(undefined);
  let endFirst = () => {};
  const firstWrite = first(
    (run) => run(),
    () => new Promise<void>((resolve) => (endFirst = resolve)),
  );
  const path = await second(
    (run) => run(),
    async () => {
      // The first write stays pending until here, so it ends while the second is still running.
      // The `take` after it must not fall back to "first" or to nothing.
      endFirst();
      await firstWrite;
      return (undoFocusOfOutlines.take() as { path?: FocusId }).path;
    },
  );
  expect(path?.at(-1)?.key).toBe("second");
});

test("who has gone on to another document while a long step was taken back stays there", async () => {
  const zibs = await import("#client/model/zib/zib_collection.ts");
  const findOne = vi.fn();
  vi.spyOn(zibs, "getZibCollection").mockReturnValue({ findOne } as never);
  const pathOf = (key: string): FocusId => [{ type: FocusContext.HierarchyEditorTree, key }];
  for (const rootId of ["left", "next"]) {
    const controller = { focus: { focusId: pathOf(rootId) }, tree: { rootId }, notes: {} };
    outlinesOnScreen.add({ controller, view: {} } as OutlineOnScreen);
  }
  const restoredTo = () => FocusManager.getFocusedElementId()?.at(-1)?.key;
  const undoLong = (foundLater: unknown) => {
    FocusManager.setFocusedElementId(pathOf("left"));
    const before = undoFocusOfOutlines.take();
    FocusManager.setFocusedElementId(pathOf("next"));
    // Set after the user has moved to "next", so this is the answer a lookup gets during
    // `restore`.
    findOne.mockReturnValue(foundLater);
    undoFocusOfOutlines.restore(before, before);
    return restoredTo();
  };
  // A document that is still found leaves the user in "next"; one that is gone sends them back to
  // "left".
  expect([undoLong({}), undoLong(undefined)]).toEqual(["next", "left"]);
  outlinesOnScreen.clear();
});

test("undo leads to a line that has left the document, and to what was changed on a page without one", async () => {
  const goToZib = vi.fn();
  const zibOf = (_id: string) => ({ _id, goToZib: () => goToZib(_id), isDescendantOfAsync: async () => false });
  const notes = new Map(["moved", "todo", "doc"].map((id) => [id, zibOf(id)]));
  const zibs = await import("#client/model/zib/zib_collection.ts");
  vi.spyOn(zibs, "getZibCollection").mockReturnValue({ findOneAsync: async (id: string) => notes.get(id) } as never);
  const trash: FocusId = [{ type: FocusContext.HierarchyEditorTree, key: "trash" }];
  const preview = { focus: { focusId: trash }, tree: { rootId: "preview" }, notes: {} };
  outlinesOnScreen.add({ controller: preview, view: {} } as unknown as OutlineOnScreen);
  // Somebody has clicked what is shown there.
  FocusManager.setFocusedElementId([...trash, { type: FocusContext.HierarchyEditorTreeZib, key: "gone" }]);
  const onPage = undoFocusOfOutlines.take();
  outlinesOnScreen.clear();
  const focusId: FocusId = [{ type: FocusContext.HierarchyEditorTree, key: "doc" }];
  // Only "there" has a line in the document; "moved" and "gone" get an empty list.
  const tree = { rootId: "doc", nodesOf: (id?: string) => (id === "there" ? [{}] : []) };
  const controller = { focus: { focusId }, documentId: "doc", tree, notes: {} };
  outlinesOnScreen.add({ controller, view: {} } as unknown as OutlineOnScreen);
  const inLine = (key: string) => {
    const portal = { type: FocusContext.HierarchyEditorTreePortal, key: "doc" };
    FocusManager.setFocusedElementId([...focusId, portal, { type: FocusContext.HierarchyEditorTreeZib, key }]);
    return undoFocusOfOutlines.take();
  };
  const collection = { collectionName: "quanta", findOneRaw: (id: string) => notes.get(id) };
  const writes = ["gone", "todo"].map((id) => ({ collection, id })) as never[];
  for (const focus of [inLine("there"), inLine("moved"), onPage]) {
    undoFocusOfOutlines.restore(focus, inLine("there"), writes);
    // The Zibs are looked up asynchronously, so each round has to settle before the next moves the
    // focus.
    await whenUndoneStepIsShown();
  }
  expect(goToZib.mock.calls).toEqual([["moved"], ["todo"]]);
  outlinesOnScreen.clear();
});

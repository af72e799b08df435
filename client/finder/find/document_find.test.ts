import { expect, onTestFinished, test, vi } from "vitest";
import { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { MemoryNotes } from "#client/editor/outline/notes/memory_notes.ts";
import { failures } from "#client/runtime/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { DocumentFind } from "./document_find.ts";

test("a replacement that could not be written is not counted", async () => {
  onTestFinished(provide(failures, { ...failures(), report() {} }));
  const notes = MemoryNotes.fromOutline("doc\n  water");
  vi.spyOn(notes, "write").mockRejectedValue(new Error("No write"));
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId: [] });
  await outline.open();
  const find = new DocumentFind(outline);
  find.query = "water";
  find.refresh([]);
  expect(find.state.getNonReactive().numMatches).toBe(1);
  expect(await find.replaceAll("ice")).toBeUndefined();
});

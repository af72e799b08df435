/*
 * Tests replacing text across a document: what is counted, what is written and what is left alone.
 * One test runs on notes in memory whose writes fail, the others on stored documents opened
 * through a shared helper. Each waits until the outline has grown, since matches are counted in
 * the lines that are shown.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { lineTexts } from "#client/editor/line/needs.ts";
import { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { MemoryNotes } from "#client/editor/outline/notes/memory_notes.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { linkSearchPortalToTag } from "#client/model/tables/new_tables.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { FieldType, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { failures } from "#client/runtime/needs.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { DocumentFind } from "./document_find.ts";

test("a replacement that could not be written is not counted", async () => {
  // The write below is meant to fail, so its report is swallowed for this test.
  onTestFinished(provide(failures, { ...failures(), report() {} }));
  const notes = MemoryNotes.fromOutline("doc\n  water");
  vi.spyOn(notes, "write").mockRejectedValue(new Error("No write"));
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId: [] });
  await outline.open();
  await outline.grower.whenDone();
  const find = new DocumentFind(outline);
  find.query = "water";
  // Counts the matches in the shown lines at once. Unlike `find`, it starts no search through the
  // index.
  find.refresh([]);
  expect(find.state.getNonReactive().numMatches).toBe(1);
  // The line did match, so it is the failed write that holds back the counts.
  expect(await find.replaceAll("ice")).toBeUndefined();
});

/** The find bar over a stored document, with this text in it. */
async function openFind(document: ZibObject, query: string): Promise<DocumentFind> {
  setCurrentKnowledgeBaseId(document.owner);
  onTestFinished(() => setCurrentKnowledgeBaseId(undefined));
  const notes = getZibNotes(document.owner);
  const texts = { read: (id: string) => notes.text(id), triggerExternalTextUpdateVersion() {} };
  // Replacing goes through this service, so it has to read and write the same notes as the
  // outline. It is taken back when the test ends.
  onTestFinished(provide(lineTexts, { ...texts, write: (id, next) => notes.writeText(id, next) }));
  const outline = new HierarchyEditorTreeController({ notes, rootId: document._id, focusId: [] });
  await outline.open();
  await outline.grower.whenDone();
  const find = new DocumentFind(outline);
  find.query = query;
  find.refresh([]);
  return find;
}

test("a replacement leaves boxes ticked, whose word nobody sees", async () => {
  const zib = await openOutline("column\ndoc\n  yes or no\n    box");
  await zib("column").addPowerupByCode(BuiltInPowerupCode.Slot);
  await zib("column").update({ field_type: FieldType.CHECKBOX });
  // The key refers to the column, which makes this line a value in a checkbox column, with "Yes"
  // as its stored word.
  await zib("box").updateZibProperties({ key: [{ i: "q", _id: "column" }], value: ["Yes"] });
  const find = await openFind(zib("doc"), "yes");
  // Case is ignored, so the line and the word in the box both match. The box is found, yet counts
  // neither as replaced nor as left elsewhere.
  expect(find.state.getNonReactive().numMatches).toBe(2);
  expect(await find.replaceAll("aye")).toEqual({ places: 1, placesElsewhere: 0 });
  expect([zib("yes or no").key, zib("box").value]).toEqual([["aye or no"], ["Yes"]]);
});

test("a replacement leaves rows of a table that live in another document", async () => {
  // Both rows will show in the table, but only "own row" lies below "doc".
  const zib = await openOutline("other\n  far row\ndoc\n  table\n    tag\n      own row");
  await zib("table").setViewType(SearchPortalViewType.TABLE);
  await linkSearchPortalToTag({ searchPortal: zib("table"), tag: zib("tag") });
  for (const id of ["own row", "far row"]) {
    await zib(id).addTypeParent(zib("tag"));
    await zib(id).addToPortal("table");
  }
  const find = await openFind(zib("doc"), "row");
  // The rows of a table are read after `refresh` has returned, so the count arrives late and is
  // polled for.
  await expect.poll(() => find.state.getNonReactive().numMatches).toBe(2);
  // "far row" is found through the table, but it is no descendant of the open document. It is
  // counted as elsewhere and keeps its text.
  expect(await find.replaceAll("line")).toEqual({ places: 1, placesElsewhere: 1 });
  expect([zib("own row").key, zib("far row").key]).toEqual([["own line"], ["far row"]]);
});

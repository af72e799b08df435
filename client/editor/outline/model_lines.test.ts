import { beforeEach, expect, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { HierarchyEditorTreeController } from "./controller.ts";
import { EditorNodeType } from "./editor_tree_node.ts";
import { insertPortalAfterFocus, removeSelectionFromPortal, wrapInPortal } from "./portal_lines.ts";
import { provideOutline } from "./provide_outline.ts";
import { getZibNotes, provideLineTexts } from "./zib_notes.ts";

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(async () => {
  zib = await openOutline("doc\n  a\n    a1\n  b\n  c");
  provideLineTexts();
  FocusManager.setFocusedElementId(undefined);
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  outline = new HierarchyEditorTreeController({ notes: getZibNotes(zib("doc").owner), rootId: "doc", focusId });
  await outline.open();
});

/** Lines as they stand, portals as "((", the caret as "|". */
async function shown(): Promise<string> {
  await outline.sync.whenDone();
  const rows = outline.nodesAsList.slice(1).map((node) => {
    const text = node.nodeType === EditorNodeType.PORTAL ? "((" : (outline.texts.richTextOf(node.zibId)[0] ?? "");
    return `${"  ".repeat(node.depth - 1)}${text}${outline.focus.node === node ? "|" : ""}`;
  });
  return rows.join("\n");
}

test("portals are made, filled and emptied", async () => {
  await insertPortalAfterFocus(outline, zib("a"), "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  |\nb\nc");
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  \n((\n  b|\n  c");
  const portalId = outline.focus.focusedPortalId!;
  outline.focus.selectRange(["b", "c"], portalId);
  await removeSelectionFromPortal(outline, zib(portalId));
  expect(await shown()).toBe("a\n  a1\n((\n  |");
  expect(zib("b").parent).toBeNull();
});

test("lines leave a portal at its ends, and Enter in it makes a line beside its item", async () => {
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  b|\n  c");
  await outline.outdent();
  expect(await shown()).toBe("a\n  a1\nb|\n((\n  c");
  outline.focusOnChild(outline.nodesAsList.at(-1)!.portalId, "c");
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nb\n((\n  c\n  |");
});

test("a filter shows lines with what they stand in, and leaves what is stored", async () => {
  provideOutline();
  await zib("a").portalContext("doc").setIsCollapsed(true);
  outline.showOnly(["a1", "c"]);
  expect(await shown()).toBe("a\n  a1\nc");
  outline.showOnly(undefined);
  expect(await shown()).toBe("a\nb\nc");
});

test("only in a folder is every new line a document", async () => {
  await zib("a").setIsDocument(true);
  const newLine = async () => {
    outline.focusOnChild("doc", "c");
    outline.onPressedEnter();
    await outline.writes.whenIdle();
    return zib(outline.focus.focusedZibId!).isTaggedAsDocument();
  };
  const besideDocument = await newLine();
  await zib("doc").setIsFolder(true);
  expect([besideDocument, await newLine()]).toEqual([false, true]);
});

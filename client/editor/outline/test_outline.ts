import { openOutline } from "#client/model/zib/test_zibs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { HierarchyEditorTreeController } from "./controller.ts";
import { getZibNotes, provideLineTexts } from "./notes/zib_notes.ts";
import { EditorNodeType } from "./tree/editor_tree_node.ts";

/** For tests: the outline of a small document in memory, and a function from id to Zib. */
export async function openTestOutline() {
  const zib = await openOutline("doc\n  a\n    a1\n  b\n  c");
  provideLineTexts();
  FocusManager.setFocusedElementId(undefined);
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  const outline = new HierarchyEditorTreeController({ notes: getZibNotes(zib("doc").owner), rootId: "doc", focusId });
  await outline.open();
  await outline.grower.whenDone();
  return { outline, zib };
}

/** Lines as they stand, portals as "((", the caret as "|". */
export async function shownIn(outline: HierarchyEditorTreeController): Promise<string> {
  await outline.sync.whenDone();
  const rows = outline.nodesAsList.slice(1).map((node) => {
    const text = node.nodeType === EditorNodeType.PORTAL ? "((" : (outline.texts.richTextOf(node.zibId)[0] ?? "");
    return `${"  ".repeat(node.depth - 1)}${text}${outline.focus.node === node ? "|" : ""}`;
  });
  return rows.join("\n");
}

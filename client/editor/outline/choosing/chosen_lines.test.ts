/*
 * Ticks lines of a small outline in memory, singly, in ranges and all at once, and checks which
 * ids, topmost lines and first run result.
 */
import { expect, test } from "vitest";
import { HierarchyEditorTreeController } from "../controller.ts";
import { MemoryNotes } from "../notes/memory_notes.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";
import { ChosenLines } from "./chosen_lines.ts";

async function open() {
  const notes = MemoryNotes.fromOutline("doc\n  a\n    b\n  c\n  d\n  e");
  // The last one is a table: it goes along like any line.
  notes.typeOf = (id) => (id === "e" ? EditorNodeType.TABLE : EditorNodeType.ZIB);
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId: [] });
  await outline.open();
  await outline.grower.whenDone();
  const node = (id: string) => outline.getNodeForZibAndPortal(id, "doc")!;
  const chosen = new ChosenLines(outline.tree);
  return { chosen, node, ids: () => [...chosen.nodeIds.getNonReactive()].sort().join("") };
}

test("a range that becomes shorter takes its ticks along, also those that were there before it", async () => {
  const { chosen, node, ids } = await open();
  chosen.toggle(node("e"));
  chosen.applyToRange(node("a"), node("e"), true);
  // The range shrinks from a–e to a–c, so d and e get the opposite of true. That also takes the
  // tick that e had from the toggle.
  chosen.applyToRange(node("a"), node("c"), true);
  expect(ids()).toBe("abc");
  chosen.endRange();
  // The anchor may stand below the target, as the rows are sorted first: b and c lose their ticks.
  chosen.applyToRange(node("c"), node("b"), false);
  expect(ids()).toBe("a");
});

test("the title is never chosen, and what stands below a chosen line goes along with it", async () => {
  const { chosen, node, ids } = await open();
  chosen.chooseAll();
  expect(ids()).toBe("abcde");
  chosen.toggle(node("d"));
  // b is chosen too, but stands within a. The run then ends at the gap that d leaves before e.
  expect(chosen.highestNodes.map(({ zibId }) => zibId)).toEqual(["a", "c", "e"]);
  expect(chosen.firstRun.map(({ zibId }) => zibId)).toEqual(["a", "c"]);
});

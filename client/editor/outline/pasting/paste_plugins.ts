import type { LineEditorInputs } from "../../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { imagePasting } from "./image_paste.ts";
import { notePasting } from "./note_pasting.ts";

/**
 * What a text takes besides words, by its `TextPlace`. What the place can't hold becomes the nearest thing that it can: never the code
 * by which it was copied. Without a `node` the text is no line of the outline, but that of a cell.
 */
export function pastePluginsFor(
  outline: HierarchyEditorTreeController,
  node?: EditorTreeNode,
): NonNullable<LineEditorInputs["plugins"]> {
  return [notePasting(outline, node), imagePasting(outline, node)];
}

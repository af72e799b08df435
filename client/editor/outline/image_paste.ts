import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin, LinePaste } from "../line/line_inputs.ts";
import { isInCode } from "../line/typing_shortcuts.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";

/** Takes pasted image files. */
export function imagePasting(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
): (line: LineEditor) => LineEditorPlugin {
  return (line) => ({
    pasteData(paste) {
      if (!isImagePaste(paste) || isInCode(line)) return false;
      void import("./image_pasting.ts").then(({ pasteImages }) => pasteImages(outline, node, line, paste.files));
      return true;
    },
  });
}

/** A table is copied with a picture of itself, and is wanted as text. */
function isImagePaste({ files, text, html, entries }: LinePaste): boolean {
  return files.length > 0 && (!text.trim() || !html || entries["text/uri-list"] !== undefined);
}

import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LineEditorPlugin, LinePaste } from "../../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** Takes pasted image files. */
export function imagePasting(
  outline: HierarchyEditorTreeController,
  node?: EditorTreeNode,
): (line: LineEditor) => LineEditorPlugin {
  return (line) => ({
    pasteData(paste) {
      if (!isImagePaste(paste) || !line.inputs.place?.holds.has("picture")) return false;
      const place = new KeptPlace(line);
      const { writingPlace } = outline.focus;
      addFiles(({ pasteImages }) => pasteImages(outline, place, paste.files, node, writingPlace));
      return true;
    },
  });
}

export function pasteImagesBehindSelection(outline: HierarchyEditorTreeController, { files }: LinePaste): void {
  const { selectedNodes, writingPlace } = outline.focus;
  const last = selectedNodes.at(-1);
  if (last) addFiles(({ uploadFilesIntoZibs }) => uploadFilesIntoZibs(outline, files, last, writingPlace));
}

/** Large ones take a moment. A window that closes meanwhile waits for them. */
export function addFiles(add: (pasting: typeof import("./image_pasting.ts")) => Promise<void>): void {
  void unwrittenWork.during(import("./image_pasting.ts").then(add));
}

/** A table is copied with a picture of itself, and is wanted as text. An image of a page is copied with its address. */
export function isImagePaste({ files, text, html, entries, richText }: LinePaste): boolean {
  const hasNoWords = /^\s*(https?:\S+\s*)?$/.test(text);
  return files.length > 0 && !richText && (hasNoWords || !html || entries["text/uri-list"] !== undefined);
}

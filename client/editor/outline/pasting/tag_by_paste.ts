import { copiedTagId, copiedZibId } from "../../clipboard/copied_note.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

/** A copied note, pasted onto selected lines, becomes their tag. Answers whether that was it. */
export function tagSelectedLines(outline: HierarchyEditorTreeController, paste: LinePaste): boolean {
  const { focus, notes, writes } = outline;
  const tagId = copiedZibId(paste) ?? copiedTagId(paste);
  const zibIds = focus.selectedNodes.map((node) => node.zibId);
  if (!tagId || zibIds.length === 0) return false;
  void writes.add("pasteTagsOntoSelectedText", () => notes.tag(zibIds, tagId));
  return true;
}

import { copiedTagId, copiedZibId } from "../../clipboard/copied_note.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { noteOfLink } from "../../references/note_links.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

/** A copied note, pasted onto selected lines, becomes their tag. Answers whether that was it. */
export function tagSelectedLines(outline: HierarchyEditorTreeController, paste: LinePaste): boolean {
  const { focus, notes, writes } = outline;
  const noteId = copiedZibId(paste);
  // An address alone leads to a note, and makes no tag of it.
  const tagId = noteId && noteOfLink(paste.text) === noteId ? undefined : (noteId ?? copiedTagId(paste));
  const zibIds = focus.selectedNodes.map((node) => node.zibId);
  if (zibIds.length === 0 || !(tagId ?? noteId)) return false;
  if (!tagId) return true;
  void writes.add("pasteTagsOntoSelectedText", () => notes.tag(zibIds, tagId));
  return true;
}

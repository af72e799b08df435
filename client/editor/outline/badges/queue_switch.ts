import { isInQueueView } from "#client/model/portals/embedded_queue.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** Between the cards of a portal and its lines. Readers may do it too, as they may open and close lines. */
export async function toggleEmbeddedQueueViewMode(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
): Promise<void> {
  const zib = findZib(outline, zibId);
  if (!zib) return;
  if (outline.focus.isInBlock && outline.focus.focusedZibId === zibId) FocusManager.blurFocusedElement();
  const view = { [ZibFieldKeys.EMBEDDED_QUEUE_VIEW_MODE]: !isInQueueView(zib) };
  await outline.writes.add("toggleEmbeddedQueueViewMode", () => zib.update(view));
}

import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { EditorNodeType } from "#client/editor/outline/tree/editor_tree_node.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { FocusId } from "#client/ui/focus/focus_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { controllerOfPane, focusIdOfPane, focusLine, paneControllers } from "../panes/pane_focus.ts";
import { panes } from "../tabs/window_tabs.ts";
import { openDocument } from "./open_document.ts";

/** The way to the outline of a document, for features that know the document and no pane. */

/** A first opening loads code. */
const LONGEST_OPENING_MS = 10_000;

/** In a pane, else beside the page or in a popup. Reactive. */
function getControllerForDocument(documentId: string | undefined): HierarchyEditorTreeController | undefined {
  if (!documentId) return undefined;
  const inPane = paneControllers.get(panes.findShowing(documentId) ?? "");
  return [inPane, ...paneControllers.entries().map(([, each]) => each)].find(
    (controller) => controller?.tree.rootId === documentId,
  );
}

/** Opens it beside what the user sees unless it is shown. Resolves when its first lines are there. */
export async function getOrOpenControllerForDocument(
  documentId: string,
): Promise<HierarchyEditorTreeController | undefined> {
  let controller = Tracker.nonreactive(() => getControllerForDocument(documentId));
  if (!controller) {
    const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(documentId);
    const paneId = zib && (panes.findShowing(documentId) ?? openDocument(zib, { inNewPane: true }));
    controller = paneId ? await controllerOfPane(paneId, documentId) : undefined;
  }
  await controller?.display?.opened;
  return controller;
}

/** Of the pane that shows the document, else of the one in use. */
export function paneFocusIdForDocument(documentId: string): FocusId {
  return focusIdOfPane(paneFor(documentId));
}

export function focusZibInDocumentPane(documentId: string, zibId: string): void {
  focusLine(paneFor(documentId), documentId, zibId, 0);
}

/** Makes the first lines of a document of what was copied elsewhere, before the user's eyes. An empty one gives way. */
export async function magicCopyPasteOntoDocument(documentId: string, html: string): Promise<void> {
  const controller = await orAfter(LONGEST_OPENING_MS, getOrOpenControllerForDocument(documentId));
  if (!controller || controller.readOnly) {
    toast.error(translate("The text could not be pasted into the document."));
    return;
  }
  const { htmlToLineTree } = await import("#client/editor/clipboard/html/html_lines.ts");
  const lines = await htmlToLineTree(html);
  const { clipboard, edits, tree } = controller;
  const [first] = tree.root.childrenNodes;
  const isPlaceThere = first?.nodeType === EditorNodeType.ZIB && edits.isEmpty(first);
  clipboard.insertAt(isPlaceThere ? first : tree.root, lines);
}

function paneFor(documentId: string): string {
  return panes.findShowing(documentId) ?? Tracker.nonreactive(() => panes.focusedPaneId) ?? "";
}

import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { dropOnLine } from "../../line/input/clipboard.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { outlineAt } from "../outlines_on_screen.ts";
import type { OutlineView } from "../view/outline_view.ts";
import { addFiles } from "./image_paste.ts";

/**
 * What is dragged here from other programs. Images become lines where they fall: first, last, or behind the nearest line.
 * A text is pasted at the place of the pointer.
 */
export function listenToDrops(outline: HierarchyEditorTreeController, view: OutlineView, signal: AbortSignal): void {
  const { element, scroller } = view;
  const isForHere = (event: DragEvent) =>
    !outline.readOnly &&
    event.dataTransfer?.types.some((type) => type === "Files" || type === "text/plain") === true &&
    outlineAt(event.clientX, event.clientY)?.view === view;
  // Without this the browser would open the file.
  scroller.addEventListener("dragover", (event) => isForHere(event) && event.preventDefault(), { signal });
  const onDrop = (event: DragEvent) => {
    // A field in the page may have been under the pointer.
    if (!isForHere(event) || event.defaultPrevented || event.target instanceof HTMLInputElement) return;
    event.preventDefault();
    const { root } = outline.tree;
    const isAboveLines = event.clientY < element.getBoundingClientRect().top;
    const target = isAboveLines ? root : (view.nodeNear(event.clientX, event.clientY) ?? root);
    const files = [...event.dataTransfer!.files];
    if (files.length > 0) {
      void recordUsage("dragImageIntoEditor");
      const { writingPlace } = outline.focus;
      addFiles(({ uploadFilesIntoZibs }) => uploadFilesIntoZibs(outline, files, target, writingPlace));
      return;
    }
    if (target === root) outline.edits.insertZibAtBeginning();
    else outline.focus.focusOn(target);
    if (outline.focus.editor) dropOnLine(outline.focus.editor, event);
  };
  scroller.addEventListener("drop", onDrop, { signal });
}

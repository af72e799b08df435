import type { HierarchyEditorTreeController } from "./controller.ts";
import type { OutlineView } from "./outline_view.ts";

/** Images that are dropped on a document become lines where they fall: first, last, or behind the nearest line. */
export function listenToDroppedImages(
  outline: HierarchyEditorTreeController,
  view: OutlineView,
  signal: AbortSignal,
): void {
  const hasFiles = (event: DragEvent) => !outline.readOnly && event.dataTransfer?.types.includes("Files") === true;
  const { scroller } = view;
  // Without this the browser would open the file.
  scroller.addEventListener("dragover", (event) => hasFiles(event) && event.preventDefault(), { signal });
  scroller.addEventListener(
    "drop",
    (event) => {
      if (!hasFiles(event)) return;
      event.preventDefault();
      const files = [...event.dataTransfer!.files];
      const isAboveLines = event.clientY < view.element.getBoundingClientRect().top;
      const { root } = outline.tree;
      const target = isAboveLines ? root : (view.nodeNear(event.clientX, event.clientY) ?? root);
      void import("./image_pasting.ts").then(({ insertImageLines, supportedImages }) => {
        const images = supportedImages(files);
        if (images.length > 0) void insertImageLines(outline, images, target);
      });
    },
    { signal },
  );
}

/*
 * Handles file drags that reach the window without an earlier handler having claimed them: it
 * cancels what the browser would do, and tells the user where a dropped image belongs.
 */
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { learning } from "../needs.ts";

/** A file that nobody takes must not replace the page, as browsers would have it. */
export function keepPageOnFileDrop(): void {
  addEventListener("dragover", (event) => {
    if (!hasFiles(event) || event.defaultPrevented) return;
    // Unless this is cancelled, the browser does not treat the page as a drop target.
    event.preventDefault();
  });
  addEventListener("drop", (event) => {
    if (!hasFiles(event) || event.defaultPrevented) return;
    event.preventDefault();
    const isImage = [...event.dataTransfer!.files].some(({ type }) => type.startsWith("image/"));
    const isOnCard = event.target instanceof Element && event.target.closest(".zq-queue-container");
    if (isImage && !isOnCard && !learning().isInLearningSession())
      toast.warning(translate("Drop your image directly onto an existing bullet to paste it."));
  });
}

function hasFiles({ dataTransfer }: DragEvent): boolean {
  // During a drag the types can be read already, but the files only at the drop.
  return dataTransfer?.types.includes("Files") ?? false;
}

/*
 * Turns files dropped on the sidebar into an import job. The caller spreads the returned listeners
 * on its element and uses the flag to show that a drop would be taken. Without an uploadFiles
 * function, drags are left to the browser.
 */
import { type DragEvent, type HTMLAttributes, useState } from "react";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { fileImport } from "#client/ui/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "../errors/error_kinds.ts";

/** Files that are dropped on the sidebar become documents. */
export function useFileDrop(): { isDraggingFilesOverSidebar: boolean; listeners: HTMLAttributes<HTMLElement> } {
  const [isDraggingFilesOverSidebar, setDragging] = useState(false);
  const { uploadFiles } = fileImport();
  const take = (event: DragEvent) => {
    const isTaken = uploadFiles !== undefined && event.dataTransfer.types.includes("Files");
    // Cancelling the event while dragging is what allows a drop here; cancelling it on the drop
    // keeps the browser from opening the file itself.
    if (isTaken) event.preventDefault();
    return isTaken;
  };
  const onDrop = (event: DragEvent) => {
    setDragging(false);
    const files = [...event.dataTransfer.files];
    if (!take(event) || files.length === 0) return;
    // The entries have to be read now, as the files above: the browser empties the drag data once
    // the event is over, and the job may run later.
    const entries = [...event.dataTransfer.items].map((item) => item.webkitGetAsEntry());
    void recordUsage(Trackables.createPDFFromSidebarUploadSurface);
    runJob("import", "uploadFiles", { dontSetDatabaseErrors: true }, () =>
      uploadFiles?.(files, { context: "global" }, entries),
    ).catch((error) => toast.error(messageOf(error)));
  };
  return {
    isDraggingFilesOverSidebar,
    listeners: { onDragOver: (event) => setDragging(take(event)), onDragLeave: () => setDragging(false), onDrop },
  };
}

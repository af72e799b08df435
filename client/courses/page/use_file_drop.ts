import { type DragEvent, useState } from "react";

/** The id of a file that is dragged from one lecture to another. */
export const COURSE_FILE = "application/x-kessaro-course-file";

interface FileDropOptions {
  onFiles(files: readonly File[]): void;
  /** Of one that is in the course already. */
  onCourseFile?(fileId: string): void;
}

/** For a place that takes files. Of two, one in the other, the inner one gets them. */
export function useFileDrop({ onCourseFile, onFiles }: FileDropOptions) {
  const [isOver, setOver] = useState(false);
  const takes = ({ dataTransfer: { types } }: DragEvent) =>
    types.includes("Files") || (!!onCourseFile && types.includes(COURSE_FILE));
  const handlers = {
    onDragOver(event: DragEvent) {
      if (!takes(event)) return;
      event.preventDefault();
      event.stopPropagation();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop(event: DragEvent) {
      setOver(false);
      if (!takes(event)) return;
      event.preventDefault();
      event.stopPropagation();
      const fileId = event.dataTransfer.getData(COURSE_FILE);
      if (fileId) onCourseFile?.(fileId);
      else onFiles([...event.dataTransfer.files]);
    },
  };
  return { isOver, handlers };
}

import { createContext, useContext, useEffect, useMemo, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CourseLecture } from "../record/course_items.ts";
import { openCourseLectureFilesUpload } from "./lecture_files_upload.tsx";

interface AddedFiles {
  add(files: readonly File[], lecture?: CourseLecture): void;
  /** The one to show. A file goes where its name leads, which may be far down the page. */
  latestId?: string;
}

/** How files come into the course that is on screen. */
export const AddedFilesContext = createContext<AddedFiles>({ add() {} });
export const useAddedFiles = (): AddedFiles => useContext(AddedFilesContext);

export function useNewAddedFiles(
  course: ZibObject | undefined,
  lectures: readonly CourseLecture[] = [],
  onAdd: () => void,
  isListShown: boolean,
): AddedFiles {
  const [latestId, setLatestId] = useState<string>();
  // Who comes back to the list has seen it.
  useEffect(() => {
    if (!isListShown) setLatestId(undefined);
  }, [isListShown]);
  return useMemo(
    () => ({
      latestId,
      add(files, lecture) {
        if (!course) return;
        onAdd();
        openCourseLectureFilesUpload(course, files, lectures, lecture, ({ _id }) => setLatestId(_id));
      },
    }),
    [course, lectures, onAdd, latestId],
  );
}

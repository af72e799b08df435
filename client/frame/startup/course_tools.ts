import { courseTools } from "#client/courses/needs.ts";
import { openExamSetup } from "#client/exams/provide_exams.ts";
import { provide } from "#libs/shared/service.ts";
import { openDocument } from "../documents/documents.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";

/** What courses ask of exams and of the window. */
export function provideCourseTools(): void {
  provide(courseTools, {
    addExam: (course) => void openExamSetup(course, { addsExam: true }),
    open(zib) {
      if (!zib.isExamCollectionOfDocuments() || !tryOpenZibOverride(zib)) openDocument(zib);
    },
    openCourse: (course) => void tryOpenZibOverride(course),
  });
}

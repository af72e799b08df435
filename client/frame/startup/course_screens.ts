/*
 * Connects courses to the window by providing the functions they open things with and two screens
 * that load on demand.
 */
import { courseTools } from "#client/courses/needs.ts";
import { openExamSetup } from "#client/exams/provide_exams.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { openDocument } from "../documents/documents.ts";
import { learningScreens } from "../needs.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";

export function provideCourseScreens(): void {
  provide(courseTools, {
    addExam: (course) => void openExamSetup(course, { addsExam: true }),
    open: (zib) => void openDocument(zib),
    openCourse: (course) => void tryOpenZibOverride(course),
  });
  // What is provided so far is spread first, so the other screens are kept and these two win.
  // Whatever provides the others has to run before this.
  provide(learningScreens, {
    ...learningScreens(),
    NextHomePage: lazyComponent(async () => (await import("#client/courses/home/study_home.tsx")).NextHomePage),
    NextCoursePage: lazyComponent(async () => (await import("#client/courses/page/course_page.tsx")).NextCoursePage),
  });
}

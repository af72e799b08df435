/*
 * Provides the calendar, learning and course services with functions built on the window's router,
 * documents and exams. The calendar and the courses share one way to open a zib.
 */
import { calendarTools } from "#client/calendar/needs.ts";
import { courseTools } from "#client/courses/needs.ts";
import { openExamSetup } from "#client/exams/provide_exams.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { openDocument } from "../documents/documents.ts";
import { learning } from "../needs.ts";
import { router } from "../routes/page_router.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";
import { useTodos } from "../todos/todo_lists.ts";

/** What courses and the calendar ask of other features and of the window. */
export function provideCourseTools(): void {
  provide(calendarTools, { open, useTodos });
  // Starts from what is already provided and adds one answer; without the spread the earlier
  // members would be missing.
  provide(learning, {
    ...learning(),
    // Reads the route at each call, so the answer follows navigation.
    isInLearningSession: () => router.current().name === "Next.learningSession",
  });
  provide(courseTools, {
    addExam: (course) => void openExamSetup(course, { addsExam: true }),
    open,
    openCourse: (course) => void tryOpenZibOverride(course),
    readPdfPages: async (...file) => (await import("#client/reader/raster/read_pages.ts")).readPdfPages(...file),
    ExamWarnings: lazyComponent(
      async () => (await import("#client/exams/warnings/study_warnings.tsx")).StudyWarnings,
      null,
    ),
    Calendar: lazyComponent(async () => (await import("#client/calendar/calendar_view.tsx")).CalendarView),
  });
}

function open(zib: ZibObject): void {
  // Only an exam collection tries its override, and it falls back to the document when that
  // returns false. Any other zib opens as a document at once.
  if (!zib.isExamCollectionOfDocuments() || !tryOpenZibOverride(zib)) openDocument(zib);
}

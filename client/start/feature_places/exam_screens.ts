/*
 * Connects the exam features with the screens that need them, through services those screens look
 * up. Opening an exam, a folder or a deck leads to the same setup popup, while most other entries
 * import their module when they are called. Saving an exam can also update the course around it.
 * The two entries of examProgress hand their work to inBackground, and both clear up exams that
 * are over before anything else happens.
 */
import { examPageTools, learningContent, todaysGoal } from "#client/exams/needs.ts";
import { openExamSetup, openSemesterPriorities } from "#client/exams/provide_exams.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { examProgress, flashcardScreens } from "#client/queue/needs.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { examScreens } from "#client/window/documents/needs.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { provide } from "#libs/shared/service.ts";

/** Where other screens lead to exams, and practice keeps their plans in step. */
export function provideExamScreens(): void {
  provide(examScreens, {
    openExam: (exam) => void openExamSetup(exam),
    openCreateChildExamDeckPopup: (folder) => void openExamSetup(folder),
    addExam: (folder) => void openExamSetup(folder, { addsExam: true }),
  });
  provide(examPageTools, {
    openAsDocument: (exam) => void openDocument(exam),
    ExamToday: lazyComponent(async () => (await import("#client/queue/overview/home/exam_today.tsx")).ExamToday, null),
    StudyList: lazyComponent(
      async () => (await import("#client/learning/plan_screens/overview/study_list.tsx")).StudyList,
    ),
    async offerReminders() {
      const { openExamReminder } = await import("#client/queue/practice_screens/slides/study_reminder.tsx");
      openExamReminder();
    },
    // Keeps the lecture ranges of a course in step with its exams. An exam without a parent, or
    // with one that is no course, ends early, before the module for the ranges is loaded.
    async saved(exam) {
      const { isCourse } = await import("#client/courses/record/course_items.ts");
      const course = await exam.parentZibAsync();
      if (!course || !isCourse(course)) return;
      const { syncCourseExamLectureRanges } = await import("#client/courses/record/exam_coverage.ts");
      await syncCourseExamLectureRanges(course);
    },
    learnNewCards: async (exam, count) =>
      (await import("#client/queue/overview/home/new_exam_content.tsx")).learnNewCards(exam, count),
  });
  provide(todaysGoal, {
    // Resolves to the function itself and not to the parts: the caller still has to call what it
    // gets.
    loadParts: async () => (await import("#client/queue/goal/queue_goal.ts")).getTodaysGoalSegments,
  });
  provide(learningContent, {
    async upload(deck, files) {
      const { addLectureFiles } = await import("#client/courses/files/lecture_files.ts");
      const added: ZibObject[] = [];
      // The callback may come without a zib. Such calls are passed over, so the list holds just
      // the documents that were really made, in the order in which they were reported.
      await addLectureFiles(deck, files, [], undefined, (_, zib) => void (zib && added.push(zib)));
      return added;
    },
    writeWishes: async (wishes) =>
      (await import("#client/learning/plan/state/source_state.ts")).writeContentWishes(wishes),
    ContentList: lazyComponent(
      async () => (await import("#client/learning/plan_screens/overview/content_list.tsx")).LearningContentList,
    ),
  });
  provide(examProgress, {
    checkIfBehindOnExams: () => inBackground(checkExams()),
    removeExamDateFromDecksIfItHasPassed: () => inBackground(clearUpExams()),
  });
  // The screens provided so far are spread in first, since this call would otherwise drop them.
  // Where a name occurs in both, the entry below wins.
  provide(flashcardScreens, {
    ...flashcardScreens(),
    StudyWarnings: lazyComponent(
      async () => (await import("#client/exams/warnings/study_warnings.tsx")).StudyWarnings,
      null,
    ),
    ExamChart: lazyComponent(
      async () => (await import("#client/exams/chart/standalone_chart.tsx")).StandaloneExamChart,
      null,
    ),
    openExamSetup: (deck) => void openExamSetup(deck),
    deleteDeck: async (deck) =>
      (await import("#client/window/documents/delete_document.ts")).deleteDocumentFromMenu(deck, { isDeck: true }),
    openSemesterPrioritiesPopup: (folders) => void openSemesterPriorities(folders),
  });
}

/** An exam that is over needs no plan any more. */
async function clearUpExams(): Promise<void> {
  const { cleanupUpcomingExams, removeExamDateFromDecksIfItHasPassed } = await import(
    "#client/cards/exams/exam_dates.ts"
  );
  // One after the other: the cleanup starts when the dates are gone, and does not run if removing
  // them fails.
  await removeExamDateFromDecksIfItHasPassed();
  await cleanupUpcomingExams();
}

async function checkExams(): Promise<void> {
  // Awaited first, so that the check looks at the exams that are left. If clearing up fails, there
  // is no check.
  await clearUpExams();
  const { checkIfBehindOnExams } = await import("#client/cards/exams/exam_check_call.ts");
  await checkIfBehindOnExams({ throttled: true });
}

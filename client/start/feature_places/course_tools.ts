/*
 * Provides what courses, the calendar and class sharing need from other features, and answers for
 * them which course a source belongs to. That course is found by walking up the source's folders,
 * and both the class to share with and the summary with its next exam are derived from it. Sharing
 * and exam practice are provided only where there is a backend. Most modules are imported at first
 * use, and two different ways of opening a note live here, one for course pages and one for plain
 * documents.
 */
import { calendarTools } from "#client/calendar/needs.ts";
import { contentToCome } from "#client/cards/needs.ts";
import { classSharing, guestPractice } from "#client/community/needs.ts";
import { contentSharing, courseTools, examPractice } from "#client/courses/needs.ts";
import { attendedClasses } from "#client/courses/record/all_courses.ts";
import { classNameOf, classToShareWith } from "#client/courses/record/course_class.ts";
import { courseItemsOf, daysUntil, isCourse } from "#client/courses/record/course_items.ts";
import { openExamSetup } from "#client/exams/provide_exams.ts";
import { type CourseOfSource, coursesOfSources } from "#client/learning/needs.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useTodos } from "#client/pages/todos/todo_lists.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { openLessonViewCount } from "#client/ui/registries/open_views.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { learning } from "#client/window/needs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { tryOpenZibOverride } from "#client/window/routes/zib_overrides.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

/** Whoever looks at a course makes things for it. */
export function courseOnScreen(): ZibObject | undefined {
  // Only the course page itself counts; on any other route there is no course on screen, even if
  // the shown note lies inside one.
  const { name, params } = router.current();
  return name === "Next.course" ? getZibCollection(currentKnowledgeBaseId()).findOne(params.zibId) : undefined;
}

/** What courses and the calendar ask of other features and of the window. */
export function provideCourseTools(): void {
  provide(calendarTools, { open, useTodos });
  // The earlier members of the service are kept and only this one is replaced.
  provide(learning, {
    ...learning(),
    // A lesson can be open without a route of its own, so the count of open lesson views is asked
    // as well as the two route names.
    isInLearningSession: () =>
      ["Next.learningSession", "Next.quiz"].includes(router.current().name ?? "") || openLessonViewCount.get() > 0,
  });
  provide(coursesOfSources, {
    courseOf,
    onScreen: courseOnScreen,
    classOf(source) {
      const course = courseFolderOf(source);
      // A source outside any course, or in a course without a class to share with, ends in
      // undefined. If the class has no name, the course's own title stands in.
      const classId = course && classToShareWith(course);
      return classId ? { classId, name: classNameOf(course) ?? course.getKeyAsString() } : undefined;
    },
    sharePlan: async (...plan) =>
      (await import("#client/courses/classes/share_with_class.ts")).sharePlanWithClass(...plan),
  });
  provide(contentToCome, {
    async countCards(project, wishes) {
      const { estimateCardsToComeFromGuidedLearnPdfs } = await import(
        "#client/learning/lessons/sections/practise_sections.ts"
      );
      return estimateCardsToComeFromGuidedLearnPdfs(project, wishes);
    },
  });
  provideSharing();
  provideExamPractice();
  provide(courseTools, {
    // The flag tells the setup that an exam is being added to this course; the result is not
    // awaited.
    addExam: (course) => void openExamSetup(course, { addsExam: true }),
    open,
    // A special page for the note is tried first for every kind of note, and the document opens
    // only when there is none. open(), in contrast, tries it for exam collections alone.
    openPage: (zib) => void (tryOpenZibOverride(zib) || openDocument(zib)),
    readPdfPages: async (...file) => (await import("#client/reader/raster/read_pages.ts")).readPdfPages(...file),
    practise: async (...deck) => (await import("#client/queue/document_practice.ts")).practiseDocument(...deck),
    findBegunLesson: async (course) =>
      (await import("#client/learning/lessons/saved/begun_lesson.ts")).findBegunLesson(course),
    FileProgress: lazyComponent(
      async () => (await import("#client/learning/plan_screens/overview/file_progress.tsx")).FileProgress,
      null,
    ),
    ExamWarnings: lazyComponent(
      async () => (await import("#client/exams/warnings/study_warnings.tsx")).StudyWarnings,
      null,
    ),
    Calendar: lazyComponent(async () => (await import("#client/calendar/calendar_view.tsx")).CalendarView),
  });
}

/**
 * The limit is inclusive: an exam 14 days away is reported, one 15 days away is not.
 */
const SOON_DAYS = 14;

/** The uppermost of the folders around it that is a course. */
const courseFolderOf = (source: ZibObject): ZibObject | undefined =>
  source.getAncestors().find((folder) => folder.isFolder() && isCourse(folder));

function courseOf(source: ZibObject): CourseOfSource | undefined {
  // Courses can lie inside one another, so everything below describes the one course that
  // courseFolderOf picks.
  const course = courseFolderOf(source);
  if (!course) return undefined;
  const { exams, lectures, otherFiles } = courseItemsOf(course);
  const today = toDayText(new Date(currentTimeMs()));
  // An exam held today still counts as the next one. The first match is taken, so this relies on
  // the exams being in order of day, and on day texts that sort as their dates do.
  const next = exams.find(({ day }) => day >= today);
  // Undefined when no exam is ahead. The check below compares with undefined instead of testing
  // for truth, so a count of 0 is still passed on; otherwise daysUntilExam is left out of the
  // object altogether.
  const days = next && daysUntil(next.day, today);
  return {
    folder: course,
    title: titleOrUntitled(course),
    lectureCount: lectures.length,
    examCount: exams.length,
    ...(days !== undefined && days <= SOON_DAYS && { daysUntilExam: days }),
    files: [...lectures.flatMap(({ files }) => files), ...otherFiles],
    // Opens the course's own page only; there is no fallback to a plain document here.
    open: () => void tryOpenZibOverride(course),
  };
}

/** Exams are practised with questions too, where a model can write them. */
function provideExamPractice(): void {
  if (!backendBaseUrl) return;
  // Both functions below share this import, and nothing of it is loaded until one of them is
  // called.
  const load = () => import("./exam_questions.tsx");
  provide(examPractice, {
    isOffered: () => enableAIFeatures(AiFeature.QuizQuestionGeneration),
    openPracticeExamPopup: async (plan) => (await load()).openPracticeExamPopup(plan),
    startMissedCardsQuiz: async (...missed) => (await load()).startMissedCardsQuiz(...missed),
  });
}

/** How notes reach other people, and the classes among them. */
function provideSharing(): void {
  // Without a backend none of the three sharing services is provided from here.
  if (!backendBaseUrl) return;
  // Kept as functions so that publishing and class code load when something is shared, not at the
  // start.
  const publishing = () => import("#client/community/sharing/publish_document.ts");
  const classes = () => import("#client/courses/classes/share_with_class.ts");
  provide(contentSharing, {
    async rememberShared(source, classId) {
      const { learnPdfPageSetSharedLearningOutlineToClass } = await import(
        "#client/learning/plan/state/source_state.ts"
      );
      await learnPdfPageSetSharedLearningOutlineToClass(source._id, true, classId);
    },
    async rememberDeclined(source) {
      const { changeLearnPdfUserState } = await import("#client/learning/plan/state/source_state.ts");
      // The refusal is stored in the state of this source, so it is remembered for each source
      // separately.
      await changeLearnPdfUserState(source._id, { declinedSharedLearningOutlinePrompt: true });
    },
    reasonAgainstPublishing: async (document) => (await publishing()).reasonAgainstPublishing(document),
    publishArticle: async (...document) => (await publishing()).publishForClass(...document),
    learningOutlineOf: async (file) =>
      (await import("#client/community/articles/shared_outline.ts")).outlineToShare(file),
    async preview(item, course) {
      if (item.type === "article") {
        // Ids are encoded because a character such as "/" or "&" in one would otherwise change the
        // path or the query. Articles have a page of their own, while any other item opens as an
        // outline preview.
        router.goToPath(`/article/${encodeURIComponent(item.id)}?course=${encodeURIComponent(course._id)}`);
      } else (await import("#client/community/articles/outline_preview.tsx")).openOutlinePreview(item, course);
    },
    open: async (...item) => (await import("#client/community/articles/saved_items.ts")).saveSharedItemToNotes(...item),
  });
  provide(guestPractice, {
    QueuePreview: lazyComponent(
      async () => (await import("#client/queue/practice_screens/guest/queue_preview.tsx")).QueuePreview,
    ),
  });
  provide(classSharing, {
    classes: attendedClasses,
    ClassChoice: lazyComponent(
      async () => (await import("#client/courses/classes/class_choice.tsx")).NewClassCourse,
      null,
    ),
    // Sharing, updating, removing and finding go through one module, so a change to how an article
    // is tied to its class has to suit all four.
    share: async (...document) => (await classes()).shareWithClass(...document),
    update: async (...document) => (await classes()).updateInClass(...document),
    unshare: async (...article) => (await classes()).removeFromClass(...article),
    courseOf: async (item) => (await import("#client/courses/classes/class_folder.ts")).courseOfSharedItem(item),
    async noteStudy(...study) {
      const { recordStudyEngagement } = await import("#client/courses/classes/class_platform.ts");
      // A failed report is logged and goes no further, so that whoever is studying is not
      // interrupted by it.
      await recordStudyEngagement(...study).catch((error) => console.warn("A class was not told of its reader", error));
    },
    classOf: async (articleId) => (await classes()).findClassWith(articleId),
  });
}

function open(zib: ZibObject): void {
  // The special page is asked for only with an exam collection. Any other note, and a collection
  // for which no such page opens, is shown as a document.
  if (!zib.isExamCollectionOfDocuments() || !tryOpenZibOverride(zib)) openDocument(zib);
}

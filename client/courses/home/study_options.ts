/*
 * Works out which ways to study can be offered now, for one course or for all of them. Lecture and
 * exam are picked from the sorted deadlines at once; the begun lesson, the cards and the materials
 * are looked up asynchronously, and the list stays empty until all three have answered. Each
 * option carries its own open function, so whoever draws it needs no knowledge of its kind. The
 * practice code is imported when an option that needs it is opened.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ExamPadFilledIcon,
  ExplainAiTutorIcon,
  LayersIcon,
  LearnPdfReviewQuizIcon,
  NotesIcon,
  SquareCheckIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { courseTools, examPractice, openDeadline } from "../needs.ts";
import type { CourseDeadline } from "../record/all_courses.ts";
import { materialsOfExam } from "../session/exam_session.ts";
import { learningSession } from "../session/session_store.ts";

export interface StudyOption {
  kind: "exam" | "flashcards" | "homework" | "learn" | "lecture" | "quiz" | "review";
  icon: Icon;
  title: string;
  open(): void;
}

/**
 * The names are built at each call, so they follow the language in use at that time. A new kind
 * without a name here is a type error.
 */
export const nameOfOption = ({ kind }: StudyOption): string =>
  ({
    exam: translate("Exam prep"),
    flashcards: translate("Flashcards"),
    homework: translate("Homework"),
    learn: translate("Learn"),
    lecture: translate("Lecture notes"),
    quiz: translate("Quiz"),
    review: translate("Review"),
  })[kind];

interface StudyOptionsRequest {
  /** In the order of their days. */
  deadlines: readonly CourseDeadline[];
  /**
   * Same form as the day of a deadline, as the two are compared as text.
   */
  today: string;
  /** Without it, all of them. */
  course?: ZibObject;
  /** To where the questions before an exam or a quiz lead back. */
  onBack?(): void;
}

/** Ways to study: the cards that are due, the lesson that was begun, the last lecture, the next exam, and homework. */
export function useStudyOptions({ course, deadlines, onBack, today }: StudyOptionsRequest): StudyOption[] {
  // Relies on the order of the days: the last match is the latest lecture up to and including
  // today, and the first match below is the nearest exam, one of today included.
  const lecture = deadlines.findLast(({ day, kind }) => kind === "lecture" && day <= today);
  const exam = deadlines.find(({ day, kind }) => kind === "exam" && day >= today);
  const isInSession = useReactive(() => learningSession.current() !== undefined, [], "learningSession");
  // Undefined is kept for a lookup that is still running, so orNull gives null for "nothing
  // found". Passing undefined on would keep the whole list empty for good.
  const lesson = useAsync(() => orNull(courseTools().findBegunLesson?.(course)), [course]);
  const cards = useAsync(async () => (course ? orNull(cardsOf(course)) : practiceOfAll()), [course]);
  const asksQuestions = useReactive(() => examPractice().isOffered(), [], "examPractice");
  // False without a course or where no questions are offered; a failed lookup also ends as false,
  // not as undefined.
  const hasMaterials = useAsync(
    async () => !!course && asksQuestions && !!(await orNull(materialsOfExam(course)))?.all.length,
    [course, asksQuestions],
  );
  // One that came later would take the place of another under the pointer.
  if ([lesson, cards, hasMaterials].includes(undefined)) return [];
  // Serves exams and whole courses alike, and resolves to false when there was nothing to ask.
  const prepare = async (zib: ZibObject) => (await import("./exam_practice.ts")).prepareExamSession(zib, { onBack });
  // The order here is the order on screen. Homework has no condition, so once loading is over the
  // list is never empty.
  return [
    ...(cards ? [{ kind: "flashcards" as const, icon: LayersIcon, ...cards }] : []),
    ...(lesson ? [{ kind: "learn" as const, icon: ExplainAiTutorIcon, ...lesson }] : []),
    ...(lecture
      ? [{ kind: "lecture" as const, icon: NotesIcon, title: lecture.title, open: () => openDeadline(lecture) }]
      : []),
    ...(exam
      ? [
          {
            kind: "exam" as const,
            icon: ExamPadFilledIcon,
            title: exam.title,
            // With questions where there are any to ask, else by the page of the exam.
            open: async () => (await prepare(exam.zib)) || openDeadline(exam),
          },
        ]
      : []),
    ...(exam && asksQuestions
      ? [
          {
            kind: "review" as const,
            icon: UndoIcon,
            title: translate("What you missed for {{exam}}", { exam: exam.title }),
            open: async () => (await import("./exam_practice.ts")).quizOnMissedCards(exam.zib),
          },
        ]
      : []),
    ...(course && hasMaterials
      ? [
          {
            kind: "quiz" as const,
            icon: LearnPdfReviewQuizIcon,
            title: translate("Questions on the materials that you choose"),
            // The course itself takes the place of the exam. The answer can be ignored, as this
            // option appears only after materials were found.
            open: () => void prepare(course),
          },
        ]
      : []),
    {
      kind: "homework",
      icon: SquareCheckIcon,
      title: isInSession ? translate("Back to your learning session") : translate("Start a learning session"),
      // Without a course the last argument is undefined, and the start page opens with none
      // chosen.
      open: () =>
        isInSession
          ? pages().open("Next.learningSession", {})
          : pages().open("Next.startLearningSession", {}, course && { courseId: course._id }),
    },
  ];
}

/** One that fails leaves the others. */
async function orNull<T>(found: Promise<T> | undefined): Promise<T | null> {
  try {
    // The await has to be inside the try: returning the bare promise would let a rejection pass by
    // the catch.
    return (await found) ?? null;
  } catch (error) {
    captureException(error);
    return null;
  }
}

/**
 * Used without a course. It counts nothing, so flashcards are offered there even if no card is
 * due.
 */
const practiceOfAll = () => ({
  title: translate("Practice what is due"),
  open: () => pages().open("Flashcards", {}),
});

async function cardsOf(course: ZibObject): Promise<Pick<StudyOption, "open" | "title"> | undefined> {
  // Both counts run side by side. Called without options, the count is taken as that of the due
  // cards.
  const [all, due] = await Promise.all([course.allCramItemsCount({ onlyDueCards: false }), course.allCramItemsCount()]);
  // A course without cards gets no flashcards option at all.
  if (!all) return undefined;
  const practise = (which: "all" | "due") => () => courseTools().practise(course, which);
  // With 40 cards and none due, all 40 are offered; with 3 due, the title says so and just the due
  // ones are practised.
  if (!due) {
    return { title: translate("Nothing is due. Practice all of them"), open: practise("all") };
  }
  return {
    title: due === 1 ? translate("1 card due") : translate("{{count, number}} cards due", { count: due }),
    open: practise("due"),
  };
}

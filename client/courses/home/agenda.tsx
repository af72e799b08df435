import type { ReactElement, ReactNode } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ExamPadFilledIcon,
  ExplainAiTutorIcon,
  LayersIcon,
  NotesIcon,
  SquareCheckIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { courseTools, examPractice, openDeadline } from "../needs.ts";
import { DeadlineIcon, formatDay } from "../page/course_calendar.tsx";
import type { CourseDeadline } from "../record/all_courses.ts";
import { learningSession } from "../session/session_store.ts";

interface TodaysAgendaProps {
  deadlines: readonly CourseDeadline[];
  today: string;
}

/** What is on today, in the order of its times, behind what should have been done before. */
export function TodaysAgenda({ deadlines, today }: TodaysAgendaProps): ReactElement | null {
  if (deadlines.length === 0) return null;
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-semibold text-ui">{translate("Today")}</h2>
      {deadlines.map((deadline) => (
        <StudyAgendaLine
          key={deadline.id}
          label={
            deadline.day < today
              ? formatDay(deadline.day)
              : deadline.time
                ? formatWallTime(deadline.time)
                : translate("All day")
          }
          icon={<DeadlineIcon kind={deadline.kind} />}
          title={deadline.title}
          detail={deadline.courseName}
          choice={deadline.kind}
          onOpen={() => openDeadline(deadline)}
        />
      ))}
    </section>
  );
}

interface StudyAgendaLineProps {
  label: string;
  icon: ReactNode;
  title: string;
  detail?: string;
  /** Named in the count of clicks. */
  choice: string;
  right?: ReactNode;
  onOpen(): void;
}

function StudyAgendaLine({ choice, detail, icon, label, onOpen, right, title }: StudyAgendaLineProps): ReactElement {
  return (
    <div className="flex min-h-9 items-center gap-3 text-base">
      <span className="w-14 shrink-0 text-sm tabular-nums zq-clr-content-tertiary">{label}</span>
      {icon}
      <button
        type="button"
        className="min-w-0 flex-1 truncate text-start"
        onClick={trackClick("session", "StudyAgendaLine", `Open ${choice}`, onOpen)}
      >
        <span className="font-medium">{title}</span>
        {detail && <span className="ms-2 text-sm zq-clr-content-tertiary">{detail}</span>}
      </button>
      {right}
    </div>
  );
}

/** With questions where there are any to ask, else by the page of the exam. */
async function prepareForExam(deadline: CourseDeadline): Promise<void> {
  const { prepareExamSession } = await import("./exam_practice.ts");
  if (!(await prepareExamSession(deadline.zib))) openDeadline(deadline);
}

interface StudyOption {
  kind: "exam" | "flashcards" | "homework" | "learn" | "lecture" | "review";
  icon: Icon;
  title: string;
  open(): void;
}

const nameOfOption = ({ kind }: StudyOption) =>
  ({
    exam: translate("Exam prep"),
    flashcards: translate("Flashcards"),
    homework: translate("Homework"),
    learn: translate("Learn"),
    lecture: translate("Lecture notes"),
    review: translate("Review"),
  })[kind];

/** Other ways to study: the cards that are due, the lesson that was begun, the last lecture, the next exam, and homework. */
export function StudyPlanOptionPills({
  deadlines,
  today,
}: {
  /** In the order of their days. */
  deadlines: readonly CourseDeadline[];
  today: string;
}): ReactElement {
  const lecture = deadlines.findLast(({ day, kind }) => kind === "lecture" && day <= today);
  const exam = deadlines.find(({ day, kind }) => kind === "exam" && day >= today);
  const isInSession = useReactive(() => learningSession.current() !== undefined, [], "learningSession");
  const lesson = useAsync(async () => courseTools().findBegunLesson?.(), []);
  const asksQuestions = useReactive(() => examPractice().isOffered(), [], "examPractice");
  const options: StudyOption[] = [
    {
      kind: "flashcards",
      icon: LayersIcon,
      title: translate("Practice what is due"),
      open: () => pages().open("Flashcards", {}),
    },
    ...(lesson ? [{ kind: "learn" as const, icon: ExplainAiTutorIcon, ...lesson }] : []),
    ...(lecture
      ? [{ kind: "lecture" as const, icon: NotesIcon, title: lecture.title, open: () => openDeadline(lecture) }]
      : []),
    ...(exam
      ? [{ kind: "exam" as const, icon: ExamPadFilledIcon, title: exam.title, open: () => void prepareForExam(exam) }]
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
    {
      kind: "homework",
      icon: SquareCheckIcon,
      title: isInSession ? translate("Back to your learning session") : translate("Start a learning session"),
      open: () => pages().open(isInSession ? "Next.learningSession" : "Next.startLearningSession", {}),
    },
  ];
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-semibold text-ui">{translate("Something else?")}</h2>
      <div className="flex gap-2 overflow-x-auto [scrollbar-width:none]">
        {options.map((option) => (
          <Tooltip key={option.kind} label={option.title}>
            <button
              type="button"
              className="flex h-8 shrink-0 items-center gap-2 rounded-full border px-3 text-ui hover:zq-clr-background-secondary"
              onClick={trackClick("session", "StudyPlanOptionPills", `Study Session Mode ${option.kind}`, option.open)}
            >
              <option.icon size={15} className="zq-clr-content-secondary" />
              {nameOfOption(option)}
            </button>
          </Tooltip>
        ))}
      </div>
    </section>
  );
}

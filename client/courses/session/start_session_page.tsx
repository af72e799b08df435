/*
 * Lets the learner pick open homework or type some, and then start a session at once or plan one
 * for later. Starting makes a to-do from typed text if needed, stores the session, sets the timer
 * going unless one is under way, and opens the session page. Planning hands the same choice to a
 * small form, which puts the session into the calendar. The course picked at the top narrows the
 * homework and decides where a new to-do goes.
 */
import { type ReactElement, useRef, useState } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { createTodoZib } from "#client/model/todos/tasks.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, SquareCheckIcon } from "#client/ui/icons/icons.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { TimeField } from "#client/ui/pickers/time_field.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { formatDay } from "../page/course_calendar.tsx";
import { listCourses } from "../record/all_courses.ts";
import { createCourseTask } from "../record/course_writes.ts";
import { statusOf } from "../timer/timer_record.ts";
import { prepareAlarm, studyTimer } from "../timer/timer_store.ts";
import { type PlannedSession, scheduleLearningSession } from "./schedule_session.ts";
import { LearningSessionFrame } from "./session_frame.tsx";
import { learningSession } from "./session_store.ts";

/** What to work on, and whether now or later. */
export function StartLearningSessionPage({ courseId: firstCourseId = "" }: { courseId?: string }): ReactElement {
  const courses = useReactive(listCourses, [], "StartLearningSessionPage");
  // An empty id stands for all courses. The prop sets just the first value, and after that the
  // select decides.
  const [courseId, setCourseId] = useState(firstCourseId);
  const [homeworkId, setHomeworkId] = useState<string>();
  const [ownHomework, setOwnHomework] = useState("");
  const [isPlanning, setPlanning] = useState(false);
  // A ref changes at once, while state would still hold its old value for a second click that
  // comes before the next render.
  const isStarting = useRef(false);
  const listed = courseId ? courses.filter(({ course }) => course._id === courseId) : courses;
  // Stays undefined for all courses, and also when the id is not in the list.
  const course = courseId ? listed[0]?.course : undefined;
  // The deadlines of a course hold events too, and these can't be worked on as homework.
  const homework = listed.flatMap(({ deadlines }) => deadlines.filter(({ kind }) => kind === "task"));
  // Looked up in the narrowed list, so homework of another course stops counting as chosen when
  // the course changes, although its id is still remembered.
  const chosen = homework.find(({ id }) => id === homeworkId);
  const start = async () => {
    // A double click would make the homework twice.
    if (isStarting.current) return;
    isStarting.current = true;
    // Runs before the first await, still within the click or key press that started it.
    prepareAlarm();
    // Picked homework is used as it is. Otherwise the typed text becomes a new to-do, and the
    // button and the Enter key both require that it isn't blank.
    const todo = chosen?.zib ?? (await createHomework(ownHomework.trim(), course));
    // The course of the picked homework comes first, since under all courses none is selected. The
    // session must be stored before its page opens, because that page shows the start view when it
    // finds none.
    learningSession.start({ courseId: (chosen?.course ?? course)?._id, homeworkTodoId: todo._id });
    // One that has run out may have been left open for days.
    if (["idle", "done"].includes(statusOf(studyTimer.state().session, currentTimeMs()))) await studyTimer.start();
    pages().open("Next.learningSession", {});
  };
  return (
    <LearningSessionFrame
      onClose={() => pages().open("Next.home", {})}
      bubble={translate("What do you want to get done?")}
      data-test="Start Learning Session"
    >
      {courses.length > 0 && (
        <Select
          aria-label={translate("Course")}
          value={courseId}
          options={[
            { value: "", label: translate("All courses") },
            ...courses.map(({ course, name }) => ({ value: course._id, label: name })),
          ]}
          onChange={setCourseId}
        />
      )}
      <div className="flex flex-col gap-1">
        {homework.map(({ courseName, day, id, title }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === homeworkId}
            className={`flex h-10 items-center gap-3 rounded-md px-3 text-start text-base ${id === homeworkId ? "font-medium zq-clr-background-accent" : "hover:zq-clr-background-secondary"}`}
            onClick={() => setHomeworkId(id === homeworkId ? undefined : id)}
          >
            {id === homeworkId ? <CheckIcon size={16} /> : <SquareCheckIcon size={16} />}
            <span className="min-w-0 flex-1 truncate">{title}</span>
            <span className="text-sm zq-clr-content-secondary">{`${courseName}, ${formatDay(day)}`}</span>
          </button>
        ))}
        {!chosen && (
          <TextField
            label={homework.length > 0 ? translate("Or something else") : translate("Homework")}
            value={ownHomework}
            onChange={setOwnHomework}
            onKeyDown={({ key }) => key === "Enter" && ownHomework.trim() && void start()}
          />
        )}
      </div>
      {isPlanning ? (
        <PlanSession
          course={chosen?.course ?? course}
          homework={chosen ? "" : ownHomework.trim()}
          onDone={() => {
            // The typed text has become a to-do by now. Left in the field, it would be created a
            // second time by starting or planning again.
            if (!chosen) setOwnHomework("");
            setPlanning(false);
          }}
        />
      ) : (
        <div className="flex justify-end gap-2">
          <Button onClick={() => setPlanning(true)}>{translate("Plan it for later")}</Button>
          <Button kind="primary" disabled={!chosen && !ownHomework.trim()} onClick={() => void start()}>
            {translate("Start now")}
          </Button>
        </div>
      )}
    </LearningSessionFrame>
  );
}

/**
 * In a course the task gets today as its day. Without a course it is a plain to-do with no date.
 */
const createHomework = (title: string, course?: ZibObject): Promise<ZibObject> =>
  course ? createCourseTask(course, title, toDayText(new Date(currentTimeMs()))) : createTodoZib(title);

/**
 * In minutes. The second entry, 50, is preselected in the form below.
 */
const lengths = [25, 50, 90];

/**
 * The homework is empty when an existing to-do was picked, so that planning doesn't create another
 * one for it.
 */
interface PlanSessionProps extends Pick<PlannedSession, "course" | "homework"> {
  onDone(): void;
}

function PlanSession({ course, homework, onDone }: PlanSessionProps): ReactElement {
  // Suggests tomorrow, worked out once when the form opens: on 2030-01-31 it is 2030-02-01.
  const [date, setDate] = useState(() => toDayText(addDays(new Date(currentTimeMs()), 1)));
  const [time, setTime] = useState("16:00");
  const [minutes, setMinutes] = useState(lengths[1]!);
  const [isBusy, setBusy] = useState(false);
  const plan = async () => {
    // Shows the button as loading while the event is written. It isn't reset after success,
    // because the parent then removes the form.
    setBusy(true);
    // Awaited, so the message of success appears after both the event and any typed homework have
    // been created.
    await scheduleLearningSession({ course, date, time, minutes, homework });
    toast.success(translate("It is in your calendar"));
    onDone();
  };
  return (
    <div className="flex flex-wrap items-end gap-3">
      <DateField label={translate("Day")} value={date} onChange={setDate} />
      <TimeField label={translate("Time")} value={time} onChange={setTime} />
      <div className="w-32">
        <Select
          aria-label={translate("Length")}
          value={minutes}
          options={lengths.map((value) => ({
            value,
            label: translate("{{count, number}} minutes", { count: value }),
          }))}
          onChange={setMinutes}
        />
      </div>
      <Button kind="primary" disabled={!date || !time} isLoading={isBusy} onClick={() => void plan()}>
        {translate("Add to the calendar")}
      </Button>
    </div>
  );
}

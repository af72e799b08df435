import type { ReactElement } from "react";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { courseTools } from "../needs.ts";
import { classTodosOf } from "../schedule/class_todos.ts";
import { NextCourseTodos } from "./course_todos.tsx";
import { ImportScheduleButton } from "./import_schedule_button.tsx";

interface CourseScheduleProps {
  course: ZibObject;
  /** "YYYY-MM-DD". */
  date?: string;
  eventId?: string;
}

/** The calendar of one course. One whose term is over opens where it began. */
export function NextCourseSchedule({ course, date, eventId }: CourseScheduleProps): ReactElement | null {
  const today = useToday();
  const imported = useReactive(() => classTodosOf(course).scheduleImport, [course], "NextCourseSchedule");
  const { Calendar } = courseTools();
  if (!Calendar) return null;
  // The last day still belongs to the term: with "2030-02-14" as `lastDate` it is over from
  // "2030-02-15" on.
  const isOver = !!imported?.lastDate && imported.lastDate < today;
  // A readable date from the caller wins, then the first day of a finished term, then today. The
  // result is part of the calendar's key, so another day mounts it anew.
  const shown = parseDayText(date) ? date! : isOver ? imported.firstDate! : today;
  return (
    <div className="mt-6">
      <div className="h-[640px]">
        <Calendar key={`${course._id} ${shown} ${eventId}`} course={course} date={shown} eventId={eventId}>
          <ImportScheduleButton course={course} />
        </Calendar>
      </div>
      <NextCourseTodos course={course} />
    </div>
  );
}

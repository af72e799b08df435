/*
 * Draws a month with marks on its busy days and, below it, a list of deadlines with the days that
 * are left. CourseCalendar filters by the chosen day, or by what is still open, and passes at most
 * eight entries to StudyPlanComingUp, which can also stand alone. Days travel as texts and become
 * dates only for the picker and for formatting. Nothing here sorts, so the deadlines must arrive
 * in the order in which they are to be read.
 */
import { type ReactElement, useState } from "react";
import { daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { CalendarAltIcon, ExamPadFilledIcon, NotesIcon, SquareCheckIcon } from "#client/ui/icons/icons.ts";
import { LazyDatePicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { openDeadline } from "../needs.ts";
import { type Deadline, daysUntil } from "../record/course_items.ts";

const EXAM_COLOR = "var(--warning)";
const OTHER_COLOR = "var(--border-strong)";
const MOST_SHOWN = 8;
/**
 * Below this distance, before or after today, formatDay leaves out the year even if it is another
 * one.
 */
const NEAR_DAYS = 120;

export interface DatedItem extends Deadline {
  /** Where several courses stand together. */
  courseName?: string;
}

/** A month with a dot below each day on which something is, and what is next. */
export function CourseCalendar({
  deadlines,
  onOpenDay,
}: {
  deadlines: readonly DatedItem[];
  /** In place of listing what is on the day. */
  onOpenDay?(day: string): void;
}): ReactElement {
  const [day, setDay] = useState<string>();
  // Choosing the same day again clears it and brings back the open deadlines. With onOpenDay no
  // day is ever kept here, so the list stays on what is coming up.
  const choose = (next: string) => (onOpenDay ? onOpenDay(next) : setDay(next === day ? undefined : next));
  // One mark stands for the whole day, so an exam decides its colour, however many other things
  // fall on it. Undefined leaves the day without a mark.
  const markOf = (date: Date) => {
    const onDay = deadlines.filter((deadline) => deadline.day === toDayText(date));
    if (onDay.length === 0) return undefined;
    return onDay.some(({ kind }) => kind === "exam") ? EXAM_COLOR : OTHER_COLOR;
  };
  const today = useToday();
  // What should have been done before is still to be done.
  const isOpen = (deadline: DatedItem) => deadline.day >= today || deadline.kind === "task";
  // A chosen day shows everything on it, also what is past. Without one, past exams, lectures and
  // events drop out while past tasks stay. The `>=` in isOpen relies on day texts sorting as their
  // dates do.
  const shown = deadlines.filter((deadline) => (day ? deadline.day === day : isOpen(deadline)));
  return (
    <div>
      <LazyDatePicker value={parseDayText(day)} onChange={(next) => choose(toDayText(next))} markOf={markOf} />
      <StudyPlanComingUp title={day && formatDay(day)} deadlines={shown.slice(0, MOST_SHOWN)} />
    </div>
  );
}

/** The next deadlines, with the days that are left. */
export function StudyPlanComingUp({
  title,
  deadlines,
}: {
  /**
   * Undefined gives the heading "Coming up"; the calendar passes the formatted day while one is
   * chosen.
   */
  title?: string;
  deadlines: readonly DatedItem[];
}): ReactElement {
  const today = useToday();
  return (
    <section className="mt-6">
      <h3 className="mb-2 font-semibold text-ui">{title ?? translate("Coming up")}</h3>
      {deadlines.length === 0 && <p className="text-ui zq-clr-content-tertiary">{translate("Nothing coming up.")}</p>}
      <ul className="grid grid-cols-[max-content_minmax(0,1fr)]">
        {deadlines.map((deadline) => (
          <li key={deadline.id} className="contents">
            <button
              type="button"
              className="col-span-full grid min-h-[30px] grid-cols-subgrid items-center gap-x-3 rounded-sm text-start text-ui hover:zq-clr-background-secondary"
              onClick={() => openDeadline(deadline)}
            >
              <span className="text-sm zq-clr-content-tertiary">{formatDay(deadline.day)}</span>
              <span className="flex min-w-0 items-center gap-2">
                <DeadlineIcon {...deadline} />
                <span className="my-1 line-clamp-2 min-w-0 flex-1 [overflow-wrap:anywhere]">
                  <span className="font-medium">{deadline.title}</span>
                  {deadline.courseName && (
                    <span className="ms-2 text-sm zq-clr-content-tertiary">{deadline.courseName}</span>
                  )}
                </span>
                <span
                  className={`shrink-0 text-sm ${deadline.kind === "exam" ? "zq-clr-content-warning" : "zq-clr-content-tertiary"}`}
                >
                  {daysLeft(daysUntil(deadline.day, today))}
                </span>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Lectures have the colour of their course. */
export function DeadlineIcon({ colour, kind }: Pick<Deadline, "kind"> & { colour?: string }): ReactElement {
  // Exams return first, so the table of icons below needs only the other three kinds. A new kind
  // of deadline needs an entry there.
  if (kind === "exam") return <ExamPadFilledIcon size={16} className="shrink-0 zq-clr-content-warning" />;
  const Icon = { event: CalendarAltIcon, lecture: NotesIcon, task: SquareCheckIcon }[kind];
  if (kind === "lecture") {
    // The colour is a value known only at run time, so it is set as a style and not as a class.
    return <Icon size={16} className="shrink-0" style={{ color: colour ?? "var(--content-accent)" }} />;
  }
  return <Icon size={16} className="shrink-0 zq-clr-content-secondary" />;
}

/**
 * Negative counts are past days, which appear for old tasks and for a chosen day in the past: -1
 * gives "Yesterday", and -3 is turned round to "3 days ago".
 */
function daysLeft(count: number): string {
  if (count === 0) return translate("Today");
  if (count === 1) return translate("Tomorrow");
  if (count === -1) return translate("Yesterday");
  return count > 0
    ? translate("{{count, number}} days", { count })
    : translate("{{count, number}} days ago", { count: -count });
}

/** "Nov 5", with the year only where it is another one. Nobody mistakes an exam in January while it is December. */
export function formatDay(day: string): string {
  // The day must be a text that parseDayText can read. An empty one has to be caught before, as
  // the callers here do for an unset day.
  const date = parseDayText(day)!;
  const now = new Date(currentTimeMs());
  // On Dec 20, Jan 10 is 21 days away and is shown without its year. On Nov 5, Mar 20 of the next
  // year is more than 120 days away and gets it. Within the same year the distance does not
  // matter.
  const isNear = Math.abs(daysBetween(now, date)) < NEAR_DAYS;
  const isThisYear = isNear || date.getFullYear() === now.getFullYear();
  return date.toLocaleDateString(getInterfaceLocale(), {
    month: "short",
    day: "numeric",
    ...(!isThisYear && { year: "numeric" }),
  });
}

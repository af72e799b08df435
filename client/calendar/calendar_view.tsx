/*
 * Shows dated items as a week or a month, in a layout of its own on phones. The state is one
 * chosen day and one view: they give the list of shown days, which gives the range for which items
 * are read. Turning, pressing a day in the month and adding an event out of sight all work by
 * changing that state. Items read reactively come first; learning plans are worked out
 * asynchronously and merged in later. Pressing an item or a free place leads on to openItem or
 * openNewEvent, and a new event reports its day back.
 */
import { type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { getUpcomingExamDecks } from "#client/cards/decks/exam_decks.ts";
import {
  calendarCreateEventRequested,
  consumePendingCalendarCreateEventRequest,
  type DayRange,
} from "#client/model/daily/calendar_events.ts";
import { addDays, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import type { RecordedWrite } from "#client/model/undo/undo_history.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { firstDayOfWeek, getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { ChevronLeftIcon, ChevronRightIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { usePageUndo } from "#client/ui/registries/page_undo.ts";
import { Env } from "#libs/shared/env.ts";
import { byTime, type CalendarItem, itemsOfAllNotes, itemsOfCourse } from "./calendar_items.ts";
import { DayPageButton } from "./day_page_button.tsx";
import { openNewEvent } from "./event_editor.tsx";
import { buildLearnCalendarEvents } from "./learn_events.ts";
import { MonthGrid } from "./month_grid.tsx";
import { calendarTools } from "./needs.ts";
import { openItem } from "./open_item.ts";
import { PhoneHeader, PhoneWeek } from "./phone_calendar.tsx";
import { WeekGrid } from "./week_grid.tsx";

export interface CalendarViewProps {
  /** Only what is in it. */
  course?: ZibObject;
  /** "YYYY-MM-DD", the day at which it opens. */
  date?: string;
  /** Opens with it. */
  eventId?: string;
  /** Further buttons of the header. */
  children?: ReactNode;
}

/** What both grids get. */
export interface GridProps {
  /**
   * Consecutive days from the first weekday on: 7 for a week, 42 for a month.
   */
  days: readonly Date[];
  /** Also of the day before the first one, whose night may reach into it. */
  items: readonly CalendarItem[];
  /**
   * "YYYY-MM-DD" like the day of an item, so the two can be compared as text.
   */
  today: string;
  onOpen(item: CalendarItem): void;
  /**
   * Without a time the form opens with both of its time fields empty.
   */
  onCreate(day: string, time?: string): void;
}

type View = "week" | "month";

export function CalendarView({ children, course, date, eventId }: CalendarViewProps): ReactElement {
  const today = useToday();
  const [view, setView] = useState<View>("week");
  // Read on the first render alone: a later change of `date` does not move the view. Where it
  // yields no day, today is taken.
  const [day, setDay] = useState(() => parseDayText(date) ?? parseDayText(today)!);
  const firstWeekday = useReactive(firstDayOfWeek, [], "CalendarView");
  const days = useMemo(() => daysOfView(view, day, firstWeekday), [view, day, firstWeekday]);
  const items = useCalendarItems({ from: toDayText(addDays(days[0]!, -1)), to: toDayText(days.at(-1)!) }, course);
  /** Who doesn't see what they have added adds it once more. */
  const bringIntoView = (added: string) => {
    // On a phone a week counts as showing the chosen day alone. An event added for Thursday while
    // Tuesday is chosen moves the view there, whereas on a wide screen Thursday is in sight
    // already and nothing moves.
    const isOneDayShown = Env.mobile.mode.isPhone && view === "week";
    if (!(isOneDayShown ? [day] : days).some(isToday(added))) setDay(parseDayText(added)!);
  };
  const create = (onDay: string, time?: string) => openNewEvent({ day: onDay, time, course, onAdded: bringIntoView });
  // Has no dependency list on purpose of `day`: it subscribes anew after each render, so a request
  // is answered with the day chosen now. The direct call picks up a request made before the
  // listener was there. Within a course, requests are left alone.
  useEffect(() => {
    if (course) return;
    const answer = () => consumePendingCalendarCreateEventRequest() && create(toDayText(day));
    answer();
    return calendarCreateEventRequested.addListener(answer);
  });
  // Drops the extra day before the first one, so that a wanted event that repeats is not opened at
  // a day nobody sees.
  const inView = items.filter((item) => item.day >= toDayText(days[0]!));
  useWantedEvent(inView, eventId);
  // A write belongs to this page if its zib has an item in the range now, or if wasDated finds a
  // trace of a date in it.
  usePageUndo((write) => items.some(({ zib }) => zib._id === write.id) || wasDated(write));

  // A month turns to its 1st. Keeping the day would let January 31 plus one month overflow into
  // March.
  const turn = (by: number) =>
    setDay(view === "week" ? addDays(day, 7 * by) : new Date(day.getFullYear(), day.getMonth() + by, 1));
  const showDay = (text: string) => {
    setDay(parseDayText(text)!);
    setView("week");
  };
  // The fourth day names the week, as its month holds at least four of the seven days: from April
  // 28 to May 4 it is May 1. A month goes by `day`, since its grid may begin in the month before.
  const month = new Intl.DateTimeFormat(getInterfaceLocale(), { month: "long", year: "numeric" }).format(
    view === "week" ? days[3] : day,
  );
  const grid: GridProps = { days, items, today, onOpen: openItem, onCreate: create };
  // In the month of a phone showDay stands after the spread and so replaces onCreate: pressing to
  // create leads to that day first.
  if (Env.mobile.mode.isPhone)
    return (
      <div className="flex h-full min-h-0 flex-col">
        <PhoneHeader
          month={month}
          day={toDayText(day)}
          today={today}
          isMonthShown={view === "month"}
          onShowMonth={(isShown) => setView(isShown ? "month" : "week")}
          onShowDay={showDay}
          onTurn={turn}
          onCreate={create}
        />
        {children}
        {view === "week" ? (
          <PhoneWeek {...grid} day={toDayText(day)} onShowDay={showDay} />
        ) : (
          <MonthGrid {...grid} month={day.getMonth()} onShowDay={showDay} onCreate={showDay} />
        )}
      </div>
    );
  // The button for a new event takes today while it is among the shown days, and otherwise the
  // chosen day.
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="flex flex-wrap items-center gap-2 pb-3">
        <h2 aria-live="polite" className="min-w-36 font-semibold text-base">
          {month}
        </h2>
        <div className="flex gap-2">
          <IconButton icon={ChevronLeftIcon} label={translate("Earlier")} onClick={() => turn(-1)} />
          <IconButton icon={ChevronRightIcon} label={translate("Later")} onClick={() => turn(1)} />
          <Button onClick={() => setDay(parseDayText(today)!)}>{translate("Today")}</Button>
        </div>
        <span className="flex-1" />
        <div className="w-fit">
          <SegmentedControl<View>
            theme="pill"
            segments={[
              { value: "week", label: translate("Week") },
              { value: "month", label: translate("Month") },
            ]}
            value={view}
            onSelect={setView}
            aria-label={translate("View")}
          />
        </div>
        {children}
        {!course && <DayPageButton />}
        <Button startEnhancer={PlusIcon} onClick={() => create(days.some(isToday(today)) ? today : toDayText(day))}>
          {translate("New event")}
        </Button>
      </div>
      {view === "week" ? <WeekGrid {...grid} /> : <MonthGrid {...grid} month={day.getMonth()} onShowDay={showDay} />}
    </div>
  );
}

const isToday = (today: string) => (day: Date) => toDayText(day) === today;

/**
 * Goes back to the nearest first weekday. With weeks from Monday (1), a Sunday (0) gives (0 - 1 +
 * 7) % 7 = 6 days back; without the + 7 it would be -1, and the grid would begin after the day. 42
 * cells hold any month: at worst 6 days come before its 31, which makes 37.
 */
function daysOfView(view: View, day: Date, firstWeekday: number): Date[] {
  const first = view === "week" ? day : new Date(day.getFullYear(), day.getMonth(), 1);
  const start = addDays(first, -((first.getDay() - firstWeekday + 7) % 7));
  return Array.from({ length: view === "week" ? 7 : 42 }, (_, i) => addDays(start, i));
}

/**
 * The range is taken apart into its two texts because the object is new on each render, while
 * equal texts leave the dependencies unchanged. Until the to-dos are there, events and exams are
 * shown without them.
 */
function useCalendarItems({ from, to }: DayRange, course?: ZibObject): readonly CalendarItem[] {
  const todos = calendarTools().useTodos();
  const items = useReactive(
    () => (course ? itemsOfCourse({ from, to }, course) : itemsOfAllNotes({ from, to }, todos ?? [])),
    [from, to, course, todos],
    "CalendarView",
  );
  // Joined to one text for the dependencies below, since a new array would start the plans again
  // on each render. They are worked out anew when an exam enters or leaves the range.
  const exams = items.filter(({ kind }) => kind === "exam").map(({ id }) => id);
  // Plans are worked out from the cards, which takes a moment. They follow when the page is there.
  const planned = useAsync(() => learnEventsOf(course), [course, exams.join()], []);
  // The plans know no range, so they are cut to it here, and the merged list has to be sorted
  // again.
  return [...items, ...planned.filter(({ day }) => day >= from && day <= to)].sort(byTime);
}

/**
 * An exam belongs to a course if it is the course itself or stands directly below it, not deeper.
 */
async function learnEventsOf(course?: ZibObject): Promise<CalendarItem[]> {
  const exams = await getUpcomingExamDecks(course?.owner);
  const own = course ? exams.filter((exam) => exam === course || exam.parent === course._id) : exams;
  return (await Promise.all(own.map(buildLearnCalendarEvents))).flat();
}

/** Once, when it has been read. */
function useWantedEvent(items: readonly CalendarItem[], eventId?: string): void {
  // The items are a new array on each render, so the effect runs again and again. The remembered
  // id keeps a closed event from opening once more; another eventId still opens.
  const shown = useRef<string>(undefined);
  useEffect(() => {
    const wanted = eventId && shown.current !== eventId && items.find(({ zib }) => zib._id === eventId);
    if (!wanted) return;
    shown.current = eventId;
    openItem(wanted);
  }, [items, eventId]);
}

/** One that was deleted, moved out of sight, or whose making was taken back, is not among the items. */
function wasDated({ after, before, id }: RecordedWrite): boolean {
  // Missing for a zib that is gone, which is why the states before and after the write are
  // searched as well.
  const present = getZibCollection(currentKnowledgeBaseId()).findOne(id, { reactive: false });
  const { Calendar, Todo } = BuiltInPowerupCode;
  const { APPLIED_POWERUPS } = ZibFieldKeys;
  // A state may hold the applied powerups as a whole record or as single changed paths that begin
  // with the powerup's code, so both forms are looked for.
  return [Calendar, Todo].some(
    (code) =>
      present?.hasPowerup(code) ||
      [before, after].some(
        (state) =>
          (state?.[APPLIED_POWERUPS] as Record<string, unknown> | undefined)?.[code] ||
          Object.keys(state ?? {}).some((path) => path.startsWith(`${APPLIED_POWERUPS}.${code}`)),
      ),
  );
}

import { calendarEventInfoOf, type DayRange, daysOfEvent } from "#client/model/daily/calendar_events.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { type TodoEntry, todoEntryOf } from "#client/model/todos/todo_views.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

export type CalendarItemKind = "event" | "exam" | "learn" | "lecture" | "task";

export interface CalendarItem {
  /** Another one for each day of a repeated event. */
  id: string;
  kind: CalendarItemKind;
  title: string;
  /** "YYYY-MM-DD". */
  day: string;
  /** "HH:mm". Without one it belongs to the whole day. */
  startTime?: string;
  endTime?: string;
  zib: ZibObject;
  isDone?: boolean;
  /** Of the kind "learn": what there is to learn on the day. */
  documentTitles?: readonly string[];
}

const { Calendar, Lecture, Todo } = BuiltInPowerupCode;

/** What is on these days in one course. Reactive, like the next one: what is still being loaded is missing at first. */
export function itemsOfCourse(range: DayRange, course: ZibObject): CalendarItem[] {
  const zibs = [course, ...course.childrenZibAsyncReactive()];
  const tasks = zibs.filter((zib) => zib.hasPowerup(Todo)).map(todoEntryOf);
  return within(range, [...itemsOf(zibs, range), ...tasks.flatMap((entry) => itemOfTask(entry, range))]);
}

/** In all notes. */
export function itemsOfAllNotes(range: DayRange, todos: readonly TodoEntry[]): CalendarItem[] {
  return within(range, [...itemsOf(eventsAndExams(), range), ...todos.flatMap((entry) => itemOfTask(entry, range))]);
}

const itemsOf = (zibs: readonly ZibObject[], range: DayRange) =>
  zibs.flatMap((zib) => [...eventsOf(zib, range), ...examsOf(zib)]);

const within = ({ from, to }: DayRange, items: readonly CalendarItem[]) =>
  items.filter(({ day }) => day >= from && day <= to).sort(byTime);

export const byTime = (one: CalendarItem, other: CalendarItem): number =>
  `${one.day} ${one.startTime ?? ""}`.localeCompare(`${other.day} ${other.startTime ?? ""}`);

function eventsAndExams(): ZibObject[] {
  const graph = getTinyGraph(currentKnowledgeBaseId());
  if (!graph.hasLoaded.getReactive()) return [];
  const events = graph.getZibIdsTaggedWithPowerupAsyncReactive(Calendar);
  const owner = currentKnowledgeBaseId();
  const exams = coreUserSettings.upcomingExams.get().filter((exam) => (exam.owner ?? owner) === owner);
  const ids = new Set([...events, ...exams.map(({ zibId }) => zibId as string)]);
  return getZibCollection(currentKnowledgeBaseId()).findManyAsyncReactive([...ids]);
}

function eventsOf(zib: ZibObject, range: DayRange): CalendarItem[] {
  const info = calendarEventInfoOf(zib);
  if (!info) return [];
  const kind = zib.hasPowerup(Lecture) ? "lecture" : "event";
  const { startTime, endTime } = info;
  return daysOfEvent(zib, range).map((day) => ({
    id: `${zib._id} ${day}`,
    kind,
    title: titleOrUntitledAsyncReactive(zib),
    day,
    startTime: startTime || undefined,
    endTime: endTime || undefined,
    zib,
  }));
}

/** Only those on these days are asked for their texts: there can be thousands. */
function itemOfTask({ isCompleted: isDone, task, zib }: TodoEntry, { from, to }: DayRange): CalendarItem[] {
  const { dueDate: due } = task;
  const day = due && toDayText(due.date);
  if (!day || day < from || day > to) return [];
  const title = titleOrUntitledAsyncReactive(zib.reactOnUpdates() ?? zib);
  return [{ id: `task ${zib._id}`, kind: "task", title, day, startTime: due.time, zib, isDone }];
}

function examsOf(zib: ZibObject): CalendarItem[] {
  const date = zib.getExamDate();
  if (!date) return [];
  const name = zib.getExamName() || titleOrUntitledAsyncReactive(zib);
  // Most are called after their document. On a busy day nothing else would tell them from a lecture.
  const title = /exam/i.test(name) ? name : translate("Exam: {{name}}", { name });
  return [{ id: `exam ${zib._id}`, kind: "exam", title, day: toDayText(date), zib }];
}

import { addDays, daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { isSameTitle, type ScheduleItem } from "./class_todos.ts";
import type { WeeklyClass } from "./schedule_reply.ts";
import { endAfter, normalizeTime } from "./times.ts";

/** From Sunday. The first two letters of a day's name in any spelling. */
const dayCodes = ["su", "mo", "tu", "we", "th", "fr", "sa"];

export interface Term {
  /** Days, both included. */
  start?: string;
  end?: string;
}

/** Every time that these classes are held in the term, for a year at most. */
export function sessionsOf(classes: readonly WeeklyClass[], { end, start }: Term): ScheduleItem[] {
  const [first, last] = [parseDayText(start), parseDayText(end)];
  if (!first || !last) return [];
  const limit = new Date(first.getFullYear() + 1, first.getMonth(), first.getDate());
  const sessions: ScheduleItem[] = [];
  for (let day = first; day <= last && day < limit; day = addDays(day, 1)) {
    for (const { days, endTime, startTime, title } of classes) {
      if (!days.some((name) => name.trim().slice(0, 2).toLowerCase() === dayCodes[day.getDay()])) continue;
      const dueTime = normalizeTime(startTime);
      const times = { dueTime, endTime: endAfter(dueTime, endTime) };
      sessions.push({ title, dueDate: toDayText(day), ...times, evidence: title, kind: "lecture" });
    }
  }
  return sessions.sort((one, other) => sortKey(one).localeCompare(sortKey(other)));
}

const sortKey = ({ dueDate, dueTime }: ScheduleItem) => `${dueDate} ${dueTime ?? ""}`;

/**
 * All lectures of a term: those that the schedule lists, and of its weekly classes what it does not list. These are called by the
 * topic of their week, where there is one.
 */
export function lecturesOfTerm(
  listed: readonly ScheduleItem[],
  classes: readonly WeeklyClass[],
  weekTopics: readonly { week: number; title: string }[],
  term: Term,
): ScheduleItem[] {
  const isListed = (session: ScheduleItem) =>
    listed.some(({ dueDate, dueTime }) => dueDate === session.dueDate && (!dueTime || dueTime === session.dueTime));
  const start = parseDayText(term.start);
  const monday = start && addDays(start, -((start.getDay() + 6) % 7));
  const topicOf = ({ dueDate, title }: ScheduleItem) => {
    const week = Math.floor(daysBetween(monday!, parseDayText(dueDate)!) / 7) + 1;
    return weekTopics.find((topic) => topic.week === week)?.title ?? title;
  };
  const sessions = sessionsOf(classes, term).filter((session) => !isListed(session));
  return [...listed, ...sessions.map((session) => ({ ...session, title: topicOf(session) }))];
}

/** The numbers of the lectures that an exam asks about, in the order of their days. */
export function lecturesCoveredBy(
  exam: ScheduleItem,
  exams: readonly ScheduleItem[],
  lectures: readonly ScheduleItem[],
): number[] {
  const { fromDate, startsAfterExam, toDate } = exam.coverage ?? {};
  const previous = exams.find(
    (other) => other !== exam && startsAfterExam && isSameTitle(other.title, startsAfterExam),
  );
  const after = fromDate ? toDayText(addDays(parseDayText(fromDate) ?? new Date(0), -1)) : previous?.dueDate;
  const until = toDate ?? exam.dueDate ?? "";
  const dated = lectures.flatMap(({ dueDate }) => dueDate ?? []).sort();
  return dated.flatMap((day, index) => ((!after || day > after) && day <= until ? index + 1 : []));
}

/** Such as "1–4, 7". */
export function rangesOf(numbers: readonly number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const number of numbers) {
    const current = ranges.at(-1);
    if (current && current[1] === number - 1) current[1] = number;
    else ranges.push([number, number]);
  }
  return ranges.map(([first, last]) => (first === last ? `${first}` : `${first}–${last}`)).join(", ");
}

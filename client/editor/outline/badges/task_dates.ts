/*
 * Puts the dates and the priority of a task into one short line in the language of the interface.
 */
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import type { TaskDate, TaskFields } from "#client/model/todos/tasks.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

/** "Mon, Dec 28, 17:00". `hasYear`: for who reads it in another year. */
export function describeTaskDates({ dueDate, startDate, priority }: TaskFields, hasYear = false): string {
  const start = startDate && translate("from {{when}}", { when: inWords(startDate, hasYear) });
  const parts = [start, dueDate && inWords(dueDate, hasYear), priority && `!${priority}`];
  // What is not set drops out together with its separator: a due date and priority 1 without a
  // start give "Mon, Dec 28, 17:00 · !1".
  return parts.filter(Boolean).join(" · ");
}

function inWords({ date, time }: TaskDate, hasYear: boolean): string {
  const isThisYear = date.getFullYear() === new Date(currentTimeMs()).getFullYear();
  // With undefined, Intl leaves the year out. A date in another year shows it even without
  // hasYear.
  const year = isThisYear && !hasYear ? undefined : "numeric";
  const parts = { weekday: "short", day: "numeric", month: "short", year } as const;
  const day = new Intl.DateTimeFormat(getInterfaceLocale(), parts).format(date);
  return time ? `${day}, ${formatWallTime(time)}` : day;
}

import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { toDayText } from "../todos/calendar_days.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { calendarEventInfoOf, daysOfEvent } from "./calendar_events.ts";

/** Whether it reminds of one of its days between two moments, in milliseconds. Without a time it never does. */
export function doesEventRemind(zib: ZibObject, since: number, until: number): boolean {
  const { reminderOffsetMinutes, startTime } = calendarEventInfoOf(zib) ?? {};
  if (reminderOffsetMinutes === undefined || !startTime) return false;
  const [start, end] = [since, until].map((time) => time + reminderOffsetMinutes * ONE_MINUTE_MS) as [number, number];
  const days = daysOfEvent(zib, { from: toDayText(new Date(start)), to: toDayText(new Date(end)) });
  return days.map((day) => +new Date(`${day}T${startTime}`)).some((moment) => moment > start && moment <= end);
}

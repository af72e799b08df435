import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibForPowerup } from "../powerups/powerup_zibs.ts";
import { addDays, parseDayText, toDayText } from "../todos/calendar_days.ts";
import { nextOccurrence, parseRecurrence, parseRecurrenceRule } from "../todos/recurrence.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** An event is a Zib: its text is the title, and what stands below it are the notes on it. */
export interface CalendarEventInfo {
  /** Such as "2026-03-09". */
  startDate: string;
  /** Such as "14:30". Without one it takes the whole day. */
  startTime?: string;
  endTime?: string;
  reminderOffsetMinutes?: number;
}

/** Days as texts, both included. */
export interface DayRange {
  from: string;
  to: string;
}

interface NewCalendarEvent extends Pick<CalendarEventInfo, "endTime" | "reminderOffsetMinutes"> {
  title: string;
  date: string;
  time?: string;
  /** Without one the event stands below the Zib of the calendar. */
  parent?: ZibObject;
  owner?: string;
}

const { Calendar, Lecture } = BuiltInPowerupCode;
const { EndDate, EndTime, ExcludedDates, ReminderOffsetMinutes, StartDate, StartTime } = PowerupSlotCodes.Calendar;
const { Recurrence, RecurrenceRule } = PowerupSlotCodes.Calendar;

export async function createCalendarEvent({
  title,
  date,
  time,
  parent,
  owner = currentKnowledgeBaseId(),
  ...info
}: NewCalendarEvent): Promise<ZibObject> {
  const home = parent ?? (await getZibForPowerup(Calendar, owner));
  return writeGuarantee("createCalendarEvent", async () => {
    const fields = { [ZibFieldKeys.KEY]: [title] };
    const event = await (home ? createChildZib(home, fields) : createZib(owner, fields));
    await setCalendarEventInfo(event, { ...info, startDate: date, startTime: time });
    return event;
  });
}

/** Nothing for a Zib that is no event. Reactive. */
export function calendarEventInfoOf(zib: ZibObject): CalendarEventInfo | undefined {
  const startDate = zib.getPowerupProperty(Calendar, StartDate);
  if (!startDate) return undefined;
  return {
    startDate,
    startTime: zib.getPowerupProperty(Calendar, StartTime),
    endTime: zib.getPowerupProperty(Calendar, EndTime),
    reminderOffsetMinutes: zib.getPowerupPropertyNumber(Calendar, ReminderOffsetMinutes),
  };
}

/** The days on which it happens: one, or many of a repeated event. Reactive, like the next one. */
export function daysOfEvent(zib: ZibObject, { from, to }: DayRange): string[] {
  const days: string[] = [];
  for (const day of occurrences(zib, from)) {
    if (day > to) break;
    days.push(day);
  }
  return days;
}

/** From this day on. One that is over has the day on which it began. */
export function nextDayOfEvent(zib: ZibObject, from: string): string | undefined {
  const [next] = occurrences(zib, from);
  return next ?? calendarEventInfoOf(zib)?.startDate;
}

/** Whether a repeated event has days before this one. */
export function hasEventBegunBefore(zib: ZibObject, day: string): boolean {
  const { startDate } = calendarEventInfoOf(zib) ?? {};
  return !!parseDayText(startDate) && nextDayOfEvent(zib, startDate!)! < day;
}

/** Without an end for most repeated events. */
function* occurrences(zib: ZibObject, from: string): Generator<string> {
  const first = parseDayText(calendarEventInfoOf(zib)?.startDate);
  if (!first) return;
  const recurrence = parseRecurrence(zib.getPowerupProperty(Calendar, Recurrence));
  const rule = parseRecurrenceRule(recurrence, zib.getPowerupProperty(Calendar, RecurrenceRule));
  const last = rule && zib.getPowerupProperty(Calendar, EndDate);
  const leftOut = (rule && zib.getPowerupProperty(Calendar, ExcludedDates)) ?? "";
  const before = addDays(parseDayText(from)!, -1);
  let day: Date | undefined = first > before ? first : rule && nextOccurrence(rule, first, before);
  for (; day && !(last && toDayText(day) > last); day = rule && nextOccurrence(rule, first, day)) {
    if (!leftOut.includes(toDayText(day))) yield toDayText(day);
  }
}

export function setCalendarEventInfo(zib: ZibObject, info: CalendarEventInfo): Promise<void> {
  const texts = [
    [StartDate, info.startDate],
    [StartTime, info.startTime],
    [EndTime, info.endTime],
    [ReminderOffsetMinutes, info.reminderOffsetMinutes?.toString()],
  ] as const;
  return writeGuarantee(`setCalendarEventInfo.${zib._id}`, async () => {
    for (const [slot, text] of texts) {
      if (text !== zib.getPowerupProperty(Calendar, slot)) await zib.setPowerupPropertyAsEnum(Calendar, slot, text);
    }
  });
}

/** Moves an event, and the date of a lecture with it. That one is a moment, which is another day elsewhere. */
export function setCalendarEventDay(
  zib: ZibObject,
  day: string,
  times: Partial<CalendarEventInfo> = {},
): Promise<void> {
  return writeGuarantee(`setCalendarEventDay.${zib._id}`, async () => {
    await setCalendarEventInfo(zib, { ...calendarEventInfoOf(zib), ...times, startDate: day });
    if (!zib.hasPowerup(Lecture)) return;
    await zib.setPowerupPropertyAsEnum(Lecture, PowerupSlotCodes.Lecture.Date, parseDayText(day)?.toISOString());
  });
}

/** With the time in front, as the user's language writes times. */
export function calendarEventTitle(zib: ZibObject): string {
  const { startDate, startTime } = calendarEventInfoOf(zib) ?? {};
  const start = new Date(`${startDate}T${startTime}`);
  if (Number.isNaN(start.getTime())) return zib.getKeyAsString();
  return `${start.toLocaleTimeString(undefined, { timeStyle: "short" })} ${zib.getKeyAsString()}`;
}

const PENDING_REQUEST_KEY = "kessaro-calendar-create-event-request-pending";

/** For a calendar that is open already. */
export const calendarCreateEventRequested = new EventHub("kessaro-calendar-create-event-request");

/** In a window: the calendar is to begin with a new event when it opens. */
export function requestCalendarCreateEvent(): void {
  sessionStorage.setItem(PENDING_REQUEST_KEY, "true");
  calendarCreateEventRequested.dispatchEvent();
}

/** True once for each request. */
export function consumePendingCalendarCreateEventRequest(): boolean {
  const isPending = sessionStorage.getItem(PENDING_REQUEST_KEY) === "true";
  sessionStorage.removeItem(PENDING_REQUEST_KEY);
  return isPending;
}

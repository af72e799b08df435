import { createCalendarEvent } from "#client/model/daily/calendar_events.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { createTodoZib } from "#client/model/todos/tasks.ts";
import { nameToPublish } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

export interface PlannedSession {
  /** "YYYY-MM-DD". */
  date: string;
  /** "HH:mm". */
  time: string;
  minutes: number;
  course?: ZibObject;
  /** What was typed for it, and is no to-do yet. */
  homework?: string;
}

/** Puts a learning session into the calendar, with its homework on the same day. */
export function scheduleLearningSession({ course, date, homework, minutes, time }: PlannedSession): Promise<ZibObject> {
  const { Calendar } = BuiltInPowerupCode;
  return writeGuarantee("scheduleLearningSession", async () => {
    const event = await createCalendarEvent({
      // As plain words it may go to AI: names of private notes would no longer be known as such.
      title: course
        ? translate("Learning session: {{course}}", { course: nameToPublish(course) })
        : translate("Learning session"),
      parent: course,
      owner: course?.owner,
      date,
      time,
      endTime: endOfSession(time, minutes),
      reminderOffsetMinutes: 0,
    });
    await event.setPowerupPropertyAsEnum(Calendar, PowerupSlotCodes.Calendar.LearningSession, "true");
    if (homework) await createTodoZib(homework, { parent: course, dueDate: { date: parseDayText(date)! } });
    return event;
  });
}

/** By the clock on the wall, also in the night in which the clocks change. An event ends on its day. */
export function endOfSession(time: string, minutes: number): string {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  const end = 60 * hour + minute + minutes;
  if (end >= 24 * 60) return "23:59";
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${twoDigits(Math.floor(end / 60))}:${twoDigits(end % 60)}`;
}

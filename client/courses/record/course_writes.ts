/*
 * Makes courses, lectures and course tasks, and moves files between the material slots of
 * lectures. A new course or lecture has to exist before it can get its powerup, so these writes
 * follow each other inside one writeGuarantee. A move only edits the slots of the two lectures and
 * hands back a function that swaps their roles.
 */
import { type CalendarEventInfo, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { setZibsInSlot } from "#client/model/powerups/zibs_in_slot.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { createTodoZib } from "#client/model/todos/tasks.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { Class, Lecture } = BuiltInPowerupCode;
const { KEY } = ZibFieldKeys;

/** One step for undo. */
export function createCourse(name: string): Promise<ZibObject> {
  return writeGuarantee("createCourse", async () => {
    const course = await createDocument(undefined, { isFolder: true, fields: { [KEY]: [name] } });
    await course.addPowerupByCode(Class);
    return course;
  });
}

export function createLecture(
  course: ZibObject,
  title: string,
  day: string,
  times: Pick<CalendarEventInfo, "startTime" | "endTime"> = {},
): Promise<ZibObject> {
  return writeGuarantee("createLecture", async () => {
    const lecture = await createChildZib(course, { [KEY]: [title] });
    await lecture.addPowerupByCode(Lecture);
    await setCalendarEventDay(lecture, day, times);
    return lecture;
  });
}

/**
 * `day` has to be a text that parseDayText can read, such as "2027-10-12"; the assertion does
 * nothing at run time.
 */
export const createCourseTask = (course: ZibObject, title: string, day: string): Promise<ZibObject> =>
  createTodoZib(title, { parent: course, dueDate: { date: parseDayText(day)! } });

/** Without a lecture the file is only in the course. Answers the way back. */
export async function moveFileToLecture(
  file: ZibObject,
  from: ZibObject | undefined,
  to: ZibObject | undefined,
): Promise<() => Promise<void>> {
  const { Materials } = PowerupSlotCodes.Lecture;
  const without = (files: ZibObject[]) => files.filter(({ _id }) => _id !== file._id);
  const move = (source: ZibObject | undefined, target: ZibObject | undefined) =>
    writeGuarantee("moveCourseLectureFile", async () => {
      if (source) await setZibsInSlot(source, Lecture, Materials, without);
      // Taking the file out first keeps it in the list once: [file, other] becomes [other, file],
      // also when both lectures are the same.
      if (target) await setZibsInSlot(target, Lecture, Materials, (files) => [...without(files), file]);
    });
  await move(from, to);
  // If there was no lecture before, the way back only takes the file off its target. Otherwise the
  // file goes to the end of the earlier list, whatever its place was.
  return () => move(to, from);
}

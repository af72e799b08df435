/*
 * Ties courses to classes through two properties on the course's document, the id of the class and
 * its label. Joining a class looks for a course with that id before making one, so the link is
 * what prevents duplicates. The list of courses is read without tracking, as a single look.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { listCourses } from "../record/all_courses.ts";
import { classIdOf } from "../record/course_class.ts";
import { createCourse } from "../record/course_writes.ts";
import { type ClassRecord, classesJoined, formatClassLabel, getSharedContext, joinClass } from "./class_platform.ts";

const { Document } = BuiltInPowerupCode;
const { FolderClassId, FolderClassName } = PowerupSlotCodes.Document;

/** The user's course in whose class the item was shared. Nothing for what was shared elsewhere. */
export async function courseOfSharedItem(item: { type: string; id: string }): Promise<ZibObject | undefined> {
  // A failed request counts as an item without a class, so callers get undefined and no error.
  const { classId } = await getSharedContext(item).catch(() => ({ classId: null }));
  if (!classId) return undefined;
  return Tracker.nonreactive(listCourses).find(({ course }) => classIdOf(course) === classId)?.course;
}

/**
 * Writes id and label under one guarantee, as they belong together. The label is a copy made at
 * this moment.
 */
export function linkCourseToClass(course: ZibObject, { _id, ...names }: ClassRecord): Promise<void> {
  return writeGuarantee("linkCourseToClass", async () => {
    await course.setPowerupPropertyAsEnum(Document, FolderClassId, _id);
    await course.setPowerupPropertyAsEnum(Document, FolderClassName, formatClassLabel(names));
  });
}

/** Answers the course of the class, which may be there already. */
export async function joinClassAndCreateFolder(classRecord: ClassRecord): Promise<ZibObject> {
  // Joining comes first, so that a failure leaves no course without a class behind.
  await joinClassOnce(classRecord);
  const present = Tracker.nonreactive(listCourses).find(({ course }) => classIdOf(course) === classRecord._id);
  if (present) return present.course;
  const course = await createCourse(formatClassLabel(classRecord));
  // Without this step the next call would not find the course and would create another.
  await linkCourseToClass(course, classRecord);
  return course;
}

/**
 * Clears both properties but leaves the course itself and the membership in the class alone.
 */
export function unlinkCourseFromClass(course: ZibObject): Promise<void> {
  return writeGuarantee("unlinkCourseFromClass", async () => {
    await course.setPowerupProperty(Document, FolderClassId, undefined);
    await course.setPowerupProperty(Document, FolderClassName, undefined);
  });
}

/**
 * Can be called repeatedly: for a class already among those joined it does nothing.
 */
export async function joinClassOnce({ _id }: Pick<ClassRecord, "_id">): Promise<void> {
  if (!classesJoined.getNonReactive().includes(_id)) await joinClass(_id);
}

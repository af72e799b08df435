/*
 * Reduces a course to plain data: its title, its lectures with ids and files, and its deadlines.
 * An entry whose note is not shared is dropped whole, its day and file ids included.
 */
import type { CourseText } from "#client/ai_agent/needs.ts";
import { loadCourseItems } from "#client/courses/record/course_items.ts";
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** A course for the tutor's model, without what is private in it. */
export async function readCourse(course: ZibObject): Promise<CourseText> {
  const { deadlines, lectures } = await loadCourseItems(course);
  return {
    title: sharedName(course),
    lectures: lectures
      .filter(({ zib }) => isShared(zib))
      .map(({ day, fileIds, zib }) => ({ lecture_id: zib._id, title: sharedName(zib), day, file_ids: fileIds })),
    deadlines: deadlines
      .filter(({ zib }) => isShared(zib))
      .map(({ day, kind, zib }) => ({ title: sharedName(zib), kind, day })),
  };
}

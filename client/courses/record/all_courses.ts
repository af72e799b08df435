import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraph, getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { courseItemsOf, type Deadline } from "./course_items.ts";

/** Where several courses stand together. */
export interface CourseDeadline extends Deadline {
  course: ZibObject;
  courseName: string;
  /** Where several courses stand together, each has its own. */
  colour?: string;
}

const courseColours = ["blue", "purple", "green", "orange", "red", "yellow"].map((hue) => `var(--hue-${hue})`);

export interface ListedCourse {
  course: ZibObject;
  name: string;
  deadlines: readonly CourseDeadline[];
}

/** Reactive. */
export function listCourses(): ListedCourse[] {
  const graph = getTinyGraph(currentKnowledgeBaseId());
  if (!graph.hasLoaded.getReactive()) return [];
  const ids = graph.getZibIdsTaggedWithPowerupAsyncReactive(BuiltInPowerupCode.Class);
  const found = getZibCollection(currentKnowledgeBaseId()).findManyAsyncReactive(ids);
  return found.map((course, index) => {
    const colour = courseColours[index % courseColours.length];
    const name = titleOrUntitled(course);
    return {
      course,
      name,
      deadlines: courseItemsOf(course).deadlines.map((each) => ({ ...each, colour, course, courseName: name })),
    };
  });
}

/** Until then the list above has only some of them, or of their lectures. Answers how many there are. */
export async function readCourses(): Promise<number> {
  const graph = await getTinyGraphAsync(currentKnowledgeBaseId());
  const ids = await graph.getZibIdsTaggedWithPowerupAsync(BuiltInPowerupCode.Class);
  const courses = await getZibCollection(currentKnowledgeBaseId()).findManyAsync(ids);
  await Promise.all(courses.map((course) => course.childrenZibAsync()));
  return ids.length;
}

/** Reactive. Of the courses, those that the user attends with others. */
export function attendedClasses(): { classId: string; label: string }[] {
  return listCourses().flatMap(({ course, name }) => {
    const classId = course.getPowerupProperty(BuiltInPowerupCode.Document, PowerupSlotCodes.Document.FolderClassId);
    return classId ? [{ classId, label: name }] : [];
  });
}

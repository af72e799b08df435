import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { learnPdfPageGetSectionById } from "../../plan/state/plan_sections.ts";
import { findLearningSource } from "../../plan/state/source_state.ts";
import { openLessonSection } from "../open_lesson.ts";

interface BegunLesson {
  sourceId: string;
  sectionId: string;
}

/** The last one first. To look for them in the lessons themselves would load them all. */
const begunLessons = createSetting<readonly BegunLesson[]>({
  key: "begunLessons",
  syncType: SettingSyncType.SyncKB,
  defaultValue: [],
});
const MOST = 10;

/** Somebody is at it. */
export async function noteLesson({ sourceId, sectionId }: BegunLesson, hasEnded: boolean): Promise<void> {
  const isThis = (lesson?: BegunLesson) => lesson?.sourceId === sourceId && lesson.sectionId === sectionId;
  const before = await begunLessons.getFromDb();
  if (hasEnded ? !before.some(isThis) : isThis(before[0])) return;
  await begunLessons.set((lessons) => {
    const others = lessons.filter((lesson) => !isThis(lesson));
    return hasEnded ? others : [{ sourceId, sectionId }, ...others].slice(0, MOST);
  }, NOT_FOR_UNDO);
}

/** Of the lessons that were left in the middle, the last one, or the last one on something in this folder. */
export async function findBegunLesson(folder?: ZibObject): Promise<{ title: string; open(): void } | undefined> {
  for (const { sourceId, sectionId } of await begunLessons.getFromDb()) {
    const source = await findLearningSource(sourceId);
    if (folder && !(await source?.getAncestorsAsync())?.includes(folder)) continue;
    const section = source && (await learnPdfPageGetSectionById(sourceId, sectionId));
    // The plan may have been made anew since.
    if (section) return { title: section.title, open: () => void openLessonSection(source, section) };
  }
  return undefined;
}

import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Opens the lesson of a section, or where there is none yet, what comes before it. */
export async function openLessonSection(source: ZibObject, section: { sectionId: string }): Promise<void> {
  pages().open("Next.interactiveLesson", {}, { zibId: source._id, sectionId: section.sectionId });
}

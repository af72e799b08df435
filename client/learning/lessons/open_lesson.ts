import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

interface LessonFocus {
  sectionId: string;
  /** Of the outline. Only what teaches them is shown. */
  points: readonly string[];
}

/** Until a lesson is opened the next time. */
export const lessonFocus = new ReactiveVar<LessonFocus | undefined>(undefined, Object.is, "lessonFocus");

/** Opens the lesson of a section, or where there is none yet, what comes before it. */
export async function openLessonSection(
  source: ZibObject,
  { sectionId }: { sectionId: string },
  points?: readonly string[],
): Promise<void> {
  lessonFocus.set(points && { sectionId, points });
  pages().open("Next.interactiveLesson", {}, { zibId: source._id, sectionId });
}

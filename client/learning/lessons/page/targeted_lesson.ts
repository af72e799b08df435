import { learnPdfPageGetSectionById } from "#client/learning/state/sections.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openLessonSection } from "../open_lesson.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { linesBesides } from "./lesson_topics.ts";
import { planLesson } from "./opened_lesson.ts";

interface MissedTopic {
  /** Its place among the topics of the section. */
  id: string;
  name: string;
}

/** A lesson that teaches only these topics. One that is there already stays whole: somebody may be in the middle of it. */
export async function openTargetedLesson(
  source: ZibObject,
  sectionId: string,
  missed: readonly MissedTopic[],
): Promise<void> {
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  if (!section) throw new Error(translate("Could not find this section."));
  const storage = await InteractiveLearnLessonStorage.open(source, sectionId);
  const hasLesson = storage.activeGenerationId !== undefined;
  if (!hasLesson) planLesson(storage, { skippedLines: linesBesides(section, new Set(missed.map(({ id }) => id))) });
  await storage.close();
  await openLessonSection(source, section);
  const topics = missed.map(({ name }) => name).join(", ");
  if (hasLesson) toast.info(translate("This section has a lesson already. Look there for: {{topics}}", { topics }));
}

import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { learnPdfPageGetSectionById } from "../../plan/state/plan_sections.ts";
import { openLessonSection } from "../open_lesson.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { linesBesides, linesOfTopics } from "./lesson_topics.ts";
import { planLesson } from "./opened_lesson.ts";

/** A lesson that teaches only these topics of the section. Of one that is there already it shows what is about them. */
export async function openTargetedLesson(
  source: ZibObject,
  sectionId: string,
  topicPaths: ReadonlySet<string>,
): Promise<void> {
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  if (!section) throw new Error(translate("Could not find this section."));
  const storage = await InteractiveLearnLessonStorage.open(source, sectionId);
  const hasLesson = storage.activeGenerationId !== undefined;
  if (!hasLesson) planLesson(storage, { skippedLines: linesBesides(section, topicPaths), isChosen: true });
  await storage.close();
  await openLessonSection(source, section, hasLesson ? linesOfTopics(section, topicPaths) : undefined);
  // One that is there already says so itself.
  const text = "Writing the lesson for this section. It will show only the slides on the topics you missed.";
  if (!hasLesson) toast.info(translate(text));
}

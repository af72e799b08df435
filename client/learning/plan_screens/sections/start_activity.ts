import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { learningPlace } from "../../needs.ts";
import { progressOfSection } from "../../plan/pipeline/section_progress.ts";
import { learnPdfPageGetSectionsInOrder } from "../../plan/state/plan_sections.ts";
import { SectionActions } from "../../reading/section_actions.ts";

/** With the section that comes next. A source without a plan gets one first: its panel asks what that needs. */
export async function startActivity(source: ZibObject, activity: string): Promise<void> {
  await learningPlace().open(source._id);
  const sections = (await learnPdfPageGetSectionsInOrder(source._id)) ?? [];
  const wanted = sections.filter((section) => !section.dontWantToLearn);
  const next = wanted.find((section) => progressOfSection(section, { hasFlashcardFeatures: true }).recommended);
  const section = next ?? wanted[0];
  if (!section) return;
  const actions = new SectionActions(source, section);
  await (activity === "quiz" ? actions.takeQuiz() : actions.practise());
}

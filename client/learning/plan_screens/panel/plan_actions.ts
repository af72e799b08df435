/*
 * Rewrites the summaries of a plan, or has the whole plan made anew, once the user agrees. Both
 * functions take the same steps: check that there is something to work on, ask, open the source,
 * start the run. A failed check ends in a toast and a refusal ends silently, in both cases before
 * anything is opened or started.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { learningPlace } from "../../needs.ts";
import { startStudyGuides, startStudyPlan } from "../../plan/pipeline/plan_runs.ts";
import { isLearnPdfSectionRegenerable } from "../../plan/pipeline/study_guide.ts";
import { learnPdfPageGetSectionsInOrder } from "../../plan/state/plan_sections.ts";
import { hasGeneratedLearnPdfContent, learnPdfPageGetState } from "../../plan/state/source_state.ts";

/** What the menu of a source offers for its plan. Both ask first, and show how it goes in the panel. */

export async function regenerateLearnPdfSummaries(source: ZibObject): Promise<void> {
  // No answer is treated like a plan without sections.
  const sections = (await learnPdfPageGetSectionsInOrder(source._id)) ?? [];
  if (sections.length === 0) {
    const text = "This document does not have a Learn PDF study plan yet. Open it in Learn PDF first.";
    toast.error(translate(text));
    return;
  }
  // Counts only the sections that can be rewritten: with five sections of which two qualify, the
  // question speaks of 2. The number serves the check and the wording; `startStudyGuides` gets
  // just the source.
  const count = sections.filter(isLearnPdfSectionRegenerable).length;
  if (count === 0) {
    const text =
      "No sections of your study plan have content yet. If the chapters and sections themselves are wrong, use “Reset Entire Study Plan” instead.";
    toast.error(translate(text));
    return;
  }
  const question =
    count === 1
      ? translate(
          "This rewrites the key points and summary of the section of this document that has been generated already. Existing flashcards and quizzes are not affected. You should usually only do this if Kessaro support has asked you to do so.",
        )
      : translate(
          "This rewrites the key points and summaries of the {{count, number}} sections of this document that have been generated already. Existing flashcards and quizzes are not affected. You should usually only do this if Kessaro support has asked you to do so.",
          { count },
        );
  const title = translate("Regenerate Summaries and Key Topics?");
  if (!(await confirmUser(question, { title, acceptButtonLabel: translate("Regenerate") }))) return;
  // Awaited before the run starts, so if opening fails nothing is rewritten.
  await learningPlace().open(source._id);
  await startStudyGuides(source);
}

export async function resetLearnPdfStudyPlan(source: ZibObject): Promise<void> {
  // Goes by the state of the source, not by its list of sections as above.
  if (!hasGeneratedLearnPdfContent(await learnPdfPageGetState(source._id))) {
    const text =
      "No Learn PDF study plan has ever been generated for this document, so there is nothing to reset. Open the “Learn PDF” tab to create a study plan.";
    toast.error(translate(text));
    return;
  }
  const question = translate(
    "Resetting the study plan will permanently delete ALL of the content already generated for this document, including learning progress, topic selections, and quizzes, and divide it into chapters and sections again. (Generated flashcards will be preserved, but no longer linked to their sections.) You should usually only reset a study plan if Kessaro support has asked you to do so.",
  );
  // `as const` keeps "danger" a literal type. In an object built apart from the call it would
  // widen to `string`.
  const options = {
    title: translate("Reset entire study plan?"),
    acceptButtonLabel: translate("Reset"),
    buttonKind: "danger",
  } as const;
  if (!(await confirmUser(question, options))) return;
  await learningPlace().open(source._id);
  // This function deletes nothing itself. `replacesOld` tells the run to do away with the old
  // plan; the same call without it is what the plan view uses to add new material.
  await startStudyPlan(source, { replacesOld: true });
}
